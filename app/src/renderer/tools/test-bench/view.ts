/*
 * Builds the markup of the dialog that tries a tool: the fields and buttons, then the account of a
 * run and of a repair. `outcome` takes the raw run together with its verdict; the verdict's kind
 * picks headline, colour and advice, while the run supplies the duration, the error and the long
 * texts. Whether the tool has code of its own decides if a repair is offered. The functions here
 * return markup and keep no state, so the caller draws the result and counts the repair rounds.
 */
import type { ToolParam, ToolRepair, ToolTestResult } from '../../../shared/tools'
import { html, type Markup, say, titled, verbatim } from '../../common'
import { lines } from '../parts'
import { inputs } from './inputs'
import type { Verdict } from './verdict'

/** So many repairs follow each other by themselves. */
export const MAX_FIX = 2

export const RUN = '▶ 运行测试'

/**
 * The `Record` over the verdict's kinds makes the compiler ask for a headline as soon as a kind is
 * added.
 */
const HEADLINES: Record<Verdict['kind'], string> = {
  failed: '❌ 执行失败（工具没跑起来）',
  reported: '⚠️ 没成功：工具跑起来了，但它自己报告失败',
  markup: '⚠️ 没成功：结果里混进了 Word/网页的内部标记，打开是乱码',
  success: '✅ 调用成功（工具正常执行并返回了结果）',
}

/**
 * The empty `.tool-output` stands apart from the fields, so filling it leaves what was typed
 * alone.
 */
export const body = (params: readonly ToolParam[]): Markup => html`
  <div class="hint">下面填的值会<b>真实传入</b>，把工具运行一次，和 Agent 调用它时完全一样，并显示结果、耗时和报错。路径类参数不用手打，可以点【📁 选文件夹】/【📄 选文件】在电脑上选。</div>
  ${inputs(params)}
  <div class="stack tool-output"></div>`

/** `isForm`: what is tried stands in the form of a dialog, and isn't saved yet. */
export const foot = (isForm: boolean): Markup => html`
  ${isForm && html`<button type="button" class="btn" data-do="back" title="${say('测试的是表单里现在的内容，还没有保存')}">← 返回编辑</button>`}
  <button type="button" class="btn main" data-do="run">${RUN}</button>`

const headed = (head: string, content: Markup) => html`<div class="hint"><b>${head}</b>${content}</div>`

/**
 * Arrays and null must be told apart before `typeof`, which calls both of them 'object'. `[1, 2,
 * 3]` gives "3 条", null gives "空", `{ a: 1 }` gives "有内容", and `false` is written out as it is.
 */
function shortly(value: unknown): Markup | string {
  if (Array.isArray(value)) return `${value.length} 条`
  if (value === null) return '空'
  return typeof value === 'object' ? '有内容' : verbatim(String(value).slice(0, 60))
}

/**
 * A reason outranks the rest, since it explains more than the members of the result do. A markup
 * verdict on a result without fields, such as a bare string, falls through to the last line and
 * gives an empty list, for which `outcome` leaves the section out.
 */
function digest({ kind, reason, markupHits, fields }: Verdict): Markup[] {
  if (reason) return [html`原因：${kind === 'failed' ? reason : verbatim(reason)}`]
  if (kind === 'markup' && fields.length > 0) {
    return [
      html`看这里：返回内容里有 ${markupHits} 处「&lt;w:…」这种 Word 内部标记，说明文档没被真正解析，输出文件会是乱码`,
    ]
  }
  return fields.map(([name, value]) => html`${verbatim(name)}：${shortly(value)}`)
}

/**
 * Built once when the module loads, so it may hold nothing that depends on a single run.
 */
const MARKUP_ADVICE = headed(
  '下一步怎么办',
  lines(
    '这个工具「跑完了」，但它把 Word/网页的内部格式标记当成正文输出了，拆出来的文件打开就是乱码，等于没办成。',
    '最省事：点下面的【🤖 AI 修复并重测】，它会自己把取文字的部分改对；',
    '也可以在工具列表里点这个工具右边的【✏️ 编辑】自己改：只取正文文字，不要带上 <w: 这类标记。',
  ),
)

