/**
 * A word from a short list, as models give it: translated, with its meaning beside it, or with a remark behind. A word counts
 * only where it stands by itself, so "完成度不足" is no "完成". What says none of them, or several, is asked for once more, by
 * that word alone, and nobody guesses.
 */
import type { JsonObject } from './lenient-json'
import { inWords, readObject, textsIn, withoutThoughts } from './model-replies'

/** For each word the others that stand for it, parted by "|". The first says to the model what it means. */
export type Words<Word extends string> = Readonly<Record<Word, string>>

export const YES_OR_NO: Words<'yes' | 'no'> = {
  yes: '是|是的|对|true|y|有',
  no: '否|不|不是|false|n|没有|无',
}

export interface Choice<Word extends string> {
  /** The field's name in the request, and behind it what models make of that, parted by "|". */
  field: string
  words: Words<Word>
}

export interface Chosen<Word extends string> {
  /** Nothing where the field is missing or stays unclear: its default holds. */
  word: Word | undefined
  /** Two questions have brought no clear word, which the user is told. */
  isUnclear: boolean
}

/** Puts one question to whoever has replied. */
export type AskModel = (question: string) => Promise<string>

/** Marks that models put around words. */
const AROUND = /["'“”‘’「」『』`*_~]|\uFE0F|\p{Extended_Pictographic}/gu
const BETWEEN = /(?:[()[\]{}【】,。.;:?、|/\n—]|!(?!=))+|\s-+\s/

const spoken = (text: string): string => text.normalize('NFKC').toLowerCase().replace(AROUND, '').trim()

/** What takes part of a word back, or says that nobody has judged. "缺付款条款，不能写【判断】是" says no. */
const LIMITS =
  /^(?:.{0,20}(?:不能|不该|不应|无法|没法)[写选填答说]$|但|不过|只是|除|并非|我(?:不能|无法|没法)|(?:but|except|however|though|not|i (?:cannot|cant|am unable|am sorry|am not able))(?![a-z]))/

const phrasesIn = (given: unknown): string[] =>
  spoken(typeof given === 'boolean' || typeof given === 'number' ? String(given) : inWords(given))
    .split(BETWEEN)
    .flatMap(phrase => phrase.trim() || [])

const meaningsOf = <Word extends string>(words: Words<Word>): Map<string, Word> =>
  new Map(
    (Object.keys(words) as Word[]).flatMap(word =>
      [word, ...words[word].split('|').filter(Boolean)].map(each => [spoken(each), word] as const),
    ),
  )

/** Nothing where no word is meant, or several are. */
export function choiceIn<Word extends string>(given: unknown, words: Words<Word>): Word | undefined {
  const meanings = meaningsOf(words)
  const phrases = phrasesIn(given)
  const meant = new Set(phrases.flatMap(phrase => meanings.get(phrase) ?? []))
  const [word] = meant
  return meant.size === 1 && !phrases.some(phrase => !meanings.has(phrase) && LIMITS.test(phrase)) ? word : undefined
}

/** Whether nothing stands beside the words, which might take them back: "达标（第三章另交）". */
export function isBare<Word extends string>(given: unknown, words: Words<Word>): boolean {
  const [meanings, phrases] = [meaningsOf(words), phrasesIn(given)]
  return phrases.length > 0 && phrases.every(phrase => meanings.has(phrase))
}

/**
 * What a reply has given for a field, under whichever of its names. Models that translate names too do so as they like, so
 * there the one counts whose value is one of the words.
 */
export function givenFor<Word extends string>(reply: JsonObject | null | undefined, choice: Choice<Word>): unknown {
  const names = choice.field.split('|').map(spoken)
  const members = Object.entries(reply ?? {}).filter(([, value]) => !isNothing(value))
  const named = members.find(([name]) => names.includes(spoken(name)))
  const translated = members.filter(([name, value]) => isTranslated(name) && choiceIn(value, choice.words))
  // {"甲": "达标", "乙": "未达标"} says both.
  return named ? named[1] : translated.length > 1 ? translated.map(([, value]) => value) : translated[0]?.[1]
}

export const isTranslated = (name: string): boolean => /\p{Script=Han}/u.test(name)

const isNothing = (given: unknown): boolean => given === undefined || given === null || given === ''

/**
 * What a reply says in a field that holds words, under whichever of its names: empty for "无" and the like. Without that
 * field, all that has a translated name.
 */
export function wordsFor(reply: JsonObject | null | undefined, field: string): string {
  const name = field.split('|').find(each => reply && each in reply)
  if (!reply || name) return textsIn(reply?.[name ?? '']).join('\n')
  return inWords(Object.fromEntries(Object.entries(reply).filter(([each]) => isTranslated(each))))
}

/**
 * Reads a field, and where that is unclear, asks once more. `ask` puts a question to whoever has replied; if it fails, the
 * field stays unclear. One that is missing isn't asked for, unless the rest of the reply may speak against its default.
 * With `isMeant`, the caller sees whether what stands beside a word takes it back.
 */
export async function clearChoice<Word extends string>(
  reply: JsonObject | null | undefined,
  choice: Choice<Word>,
  ask: AskModel,
  {
    isDoubtful = false,
    isMeant = () => true,
  }: { isDoubtful?: boolean; isMeant?(word: Word, given: string): boolean } = {},
): Promise<Chosen<Word>> {
  const given = givenFor(reply, choice)
  const read = choiceIn(given, choice.words)
  const word = read && isMeant(read, inWords(given)) ? read : undefined
  const isMissing = textsIn(given).length === 0
  if (word !== undefined || (isMissing && !isDoubtful)) return { word, isUnclear: false }
  const answer = await ask(questionFor(given, choice)).catch(() => '')
  const second = answeredChoice(answer, choice)
  return { word: second, isUnclear: second === undefined }
}

function questionFor<Word extends string>(given: unknown, { field, words }: Choice<Word>): string {
  const [name] = field.split('|')
  const offered = (Object.keys(words) as Word[]).map(word => {
    const [meaning] = words[word].split('|')
    return meaning ? `${word}（${meaning}）` : word
  })
  const said = textsIn(given).join('；')
  const problem = said ? `「${name}」写的是“${said}”，没法确定是哪一种` : `没有写明「${name}」`
  return `你的回复里，${problem}。请只回答下面其中一个词，不要写别的：${offered.join('、')}`
}

/** "这段回答是 done" says the word, and "不是 done" doesn't. */
const BEFORE_WORD = /(?<![不非没还][^，,；;。\n]{0,3})(?:是|为|选择?|属于|\bis\s)\s*(?=["“「*`_]*[a-z])/gi

/** Of an answer to such a question. Who thinks aloud says the word last, and who gives a reason behind it, first. */
export function answeredChoice<Word extends string>(answer: string, choice: Choice<Word>): Word | undefined {
  const { object } = readObject(answer, 'last')
  if (object) return choiceIn(givenFor(object, choice) ?? Object.values(object)[0], choice.words)
  const lines = withoutThoughts(answer).trim().replace(BEFORE_WORD, '：').split('\n')
  return (
    choiceIn(lines.at(-1), choice.words) ??
    (isBare(lines[0], choice.words) ? choiceIn(lines[0], choice.words) : undefined)
  )
}
