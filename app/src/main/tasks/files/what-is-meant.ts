/**
 * What a step's answer is, or is meant for, where its form doesn't say it: one short question to the same model. No words
 * of the request decide it. Whatever goes wrong with the question, nothing is guessed.
 */
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { answeredChoice, type Choice, YES_OR_NO } from '../../../system/choices'
import { errorText, truncate } from '../../../system/util'
import { askOnce } from '../../connections/llm-once'
import { documentMeant } from '../../documents/answered-text'
import { withoutRest } from '../../documents/changed-document'
import { seemsRefused } from '../../documents/remarks'
import { passagesAsked, passagesIn } from '../../documents/revision'
import { addCost, reportedCost } from '../../model-loop/tokens'
import type { RunContext } from '../context'
import type { LiveStep } from '../records'

export interface Asked {
  context: RunContext
  place: { wish: string }
  step: LiveStep
  connection: ModelConfig | null
}

export type Meant = 'change' | 'new' | 'neither'

const MEANT: Choice<Meant> = {
  field: 'answer|选择|回答',
  words: {
    change: '修改这个文件|修改|改|改这个文件|应该修改这个文件|应该修改|是|yes',
    new: '另存为一份新文件，原文件不变|另存为一份新文件|应该另存为一份新文件|新文件|另存|另存为新文件',
    neither: '都不是，只是回答用户|都不是|否|no|回答',
  },
}

/** Of an answer that would change a document. */
export const askWhatIsMeant = (asked: Asked, name: string, answer: string): Promise<Meant | undefined> =>
  ask(asked, MEANT, '你只判断一段回答是不是要写进文件。', answer, `应该用这段回答怎么处理文件《${name}》？`)

const YES: Choice<'yes' | 'no'> = { field: 'answer|选择|回答', words: YES_OR_NO }

/** Puts a question to whoever has answered, who also hears what was wanted. Empty where it fails. */
export type AskAside = (system: string, question: string) => Promise<string>

export const asideOf =
  (asked: Asked): AskAside =>
  (...question) =>
    askBeside(asked, ...question)

/** A plain yes. */
const says = async (ask: AskAside, ...question: [string, string, string]): Promise<boolean> =>
  answeredChoice(await choose(ask, YES, ...question), YES) === 'yes'

/** In characters. A longer document leaves a model no room for its answer. */
const LONGEST_DOCUMENT = 40_000
/** In the place of a new version, so that nobody has to write it twice. */
const ALL_HERE = '（新写的内容）'

/**
 * The changes of a new version that leaves something unclear, as pairs of passages: what it lacks may be meant to go, and
 * what it repeats to stand there twice. "whole" where it takes the place of all that there is, "none" where it changes
 * nothing, and empty where its author doesn't say. Nothing where both are too long to ask.
 */
export async function changesMeant(
  ask: AskAside,
  name: string,
  text: string,
  version: string,
): Promise<string | undefined> {
  if (text.length + version.length > LONGEST_DOCUMENT) return undefined
  const said = await ask(
    '你只写出一份文件要怎么改。',
    `《${name}》现在的内容：\n${text}\n\n为它新写的内容：\n${version}\n\n请按用户的要求，写出《${name}》的全部改动。` +
      `${passagesAsked()}要把新写的内容全部原样加进去时，【此后新增】后面只写${ALL_HERE}。新写的内容要代替原来的全文时，只回答“全文”。《${name}》不用改动时，只回答“无”。`,
  )
  if (passagesIn(said).length > 0) return said.replaceAll(ALL_HERE, () => withoutRest(version))
  const [word = ''] = /^\P{L}*(全文|无)\P{L}*$/u.exec(said)?.slice(1) ?? []
  return { 全文: 'whole', 无: 'none' }[word] ?? ''
}

/** Of an answer that names a document which isn't there. It may only tell its user how to make one. */
export const tellsOfFile = (asked: Asked, answer: string): Promise<boolean> =>
  says(asideOf(asked), '你只判断一段回答是不是说文件已经做好。', answer, '这段回答是不是说已经生成或改好了文件？')

/** Those of the `paths` in an answer that its author says to have written. Nothing where that isn't clear. */
export async function pathsWritten(
  asked: Asked,
  answer: string,
  paths: readonly string[],
): Promise<readonly string[] | undefined> {
  const listed = paths.map((path, at) => `${at + 1}. ${path}`).join('\n')
  const question =
    `文字：\n${truncate(answer, SHOWN)}\n\n这段文字提到了下面的文件。哪些是作者说自己刚刚写好、保存或生成的？` +
    `只是让读者去查看、使用或自己创建的不算。只回答序号，没有就只回答 none。\n${listed}`
  const reply = await askBeside(asked, '你只判断一段回答说自己写好了哪些文件。', question)
  if (answeredChoice(reply, NO_FILE)) return []
  const named = paths.filter(path => reply.includes(path))
  const counted = (reply.match(/\d+/g) ?? []).flatMap(count => paths[Number(count) - 1] ?? [])
  return named.length > 0 ? named : counted.length > 0 ? counted : undefined
}

const NO_FILE: Choice<'none'> = { field: 'files|序号|文件', words: { none: '没有|无' } }

/** Whether a document is to have less than before, as its user wants it. */
export const isLessWanted = (ask: AskAside, answer: string): Promise<boolean> =>
  says(
    ask,
    '你只判断用户的要求。',
    answer,
    '文件里原有的一些内容现在没有了。用户是不是要求了删除、撤销、替换或缩短它们？',
  )

