/** Who would lose a tool, a flow or a skill, for the question before it is deleted. */
import { html, type Markup, verbatim } from '../../drawing/html'
import type { IpcResult } from '../../shared/ipc-result'
import type { Use } from '../../shared/uses'
import { answerOf } from './answers'
import { confirmBox } from './modal'

const WORDS: Record<Use['by'], string> = {
  agent: 'Agent',
  workflow: '多Agent编排',
  team: '团队',
  flow: '工具编排',
  skill: '技能',
  tool: '工具',
}

const usesList = (uses: readonly Use[], consequence: string): Markup => html`
  <div>现在用着它的：</div>
  <ul>${uses.map(({ by, name }) => html`<li>· ${WORDS[by]}「${verbatim(name)}」</li>`)}</ul>
  <div>${consequence}</div>`

/** The question as it is, where nobody uses what is to be deleted. */
export async function confirmRemoval(
  question: string,
  asked: Promise<IpcResult<Use[]>>,
  consequence: string,
  agree?: string,
): Promise<boolean> {
  const uses = await answerOf(asked, '')
  const isUsed = uses.ok && uses.value.length > 0
  return confirmBox(isUsed ? html`<div>${question}</div>${usesList(uses.value, consequence)}` : question, agree)
}
