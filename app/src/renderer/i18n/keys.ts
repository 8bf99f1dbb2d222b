/**
 * Texts with a key, in Chinese and English: those of `index.html`, and the placeholders and tooltips of dialogs, which
 * phrases don't reach. An element names its key in `data-i18n`, `data-i18n-ph` or `data-i18n-title`; `openModal` fills
 * them in. `<br/>` is a line break.
 */
import { ZHIPU_API_CODING } from '../../shared/providers'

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

  'dialog.close': ['关闭', 'Close'],
  'menu.tavrin': ['三元组知识库', 'Triple KB'],
  'menu.sysmgmt': ['系统项管理', 'System Items'],
  'mode.skdev': ['🧪 技能开发', '🧪 Skill Dev'],
  'mode.skdev.title': [
    'AI 对话开发/改进技能：选模型→（可选）选要改进的技能→输入要求→点发送',
    'Develop or improve a skill by chat: pick a model, optionally a skill to improve, say what you want and send',
  ],
  'tb.agent': ['Agent', 'Agent'],
  'tb.model': ['模型', 'Model'],
  'tb.base': ['改进技能', 'Skill to improve'],
  'tb.multi.title': ['多选Agent（Ctrl/Shift 多选）', 'Pick several agents with Ctrl or Shift'],
  'chat.me': ['我', 'Me'],
  'mainfile.name.ph': [
    '文件名（.docx，保存到当前项目目录）',
    'File name (.docx, in the folder of the current project)',
  ],
  'mainfile.path.ph': ['尚未选择文件', 'No file chosen'],
  'clear.chat.title': [
    '清空当前任务的对话显示（不影响任务执行与其它任务）',
    'Clears the chat of this task. The task itself and other tasks go on.',
  ],
  'tasks.hint': [
    '发送即新建任务；多个任务可同时执行，进度各自独立，卡片上的「⏹ 停止」只停该任务。已结束的任务可用「🔄 续接修改」选为下一轮目标（「➕ 创建新任务」取消选择），也可一次删除多个。',
    'Each message starts a new task. Tasks run side by side, and ⏹ Stop ends one alone. With 🔄 Continue your next message goes on with a finished task, until you press ➕ New Task.',
  ],
  'tasks.empty': ['暂无任务', 'No tasks yet'],
  'task.request': ['任务', 'Request'],
  // {n} is a number.
  'task.round': ['第 {n} 轮', 'Round {n}'],
  'task.rounds': ['共 {n} 轮', '{n} rounds'],
  'task.step': ['第 {n} 步', 'Step {n}'],
  'task.checked': ['第{n}步', 'step {n}'],
  'task.steps': ['{n} 步', 'Steps: {n}'],
  'task.deleted': ['已删除 {n} 个任务', 'Tasks deleted: {n}'],
  'task.undeleted': ['，{n} 个删除失败', '; not deleted: {n}'],
  'task.selected': ['已选 {n} 个任务', '{n} selected'],
  'task.rounds.title': [
    '该任务共经历了 {n} 轮执行（第 1 轮为初始执行，之后为逐次续接修改）',
    'This task has run {n} times: once as it was sent, then continued',
  ],
  'task.select': ['选择该任务（共 {n} 轮）', 'Select (rounds: {n})'],
  'task.select.title': ['选择该任务', 'Select this task'],
  'task.all.title': ['勾选/取消全部已结束任务', 'Select all finished tasks, or none'],
  'task.parallel.title': [
    '本软件支持多个任务同时执行：各任务独立调用模型、独立产出，互不阻塞',
    'Several tasks run at the same time. Each calls its model and writes its files by itself.',
  ],
  'task.steps.title': ['该任务已产生的步骤数（实时）', 'Steps that this task has begun'],
  'task.ask.title': [
    '不停止任务，直接询问该任务现在到哪一步了、为什么没动静',
    'Ask where this task is and why it is silent, without stopping it',
  ],
  'task.stop.title': ['停止该任务（不影响其它任务）', 'Stops this task. The others go on.'],
  'task.delete.title': ['删除该任务', 'Delete this task'],
  'task.continue.title': [
    '点击后，下一次发送将作为本任务新一轮续接修改执行：右侧不新建任务条目，过程/结果在上轮基础上累计展示。不选择时发送将新建任务',
    'Your next message will continue this task: no new task appears, and process and result go on below those of the last round',
  ],
  'task.continued.title': [
    '已选为续接目标：下一次发送将作为本任务新一轮续接执行。点击可取消（取消后发送将新建任务）',
    'Your next message continues this task. Press to take that back; it will then start a new task.',
  ],
  'task.export.title': ['仅已完成任务可导出', 'Only completed tasks can be exported'],
  'process.empty': ['暂无执行过程', 'No process yet'],

  'ask.open.title': [
    '问进展：不需要停止任务，直接询问当前进展/卡住原因（独立旁路调用，不打扰任务执行）',
    'Ask how the task is doing without stopping it',
  ],
  'ask.title': ['❓ 问进展 · 不停止任务也能问', '❓ Ask progress · the task goes on'],
  'ask.stop': ['⏹ 停止回答', '⏹ Stop answer'],
  'ask.stop.title': ['停止本次问答（不会停止任务）', 'Stops this answer, not the task'],
  'ask.close.title': ['收起问进展面板', 'Close this panel'],
  'ask.step': ['📈 现在到哪一步了', '📈 Where is it now'],
  'ask.silent': ['⏳ 为什么没动静了', '⏳ Why is it silent'],
  'ask.waits': ['❔ 在等什么', '❔ What does it wait for'],
  'ask.left': ['🧭 还剩多少没做', '🧭 What is left'],
  'ask.ph': [
    '也可以直接问：例如“刚才那一步为什么失败了？”“现在在写哪个文件？”（Enter 提问）',
    'Or ask yourself, e.g. "Why did that step fail?" (Enter to ask)',
  ],
  'ask.send': ['提问', 'Ask'],

  'project.folder.ph': ['选择后此处自动显示完整路径', 'The chosen folder appears here'],
  'project.name.ph': ['例如：某某大厦施工总承包投标', 'e.g. Tender for the harbour bridge'],

  'settings.title.ph': ['例如：某某企业智能助手', 'e.g. Assistant of our company'],
  'settings.brand.ph': [
    '文字标识 或 图片路径（如 D:\\logo.png）',
    'Text, or the path of a picture (such as D:\\logo.png)',
  ],
  'settings.home.ph': ['C:\\Users\\用户名\\.dsh', 'C:\\Users\\name\\.dsh'],
  'settings.market.ph': ['https://example.com/skills', 'https://example.com/skills'],
  'settings.script.ph': [
    'C:\\Users\\用户名\\.dsh\\skills\\技能名\\scripts\\脚本.py',
    'C:\\Users\\name\\.dsh\\skills\\skill\\scripts\\script.py',
  ],
  'settings.whitelist.note.ph': ['例如：录屏技能的入口脚本', 'e.g. entry script of the screen recorder'],
  'settings.rule.name.ph': ['例如：录屏 15 秒（本地直呼）', 'e.g. Record the screen'],
  'settings.rule.pattern.ph': ['录屏\\s*(\\d{1,3})\\s*秒', 'record (\\d{1,3}) seconds'],
  'settings.rule.note.ph': ['例如：录屏技能推荐的规则', 'e.g. recommended by the screen recorder'],

  'external.endpoints.ph': [
    '如：GET /api/search?q=关键词&top_k=数量 检索；POST /api/export 导出',
    'e.g. GET /api/search?q=words&top_k=count searches; POST /api/export exports',
  ],
  'models.name.ph': ['配置名称，如：GLM-4.5', 'Name, e.g. GLM-4.5'],
  'models.provider.ph': [
    '供应商（zai-coding-cn / glm / openai / deepseek…）',
    'Provider (zai-coding-cn / glm / openai / deepseek…)',
  ],
  'models.model.ph': [
    '模型名称，如：glm-4.7 / glm-4.5 / deepseek-chat / gpt-4o',
    'Model, e.g. glm-4.7 / glm-4.5 / deepseek-chat / gpt-4o',
  ],
  'models.address.ph': [
    `接口地址（独立直连必填，如 ${ZHIPU_API_CODING}）`,
    `API address (needed for a direct connection, e.g. ${ZHIPU_API_CODING})`,
  ],
  'models.key.ph': ['API-Key（本地加密保存）', 'API key (kept encrypted on this machine)'],
  'models.key.optional.ph': [
    'API-Key（后台同步可留空：沿用后台已配置的密钥）',
    "API key (may be left empty: the backend's own is used)",
  ],
  'models.key.kept.ph': ['API-Key（留空 = 沿用已保存的密钥）', 'API key (leave empty to keep the stored one)'],
  'models.context.ph': [
    '上下文窗口 token（可留空 = 按 128K；本地/小窗口模型请填真实值，如 37120、32768、131072）',
    'Tokens (empty = 128K; give the true value for local and small models, e.g. 37120, 32768, 131072)',
  ],

  'agents.name.ph': ['例如：招标文件解析Agent', 'e.g. Tender reader'],
  'agents.icon.ph': ['如 🏗️ / 📝（留空用默认 🤖）', 'e.g. 🏗️ or 📝 (empty: 🤖)'],
  'agents.description.ph': [
    '例如：负责解析招标文件，提取资质、商务与技术要求',
    'e.g. Reads tender documents and extracts what they require',
  ],
  'agents.program.ph': ['C:\\path\\tool.exe 或无', 'C:\\path\\tool.exe, or nothing'],
  'agents.rules.ph': [
    '例如：编制商务标时优先使用本机范本目录里的模板，输出统一用宋体小四…',
    'e.g. Use the templates of this machine first; write everything in the same font…',
  ],
  'agents.promote.title': [
    '把已创建的 Agent 设为系统 Agent（不可删除、只能修改更新）',
    'Makes one of your agents a system agent, which can be changed but not deleted',
  ],
  'agents.promote.from': ['从', 'Choose one of '],
  'agents.export.title': [
    '导出 .agent.json 迁移包，拷贝到其他电脑指定目录后自动导入',
    'Writes an .agent.json file that another computer imports from its folder',
  ],
  'agents.bound': ['已绑定 {n} 项', '{n} bound'],
  'agents.kept': ['，已有的 {n} 项绑定保持不变', '. The {n} that are bound stay bound.'],
  'agents.files.read': ['已读取 {n} 个记忆文件', 'Files with rules: {n}'],

  'workflows.name.ph': ['例如：招标文件解析 → 商务标编制', 'e.g. Read the tender → write the offer'],
  'workflows.icon.ph': ['如 🔀 / 📋（留空用默认 🔀）', 'e.g. 🔀 or 📋 (empty: 🔀)'],
  'workflows.description.ph': [
    '例如：先解析招标文件，再编制商务标',
    'e.g. First reads the tender, then writes the offer',
  ],
  'workflows.memory.ph': [
    '例如：本次投标的项目名称为×××，预算 ××× 万元，公司资质为×××，所有步骤必须围绕该项目展开…',
    'e.g. The project is called …, its budget is …; every step is about this project',
  ],
  'workflows.file.ph': ['未选择（.md / .markdown）', 'None chosen (.md / .markdown)'],
  'workflows.step.ph': ['步骤名称（如：清单提取）', 'Name of the step (e.g. Extract the list)'],
  'workflows.up': ['上移', 'Move up'],
  'workflows.down': ['下移', 'Move down'],
  'workflows.step.remove': ['删除该步骤', 'Remove this step'],
}