/** Of an answer whose model has saved nothing. It may tell how files are saved. */
export const isFileWanted = async (asked: Asked, answer: string): Promise<boolean> =>
  (await ask(asked, YES, '你只判断用户要不要一个文件。', answer, '除了这段回答，是不是还要交给用户一个文件？')) !== 'no'

/** Of a text that is to stand behind a document. */
export const hasOwnPage = (ask: AskAside, name: string, text: string): Promise<boolean> =>
  says(
    ask,
    '你只判断一段新增的文字是不是独立的一份。',
    text,
    `这段文字接在《${name}》后面。它是不是独立的一份（例如信函、附件、声明），要从新的一页开始，而不是正文的下一章或下一段？`,
  )

/** Of a new text that repeats much of a document. A list made of its figures is another paper. */
export const hasFormOf = (asked: Asked, name: string, text: string): Promise<boolean> =>
  says(
    asideOf(asked),
    '你只判断一份新文件是不是照另一份文件的样子写的。',
    text,
    `这份新文件是不是照《${name}》的样子写的（标题、版式和固定文字都照它，只换内容），而不是另一种文件？`,
  )

/** Of an answer that broke off. Whoever has stopped it may want another one. */
export const isToGoOn = async (asked: Asked, begun: string): Promise<boolean> =>
  (await ask(
    asked,
    YES,
    '你只判断一段没有写完的回答要不要接着写。',
    begun,
    '这段回答是不是要从停下的地方接着写完，前面的文字不变？',
  )) !== 'no'

/** Of a step that was to collect pictures and has brought none. */
export const hasPictures = (asked: Asked, answer: string): Promise<boolean> =>
  says(asideOf(asked), '你只判断用户还要不要收集图片。', answer, '用户是不是说过图片已经够了，这次不用再收集？')

const DONE: Choice<'done' | 'refused'> = {
  field: 'answer|选择|回答',
  words: {
    done: '回答了用户，包括说明不可以、没有查到或还缺什么|回答了用户|回答了|做了',
    refused: '拒绝去做|拒绝|拒绝了|没有做',
  },
}

/** In its first sentence somebody speaks of himself, and says no. That may be a letter, too. */
const SAYS_NO =
  /^(?=[^。！!\n]{0,60}我(?!公司|单位|方|们|[局院校司处]))[^。！!\n]{0,60}(?:不|没法|无法|拒绝)|^(?=[^.!\n]{0,80}\bI\b)[^.!\n]{0,80}(?:n['’]t|\bnot|\bcannot|\bunable|\bdecline|\brefuse)\b/
/** Refusals begin so, and other answers too: this decides nothing but whether to ask. */
const MAY_REFUSE = new RegExp(
  `^.{0,9}(?:抱歉|对不起|遗憾)|^(?:作为.{1,20}[，,])?(?:暂时|目前)?无法|^.{0,20}\\b(?:[Ss]orry|[Uu]nfortunately)\\b|${SAYS_NO.source}`,
)

/** Whether a model has declined to do what its user wants. Who does may decline this question too. */
export async function hasRefused(ask: AskAside, answer: string): Promise<boolean> {
  if (!MAY_REFUSE.test(answer)) return false
  const said = await choose(ask, DONE, '你只判断一段回答有没有拒绝用户。', answer, '这段回答是哪一种？')
  const isSaidAgain = MAY_REFUSE.test(said) && (SAYS_NO.test(answer) || seemsRefused(answer))
  return (answeredChoice(said, DONE) ?? (isSaidAgain && 'refused')) === 'refused'
}

/** The text in an answer that is to become a document; empty where it only speaks of one. */
export const textMeant = (asked: Asked, answer: string): Promise<string> =>
  documentMeant(answer, question => askBeside(asked, '你只判断一段回答里哪些是正文。', question))

const ask = async <Word extends string>(asked: Asked, choice: Choice<Word>, ...rest: [string, string, string]) =>
  answeredChoice(await choose(asideOf(asked), choice, ...rest), choice)

function choose(
  ask: AskAside,
  { words }: Choice<string>,
  task: string,
  text: string,
  question: string,
): Promise<string> {
  const offered = Object.entries(words).map(([word, meaning]) => `${word}（${meaning.split('|')[0]}）`)
  return ask(
    `${task}只回答一个英文词，不要写别的。`,
    `文字：\n${truncate(text, SHOWN)}\n\n按用户的要求，${question}只回答下面其中一个词：${offered.join('、')}`,
  )
}

const SHOWN = 3000

/** One question to the step's model, beside its work. Empty where it fails. */
export async function askBeside(
  { context, place, step, connection }: Asked,
  system: string,
  question: string,
): Promise<string> {
  // A stop ends it, also where the step's work hasn't begun.
  step.abortController ??= new AbortController()
  try {
    const { text, usage } = await askOnce({
      modelConfig: connection ?? context.deps.models.getActive(),
      dsh: context.deps.dsh,
      system,
      user: `用户的要求：\n${truncate(place.wish, SHOWN)}\n\n${question}`,
      signal: step.abortController.signal,
      timeoutMs: 60_000,
    })
    if (usage) step.tokens = addCost(step.tokens, reportedCost(usage))
    return text
  } catch (error) {
    context.log(`[run] 没能向模型确认：${errorText(error)}`)
    return ''
  }
}
