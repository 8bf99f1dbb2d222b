/** One bar for whatever the round waits for: its plan, the manager's first result, the contract or a memory rule. */
import type { TeamDetail } from '../../../shared/teams'
import { API, html, redraw, say, state, toast } from '../../common'
import { partOfView } from './parts'

/** What is being typed into it stays. */
export function renderTeamConfirmBar({ round }: TeamDetail): void {
  const bar = partOfView('.group-confirm')
  bar.hidden = round?.status !== 'awaiting_confirm'
  if (!round || bar.hidden) {
    // Emptying it also drops what was typed, so a later plan starts with a blank field.
    bar.replaceChildren()
    return
  }
  // Open questions change the placeholder and add the list, but the buttons stay the same.
  // `confirmPlan` holds back an acceptance without a reply.
  const questions = round.openQuestions
  const placeholder =
    questions.length > 0 ? '逐条回复上面的不明确项（必填）…' : '（可选）要调整的地方，例如：先做技术标再做商务标'
  redraw(
    bar,
    html`
      <h3>📋 项目经理已给出「任务执行报告」，请确认后再执行</h3>
      ${
        questions.length > 0 &&
        html`
          <p class="hint warn">⚠️ 有以下不明确项需要你确认后才会执行：</p>
          <ol translate="no">${questions.map(question => html`<li>${question}</li>`)}</ol>
          <p class="hint">请在下框里逐条回复你的选择（例如「口播用163字修正版」），再点【确认执行】；有未回复的不明确项时，相关 Agent 不会启动。</p>`
      }
      <div class="with-button">
        <input class="input" placeholder="${say(placeholder)}">
        <button type="button" class="btn main" data-do="accept">✅ 确认执行</button>
        <button type="button" class="btn" data-do="send-back">✏️ 按意见重来</button>
      </div>`,
  )
}

/**
 * On success nothing is drawn here. The bar goes when news of the round brings another status than
 * `awaiting_confirm`.
 */
export async function confirmPlan(teamId: string, accept: boolean): Promise<void> {
  const feedback = partOfView<HTMLInputElement>('.group-confirm input').value.trim()
  // One reply is asked for, however many questions there are: with three open, any text that isn't
  // blank passes. Sending the plan back works without a word.
  if (accept && !feedback && state.teamViewTeam?.round?.openQuestions.length) {
    return toast('请先在输入框里逐条回复上面的不明确项，再确认执行', 'warn')
  }
  const answer = await API.teamConfirmPlan({ teamId, accept, feedback })
  if (!answer.ok) toast(answer.error.message, 'error')
}
