/** Runs a stored flow with typed inputs, and shows what it did. */
import { $ } from '../../drawing/dom'
import { html, verbatim } from '../../drawing/html'
import { answerOf } from '../common/answers'
import { API } from '../common/api'
import { button } from '../common/controls'
import { kindsText, unlessMovedOn } from './parts'
import { inputFields, inputsOf, mayLeaveRun, showRun, typedInputs } from './running'

export async function openTest(id: string): Promise<void> {
  const loaded = await unlessMovedOn(Promise.all([answerOf(API.flowGet(id), '编排读取失败'), inputsOf(id)]))
  if (!loaded) return
  const [answer, inputs] = loaded
  if (!answer.ok || !answer.value) return window.toast(answer.ok ? '编排读取失败' : answer.message, 'error')
  const { name, nodeCount, kinds } = answer.value
  const body = html`
    <div class="hint flow-bench">
      <div>这里会<b>真的执行</b>：真的调用工具、真的问大模型、真的写文件。（${nodeCount} 个节点：${kindsText(kinds, '个 AI 节点')}）</div>
      ${inputs.length === 0 && html`<div>这条编排不需要用户输入，所有参数都由编排内部决定。</div>`}
    </div>
    ${inputFields(inputs, '填这个输入的值')}
    <div class="stack flow-output"></div>`
  const foot = html`<button type="button" class="btn" data-close>关闭</button>${button('run', '▶ 开始执行', 'main')}`
  const mask = window.openModal(window.modalShell(html`🧪 测试编排：${verbatim(name)}`, body, foot), {
    mayClose: () => mayLeaveRun(id),
  })
  const start = $<HTMLButtonElement>('[data-do=run]', mask)
  const waiting = '正在跑，请稍候…（有 AI 节点/接口慢的时候要几十秒）'
  const output = $('.flow-output', mask)
  start.addEventListener('click', async () => {
    window.forgetEdits(mask)
    await showRun({ id, inputs: typedInputs(mask) }, { start, output, waiting })
    output.firstElementChild?.scrollIntoView({ block: 'nearest' })
  })
}