const ADVICE = headed(
  '下一步怎么办（按顺序试）',
  lines(
    '1. 检查参数有没有真的传进去：报错里提到的那个参数，填的值是不是空的、名字对不上；',
    '2. 路径类参数别手打，点上面的【📁 选文件夹】/【📄 选文件】去电脑上挑一个真实存在的；',
    '3. 工具说「不支持/找不到」时，看是不是填错了目录层级（要选知识库的上级文件夹，而不是里面的某个文件之外的东西）；',
    '4. 还不行就别自己折腾代码了：点下面的【🤖 AI 修复并重测】，让它按这次的报错把代码改好并自动重测。',
  ),
)

/** A service has no code here that a model could mend. */
const SERVICE_ADVICE = headed(
  '下一步怎么办',
  lines(
    '1. 看返回结果里对方服务说的原因，再核对接口地址、路径和参数；',
    '2. 对方要求令牌等请求头时，在工具列表点「📂 打开工具目录」，把它们写进这个工具的 tool.json 里的 headers，保存后立即生效。',
  ),
)

/**
 * The select starts with one option of empty value that tells the user the models are still being
 * read. The number in the text is taken from `MAX_FIX`, so the two can't drift apart.
 */
const repairPanel = () => html`
  <div class="notice stack">
    <b>🛠 让 AI 直接修好它</b>
    <div>会把<b>这个工具的代码</b>和<b>这次的真实问题</b>一起交给大模型，由它改好代码、保存（旧代码自动备份）并再测一次；最多自动修 ${MAX_FIX} 次。</div>
    <div class="with-button">
      <select name="model" class="input" aria-label="${say('大模型')}"><option value="">正在读取可用模型…</option></select>
      <button type="button" class="btn" data-do="repair">🤖 AI 修复并重测</button>
    </div>
    <div class="hint tool-message" role="status"></div>
  </div>`

/**
 * The text becomes the content of a textarea, so a `</textarea>` inside it must arrive escaped, or
 * it would end the field early.
 */
const box = (label: Markup | string, rows: number, text: string) =>
  html`<label class="field"><span>${label}</span><textarea class="code" rows="${rows}" readonly translate="no">${text}</textarea></label>`

/** `fixRound` is 0 for a run that follows no repair. */
export function outcome(run: ToolTestResult, verdict: Verdict, fixRound: number, hasCode: boolean): Markup {
  // A missing duration is shown as 0, and a missing preview still gets its box, while the boxes
  // for logs and error output appear just when they have text.
  const { ms = 0, error, note, preview = '', logs, stderr } = run
  const { kind } = verdict
  const items = digest(verdict)
  return html`
    <div class="stack tool-outcome ${kind === 'success' ? 'good' : 'bad'}">
      <div class="card-title">
        ${HEADLINES[kind]}
        <span class="chip">${ms} 毫秒</span>
        ${fixRound > 0 && html`<span class="tag warn">AI 修复后第 ${fixRound} 次重测</span>`}
      </div>
      ${error && html`<div class="hint bad">执行报错：${error}</div>`}
      ${note && html`<div class="notice">${verbatim(__i18n.translateText(note))}</div>`}
      ${items.length > 0 && headed('结果速读', lines(...items))}
      ${kind !== 'success' && (hasCode ? [kind === 'markup' ? MARKUP_ADVICE : ADVICE, repairPanel()] : SERVICE_ADVICE)}
      ${box(titled('返回结果（真实内容，可复制）'), 8, preview)}
      ${logs && box('工具日志', 4, logs)}
      ${stderr && box(html`<span class="hint bad">错误输出</span>`, 4, stderr)}
    </div>`
}

/**
 * An empty model name, cause or explanation is passed on as a falsy value, not as a label with
 * nothing behind it.
 */
export const repairAccount = ({ model, rootCause, why }: ToolRepair, fixRound: number): Markup => html`
  <div class="notice">${lines(
    html`✅ 第 ${fixRound} 次修复完成并已自动保存${model && html`（${verbatim(model)}）`}`,
    rootCause && html`问题原因：${verbatim(rootCause)}`,
    why && html`改了什么：${verbatim(__i18n.translateRemarks(why))}`,
    '旧代码已备份在工具目录里（文件名 main.js.bak-日期时间），想退回随时能找回。',
  )}</div>`
