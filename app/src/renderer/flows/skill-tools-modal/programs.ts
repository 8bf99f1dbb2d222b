/** The scripts that a skill brings along, and making tools of them. */
import { isToolWorthy, piecesOf, type ScriptToolsResult } from '../../../shared/flows/skill-tools'
import type { SkillProgram, SkillProgramInventory } from '../../../shared/skills'
import { API, actsOn, button, confirmBox, html, type Markup, say, toast, verbatim, whileReading } from '../../common'
import { answerOrReason } from '../parts'

/**
 * Megabytes start at 1,048,576 bytes, with one decimal: 1,572,864 gives "1.5 MB". Below that,
 * kilobytes are rounded but are at least 1, so 300 bytes, and even an empty file, show "1 KB".
 */
const sizeOf = (bytes: number) =>
  bytes >= 2 ** 20 ? `${(bytes / 2 ** 20).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`

/**
 * Gives a button to the scripts that pass the same test as `convertAll` counts with, and the
 * others a chip that says why they have none.
 */
function offerFor(rel: string): Markup {
  if (isToolWorthy(rel)) {
    return button(
      'convert',
      '存成工具',
      'small',
      '把这个脚本变成一个正式的平台工具（技能名和脚本路径固定好，调用时只填参数）',
    )
  }
  // A whole piece of the path must be "lib" or "libs", in upper or lower case; a piece that merely
  // starts with it doesn't count. Whatever else isn't worthy is labelled as a demo or test.
  const [label, hover] = piecesOf(rel).some(piece => /^libs?$/i.test(piece))
    ? ['库文件', '这是被别的脚本调用的库文件，单独做成工具没有意义']
    : ['演示/测试', '这是演示/测试脚本，不是正经计算入口，不转成工具']
  return html`<span class="chip" title="${say(hover)}">${label}</span>`
}

/**
 * The path serves as the row's id, which the convert action gets back as its `rel`.
 */
const programRow = ({ rel, bytes, inScripts }: SkillProgram) => html`
  <div ${actsOn(rel, rel)}>
    <span class="path">${verbatim(rel)} ${!inScripts && html`<span class="tag">技能根目录</span>`}</span>
    <span>${sizeOf(bytes)}</span>
    ${offerFor(rel)}
  </div>`

/**
 * Shows the scripts with what is known around them. An unreadable directory gives only a warning,
 * while a readable one without scripts keeps the explanations and gets a hint in place of the
 * list.
 */
export function programsPanel({
  found,
  msg,
  programs,
  byExt,
  dataCount,
  refCount,
  disabled,
}: SkillProgramInventory): Markup {
  if (!found) return html`<div class="hint warn">⚠️ 读不到这个技能的目录：${msg || '技能目录不存在'}</div>`
  // Counts that are missing or zero become empty strings, so the headline names only what is
  // there.
  const facts = [
    byExt?.py ? `（Python ${byExt.py} 个${byExt.js ? `、JS ${byExt.js} 个` : ''}）` : '',
    dataCount ? `　数据 ${dataCount} 份` : '',
    refCount ? `　参考资料 ${refCount} 份` : '',
  ]
  return html`
    <div class="notice stack">
      <div><b>📦 这个技能自带的程序：${programs.length} 个</b>${facts}${disabled && html`　<span class="tag warn">该技能当前是停用状态</span>`}</div>
      <div>这些是技能目录里的真实脚本，不是平台工具，也不会出现在下面「添加一个工具节点」的下拉里：执行这个技能时软件会把这些脚本（最多前 12 个，带完整路径）连同技能说明一起交给模型，模型用 run_script 真跑它们。</div>
      <div>想把里面的计算程序单独变成平台工具（能被挂成工具节点、能被别的 Agent 调用、能在测试台里单独跑）：点每行右边的「存成工具」，或用下面的「🔧 把技能脚本转成平台工具」一次全转。</div>
      ${
        programs.length > 0
          ? html`<div class="list skill-programs">${programs.map(programRow)}</div>`
          : html`<div class="hint warn">⚠️ 这个技能没有自带程序（没有 scripts 目录或里面没有可执行脚本）：执行时只能靠模型照技能说明自己做，结果好坏跟模型能力关系很大。若这个技能本该有脚本，请重新上传/同步它的完整包。</div>`
      }
    </div>`
}

/**
 * Makes tools of the given scripts and reports the outcome itself, so callers needn't handle a
 * failed answer. An empty `scripts` stands for the whole skill.
 */
export async function convert(skill: string, scripts: string[], reloadTools: () => Promise<void>): Promise<void> {
  const answer = await answerOrReason(API.skillProgramsToTools({ skill, scripts }))
  if (!answer.ok) return toast(`转换失败：${answer.message}`, 'error', 9000)
  // Nothing was picked, so no tool can have changed and the reload is spared.
  if (answer.value.picked === 0) return toast('没找到这个脚本', 'warn', 8000)
  // The dialog gets the new tools before the toast announces them, so they can be chosen by then.
  await reloadTools()
  toast(reportOf(answer.value), answer.value.ok ? 'success' : 'error', 12_000)
}

export async function convertAll(
  skill: string,
  programs: readonly SkillProgram[],
  pressed: HTMLButtonElement,
  reloadTools: () => Promise<void>,
): Promise<void> {
  // The count serves the question and the early end only. The request doesn't carry the scripts
  // counted here.
  const count = programs.filter(({ rel }) => isToolWorthy(rel)).length
  if (count === 0) return toast('这个技能没有可以单独做成工具的脚本（只有库文件/测试脚本）', 'warn', 8000)
  const question = `把「${skill}」的 ${count} 个脚本各转成一个平台工具？

生成后它们会出现在「🔧 工具列表」里，名字像「技能脚本 report-kit · verify」，可以直接挂成工具节点。
每个工具的技能名和脚本路径已经固定好，调用时只要填命令行参数（不确定就先传 --help）。

（lib\\ 里的库文件和测试脚本会自动跳过；反复点不会重复建，同名会原地更新）`
  // The button shows its busy text only after the user has agreed.
  if (await confirmBox(question)) await whileReading(pressed, '转换中…', () => convert(skill, [], reloadTools))
}

/**
 * Failures take precedence: with any, the text names up to two of their paths and the error of the
 * first. Otherwise 3 created and 1 updated give "新建 3 个、更新 1 个", followed by the first two names
 * and "等 4 个".
 */
function reportOf({ created, updated, failed }: ScriptToolsResult): string {
  const made = [...created, ...updated].map(({ name }) => name)
  if (failed.length > 0) {
    const paths = failed.slice(0, 2).map(({ rel }) => rel)
    return `已处理 ${made.length} 个，${failed.length} 个失败（${paths.join('、')}）：${failed[0]!.error}`
  }
  // A count of zero stays in the array as 0 and is filtered out before joining.
  const counts = [created.length && `新建 ${created.length} 个`, updated.length && `更新 ${updated.length} 个`]
  const brief = made.slice(0, 2).join('、') + (made.length > 2 ? ` 等 ${made.length} 个` : '')
  return `✅ ${counts.filter(Boolean).join('、')}平台工具：${brief}。去「🔧 工具列表」能看到并能在测试台里单独跑`
}
