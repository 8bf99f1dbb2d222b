/** How the task list names what a team has had a model do. */
import type { Form, Forms } from '../phrase'

const PURPOSES: Forms = [
  ['任务预审', 'pre-review'],
  ['任务拆解', 'planning'],
  ['任务拆解重试', 'second try at planning'],
  ['需求分类', 'reading of the request'],
  ['前置独立产出', 'groundwork'],
  ['契约复核', 'review of the contract'],
  ['复述任务', 'restating its task'],
  ['确认正文', 'telling its text apart'],
  ['确认删改', 'asking about the changes'],
  ['过程调整评估', 'assessment of a change'],
  ['汇总复核', 'merge and review'],
  ['最终复核', 'final review'],
]

export const teamCalls: Forms = [
  ['管理群：目标拆解', 'Management group: splitting the goal'],
  ...PURPOSES.map(([chinese, english]): Form => [`「{name}」{name}：${chinese}`, `"{1}" {2}: ${english}`]),
  // A member's own task, in the words of its project manager.
  ['「{name}」{name}：{rest}', '"{1}" {2}: {3}'],
]
