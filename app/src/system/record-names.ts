/** What users call the data in a record. A record's name begins with its kind; the scope follows, then an id. */
const KINDS: Record<string, string> = {
  settings: '系统设置',
  projects: '项目列表',
  models: '大模型设置',
  videomodels: '图片/视频模型',
  external: '其他接口',
  agents: 'Agent',
  workflows: '多Agent编排记录',
  skills: '技能项',
  'skills-system-deleted': '技能项',
  'custom-system-skills': '技能项',
  'skills-developed': '技能开发',
  'skill-tools': '技能内的工具',
  tools: '自定义工具',
  flows: '工具流程',
  kb: '知识库',
  tasks: '任务列表',
  oldtasks: '较早的任务',
  taskdetail: '任务过程记录',
  teams: '多Agent团队',
  teamlog: '群聊天记录',
  teamround: '群任务进度',
  teamrows: '群任务清单',
  teamheld: '待确认的群任务',
  bridge: '聊天接入设置',
}

export const dataNamed = (record: string): string => KINDS[record.split(':')[0]!] ?? record
