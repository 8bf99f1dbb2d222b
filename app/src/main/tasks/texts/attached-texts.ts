/** Attachments as a step's model gets them. What doesn't fit can be read on: the whole text lies in a file meanwhile. */
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { RunContext } from '../context'
import type { Round } from '../round'
import { contentOf } from './attachments'

export interface AttachedText {
  name: string
  text: string
  /** Where its text stands whole as soon as it had to be cut. */
  wholePath: string
  content: string
  /** Ends what is left of a text that was cut. */
  cutNote: string
}

/** So many characters of a script's output reach the model at least. */
const READABLE_AT_ONCE = 2500

const READABLE_NOTE =
  '（该文件的可读文本已由软件提取，见下文：已给出的内容请直接据此分析，不必再运行脚本读取。' +
  '需要对文件本身做页面级/图片级处理或格式转换时，才通过 run_script 运行技能脚本，' +
  '并以【附件真实路径】给出的路径作为输入；严禁编造路径。）'
const UNREADABLE_NOTE =
  '（如需处理文件本身（拆分页面、提取文字或图片、转换格式），请通过 run_script 运行技能脚本或其它本机工具，' +
  '以上面的真实路径作为输入；路径以【附件真实路径】为准，严禁编造或改写。）'

const folderOf = ({ deps }: RunContext, { task }: Pick<Round, 'task'>): string =>
  join(deps.getUserDataDir(), 'attachment-texts', task.id)

export const attachedTexts = (
  context: RunContext,
  round: Pick<Round, 'task' | 'attachments'>,
  isActing: boolean,
  filesAside = false,
): AttachedText[] =>
  round.attachments.map((attachment, index) => {
    const wholePath = join(folderOf(context, round), `${index + 1}.txt`)
    const { name, path, text } = attachment
    const note = text ? (filesAside ? '' : READABLE_NOTE) : UNREADABLE_NOTE
    const content = contentOf(attachment, isActing)
    return {
      name,
      content: text,
      wholePath,
      text: `【附件：${name}】\n【附件真实路径】${path}\n\n${isActing && note ? `${note}\n` : ''}${content}`,
      cutNote: isActing ? readOnNote(name, text, wholePath) : endNote(name, text),
    }
  })

const readOnNote = (name: string, { length }: string, path: string): string =>
  `…（以上只是附件「${name}」的开头，全文共 ${length} 字，已存为 UTF-8 文本：${path} 。本步需要其余内容时必须读完再下结论：` +
  `先用 save_file 存一个 .mjs 脚本（无需 Python），内容如 import { readFileSync } from "node:fs"; const a = Number(process.argv[2]); console.log(readFileSync(${JSON.stringify(path)}, "utf8").slice(a, a + ${READABLE_AT_ONCE})) ，` +
  `再用 run_script 运行它，args 依次取 ["0"]、["${READABLE_AT_ONCE}"]、["${2 * READABLE_AT_ONCE}"]…）`

const endNote = (name: string, { length }: string): string =>
  `…（以上只是附件「${name}」的开头，全文共 ${length} 字，其余没有提供：请在回答中说明结论只依据这一部分）`

export async function storeWhole(attachments: readonly AttachedText[]): Promise<void> {
  for (const { wholePath, content } of attachments) {
    await mkdir(dirname(wholePath), { recursive: true })
    await writeFile(wholePath, content)
  }
}

export const removeWholeTexts = (context: RunContext, round: Pick<Round, 'task'>): Promise<void> =>
  rm(folderOf(context, round), { recursive: true, force: true }).catch(() => {})
