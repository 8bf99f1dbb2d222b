/**
 * Texts with a key, in Chinese and English: those of `index.html`, and the placeholders and tooltips of dialogs, which
 * phrases don't reach. An element names its key in `data-i18n`, `data-i18n-ph` or `data-i18n-title`; `openModal` fills
 * them in. `<br/>` is a line break.
 */
export const KEYS: Record<string, readonly [chinese: string, english: string]> = {
  'app.title': ['Oltrane', 'Oltrane'],
  'app.brand': ['Oltrane', 'Oltrane'],
  'backend.off': ['后台未连接', 'Backend offline'],
  'backend.on': ['后台已连接', 'Backend connected'],

  'menu.group': ['功能菜单', 'Menu'],
  'menu.kb': ['本地知识库', 'Knowledge Base'],
  'menu.project': ['创建新文件', 'New Project'],
  'menu.skills': ['技能项', 'Skills'],
  'menu.models': ['大模型设置', 'LLM Settings'],
  'menu.videomodels': ['视频模型', 'Video Models'],
  'menu.agents': ['Agent项', 'Agents'],
  'menu.teams': ['多Agent团队', 'Multi-Agent Team'],
  'menu.external': ['其他接口', 'External Services'],
  'menu.export': ['导出文件', 'Export'],
  'menu.settings': ['系统设置', 'Settings'],
  'project.chip': ['项目：未创建', 'Project: none'],
  'kb.chip': ['知识库：未配置', 'KB: not set'],

  'mode.single': ['单Agent', 'Single'],
  'mode.multi': ['多Agent', 'Multi-Agent'],
  'mode.workflow': ['编排', 'Workflow'],
  'mode.manual': ['手动', 'Manual'],
  'agent.none': ['未选择Agent', 'No agent'],
  'model.none': ['模型：—', 'Model: —'],
  send: ['发送', 'Send'],
  stop: ['停止', 'Stop'],
  'clear.chat': ['清空', 'Clear'],
  'ask.open': ['❓ 问进展', '❓ Ask progress'],
  'input.ph': [
    '输入任务内容，例如：解析这份招标文件的资质要求并提取清单……（Enter 发送，Shift+Enter 换行）',
    'Type your task, e.g. "Parse the qualification requirements from this tender document..." (Enter to send, Shift+Enter for newline)',
  ],
  'welcome.title': ['欢迎使用Oltrane', 'Welcome to Oltrane'],
  'welcome.sub': [
    '面向多场景 Agent 开发与技能开放的架构开发平台：不同企业可基于本平台开发并落地符合自身业务场景的具体 Agent 与技能。<br/>在下方输入任务，选择 Agent / 模型 / 技能后点击【发送】；可配合本地知识库与多 Agent 编排完成具体工作。',
    'Type a task below, pick an Agent / Model / Skill, then click Send.<br/>Combine the local knowledge base and multi-agent workflow for bidding work.',
  ],

  'tb.mainfile': ['主载体文件：未设置', 'Main file: not set'],
  'tb.skills': ['技能项', 'Skills'],
  'tb.devskill': ['🧪 开发技能', '🧪 Dev Skill'],
  'tb.addfile': ['添加文件', 'Add Files'],
  'tb.newtask': ['➕ 创建新任务', '➕ New Task'],
  'tb.kb.on': ['知识库：开', 'KB: On'],
  'tb.kb.off': ['知识库：关', 'KB: Off'],
  'panel.tasks': ['任务列表', 'Tasks'],
  'panel.process': ['过程 / 结果', 'Process / Result'],
  'subtab.process': ['执行过程', 'Process'],
  'subtab.result': ['执行结果', 'Result'],
  'copy.process': ['复制过程文本', 'Copy Process'],
  'edition.dev': ['开发版', 'Developer Edition'],
  'edition.client': ['客户版', 'Client Edition'],
}
