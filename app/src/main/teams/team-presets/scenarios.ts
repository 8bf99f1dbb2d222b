/** The roles, the contract and the first memory of each scenario. */
import type { PresetRole, TeamPresetView } from '../../../shared/teams'

export interface TeamPreset extends TeamPresetView {
  /**
   * Sentences that a new team starts with; the array is empty in all scenarios but engineering.
   */
  defaultMemory: string[]
}

/**
 * The general scenario takes its file name from here, but its author's duty and tasks spell the
 * name out, so a new value has to go into those two texts as well.
 */
export const DEFAULT_CONTRACT_FILE_NAME = '实施方案-锁定.txt'

/**
 * The four strings have the same type, so the compiler won't notice when `duty` and `tasks` are
 * swapped: the short summary comes before the full instructions. Each call makes a new
 * `suggestedSkills` array, so no two calls share one.
 */
const role = (key: string, name: string, duty: string, tasks: string): PresetRole => ({
  key,
  name,
  contract: false,
  duty,
  tasks,
  suggestedSkills: [],
})

/**
 * `contract: true` has to follow the spread, or the `false` from `role` would win. `Parameters`
 * ties the arguments to those of `role`, so a change there carries over.
 */
const author = (...fields: Parameters<typeof role>): PresetRole => ({ ...role(...fields), contract: true })

/**
 * `principal` is set between 指 and a comma, so it must be a phrase without a full stop: 章节缺失或逻辑不通
 * gives 「原则性问题」指章节缺失或逻辑不通，直接报到群里. The video scenario writes its own accepting role, with four
 * checks that come before the comparison.
 */
const reviewer = (key: string, principal: string): PresetRole =>
  role(
    key,
    '验收Agent',
    '对照规则和用户目标逐项审核，把问题分为「原则性问题」和「非原则性问题」',
    `逐项比对成果、锁定契约和用户目标，给出通过或不通过的结论。「原则性问题」指${principal}，直接报到群里由用户决定，不再经项目经理复核；「非原则性问题」指格式、措辞、润色等其余问题，写成报告发到群里，由项目经理复核并汇总给用户。`,
  )

/**
 * One object in two scenarios, research and general. Changing a field of it at run time through
 * one would change the other, so treat it as read-only.
 */
const WRITER = role(
  'writer',
  '撰写Agent',
  '按锁定大纲撰写正文',
  '严格按锁定大纲的章节层级和顺序写出完整正文，以用户资料为依据，不增删章节，不编造事实与数据。',
)

/**
 * The video scenario has its own first line, with audience, duration and aspect ratio; the other
 * four open with this one.
 */
const META = '【元信息】项目名称/用途/读者/篇幅/格式'
/**
 * Fixes the chapters that the writing roles may neither add to nor cut, and to which the chart and
 * scoring lines refer.
 */
const OUTLINE = '【大纲】章节编号/标题/层级/要点/篇幅'
/**
 * Spread into each schema as its last three lines: video has 3 + 3 = 6, general 2 + 3 = 5.
 */
const WORKING = [
  '【分工】业务Agent/负责内容/交付文件（只列用户要求范围内的成果）',
  '【执行顺序（锁定）】步骤/执行者/依赖的前序/可否并行',
  '【验收标准】检查项/合格标准/检查方法',
]

/**
 * Every scenario begins with its one `author`, whose duty and tasks repeat `contractFileName` word
 * for word; change the three together. The engineering memory likewise mentions 「方案编制Agent」, the
 * name of the role `scheme`. A role's key must be unique within its scenario but may recur in
 * others, as `outline` and `layout` do. Of the video roles, `introFx`, `pip` and `transition` have
 * their choices in `effectPresets` under the same key; the other scenarios offer none.
 */
export const TEAM_PRESETS: TeamPreset[] = [
  {
    key: 'video',
    name: '视频制作团队',
    icon: '🎬',
    description: '产品推广/宣传视频：开场特效、画中画、转场、字幕、音效、验收',
    contractFileName: '文案-定稿-锁定.txt',
    contractSchema: [
      '【元信息】主题/受众/时长/画幅/风格',
      '【分镜表】镜号/时间码/画面/素材/字幕',
      '【特效方案与旁白】开场特效/画中画布局/转场/音效卡点/逐句旁白',
      ...WORKING,
    ],
    effectPresets: {
      introFx: ['粒子汇聚', '光效扫过', '文字冲击', '镜头推进', '故障闪烁', '水墨晕开', '倒计时'],
      pip: ['右下角小窗', '左下角小窗', '左右分屏', '上下分屏', '居中加虚化背景', '圆形人像窗'],
      transition: ['淡入淡出', '叠化', '左右滑动', '上下推移', '缩放', '擦除', '圆形展开', '闪白'],
    },
    roles: [
      author(
        'copywriter',
        '文案Agent',
        '根据用户需求和初步方案撰写完整的视频文案，产出锁定契约「文案-定稿-锁定.txt」',
        '写出「文案-定稿-锁定.txt」，包含元信息、特效方案、分镜表、逐句旁白、分工、执行顺序和验收标准；旁白字数要与各镜头时长相称。',
      ),
      role(
        'synthesizer',
        '合成Agent',
        '严格按契约的分镜表和旁白合成最终的 mp4',
        '按分镜表的时间轴排布画面，生成并混入配音，接入其他成员的片段，输出最终的 mp4；不改动旁白，不增删镜头。',
      ),
      role(
        'introFx',
        '开场特效Agent',
        '制作吸引眼球的开场片段',
        '按契约指定的特效类型和参数制作开场片段，时长、画幅与契约一致，交付可直接拼接的视频文件。',
      ),
      role(
        'pip',
        '画中画Agent',
        '按契约的布局合成画中画片段',
        '把主画面、背景和字幕按契约指定的布局合成为画中画片段，标明各片段对应的镜号。',
      ),
      role(
        'transition',
        '转场特效Agent',
        '在场景之间加入转场',
        '按契约指定的类型和时长处理各场景之间的转场，保持总时长和音画同步。',
      ),
      role(
        'subtitle',
        '字幕Agent',
        '按契约的样式和时间码叠加字幕',
        '按契约的时间码逐句叠加字幕，样式与契约一致；使用支持中文的字体，确认没有乱码、缺字和出框。',
      ),
      role(
        'sfx',
        '音效Agent',
        '制作卡点音效并混入背景音乐',
        '在契约标出的卡点处加入与节拍同步的音效，混入背景音乐，音量不得盖过旁白。',
      ),
      role(
        'verifier',
        '验收Agent',
        '对照锁定文案验收成片，把问题分为「原则性问题」和「非原则性问题」',
        '先做 0 token 的四项检查（文件可播放、时长、画幅、音轨），再把成片与契约逐句比对并检查语速，给出通过或不通过的结论。「原则性问题」指成片不符合锁定文案、缺少镜头或段落、语速超限，直接报到群里由用户决定；「非原则性问题」指格式与观感，写成报告发到群里，由项目经理汇总。',
      ),
    ],
    defaultMemory: [],
  },
  {
    key: 'engineering',
    name: '工程方案编制团队',
    icon: '🏗️',
    description: '施工组织设计/技术方案/专项方案：大纲锁定 → 分章编制 → 图表 → 排版 → 评审',
    contractFileName: '方案大纲-锁定.txt',
    contractSchema: [META, OUTLINE, '【图表清单】图表名称/类型/所在章节/绘制者', ...WORKING],
    effectPresets: {},
    roles: [
      author(
        'outline',
        '大纲Agent',
        '依据招标文件和用户需求拟定方案大纲，产出锁定契约「方案大纲-锁定.txt」',
        '通读招标文件和用户需求，写出「方案大纲-锁定.txt」，包含章节层级、分工、图表清单、执行顺序和验收标准。',
      ),
      role(
        'scheme',
        '方案编制Agent',
        '按锁定大纲编写各章正文',
        '严格按锁定大纲逐章编写正文，做到图、文、表齐全；以用户资料为依据，不增删章节，不编造数据。',
      ),
      role(
        'network',
        '网络图Agent',
        '根据进度计划绘制时标网络图',
        '按工序、工期和逻辑关系绘制时标网络图，标出关键线路，交付可直接插入文档的 PNG 或 PDF。',
      ),
      role(
        'gantt',
        '进度计划Agent',
        '绘制项目的横道图（甘特图）',
        '按总工期和各工序的起止时间绘制横道图，标出里程碑，交付可直接插入文档的 PNG 或 PDF。',
      ),
      role(
        'org',
        '组织架构Agent',
        '绘制施工组织架构图',
        '按项目的管理层级和岗位设置绘制施工组织架构图，交付可直接插入文档的 PNG 或 PDF。',
      ),
      role(
        'layout',
        '排版Agent',
        '整合与排版工程师：把前序成员的成果直接整合为最终的 docx',
        '读取前序成员已完成的目录、正文、图表和封面文件，直接整合为 A3 或 A4 版式的最终 docx：封面在最前，目录在正文之前，图表放入对应章节。绝不重新生成目录、正文或图表。',
      ),
      reviewer('reviewer', '用户明确的目标没有达到（例如要求有目录却没有，要求三级大纲却只有两级）'),
    ],
    defaultMemory: [
      '方案正文由绑定了本地知识库的「方案编制Agent」编写和细化：优先引用知识库的内容，不得编造。',
      '工艺章节的每个操作要点，都要通过「图片插入系统」按语义匹配插入一张或多张图片。',
      '质量、安全、环保和应急章节，要通过「图片插入系统」多插入一些相似度高的图片。',
    ],
  },
  {
    key: 'bid',
    name: '投标方案编制团队',
    icon: '📑',
    description: '技术标+商务标：标书大纲锁定 → 技术标/商务标分编 → 评标分析 → 排版 → 验收',
    contractFileName: '投标方案大纲-锁定.txt',
    contractSchema: [META, OUTLINE, '【评分点】评分项/分值/对应章节/响应要点', ...WORKING],
    effectPresets: {},
    roles: [
      author(
        'outline',
        '标书大纲Agent',
        '依据招标文件和评分办法拟定标书大纲，产出锁定契约「投标方案大纲-锁定.txt」',
        '通读招标文件和评分办法，写出「投标方案大纲-锁定.txt」，包含章节层级、每个评分点对应的章节、分工、执行顺序和验收标准。',
      ),
      role(
        'tech',
        '技术标Agent',
        '按锁定大纲编写技术标',
        '严格按锁定大纲编写技术标，逐条响应招标文件的技术要求和评分点，不增删章节，不编造业绩与参数。',
      ),
      role(
        'commercial',
        '商务标Agent',
        '编写商务标',
        '按招标文件的格式编写投标函、授权委托书、商务偏离表和报价说明；资料里没有的信息留空并注明，不得编造。',
      ),
      role(
        'eval',
        '评标分析Agent',
        '解析评分规则并提出投标策略',
        '解析评分规则，找出得分点和失分点，对现有标书模拟评分，并给出投标策略建议。',
      ),
      role(
        'layout',
        '排版Agent',
        '按规范把标书排版为 docx',
        '把前序成员的成果直接整合并按招标文件的规范排版为 docx，加上页码和页眉，不改写内容。',
      ),
      reviewer('reviewer', '缺项或偏离锁定大纲'),
    ],
    defaultMemory: [],
  },
  {
    key: 'research',
    name: '科研方案编制团队',
    icon: '🔬',
    description: '科研立项/研究报告/论文方案：大纲锁定 → 文献/数据 → 撰写 → 校对 → 验收',
    contractFileName: '科研方案大纲-锁定.txt',
    contractSchema: [META, OUTLINE, ...WORKING],
    effectPresets: {},
    roles: [
      author(
        'outline',
        '大纲Agent',
        '依据课题要求拟定科研方案大纲，产出锁定契约「科研方案大纲-锁定.txt」',
        '根据课题要求和用户资料写出「科研方案大纲-锁定.txt」，包含章节层级、分工、执行顺序和验收标准。',
      ),
      role(
        'literature',
        '文献Agent',
        '收集检索资料并撰写文献综述',
        '围绕锁定大纲收集和检索资料，撰写文献综述；每条引用都注明真实出处，查不到的如实说明。',
      ),
      role(
        'data',
        '数据分析Agent',
        '查询分析数据并制作报告图表',
        '按锁定大纲查询和分析数据，写明数据来源与方法，交付报告所需的图表和结论。',
      ),
      WRITER,
      role(
        'proof',
        '校对Agent',
        '校对逻辑、格式和引用',
        '通读全文，校对逻辑、格式和引用是否前后一致、符合规范，改正错误并列出修改之处。',
      ),
      reviewer('reviewer', '章节缺失或逻辑不通'),
    ],
    defaultMemory: [],
  },
  {
    key: 'general',
    name: '通用方案编制团队',
    icon: '🧩',
    description: '任意行业的通用方案编制：大纲锁定 → 撰写 → 校对 → 验收（可自定义扩展角色）',
    contractFileName: DEFAULT_CONTRACT_FILE_NAME,
    contractSchema: [META, OUTLINE, ...WORKING],
    effectPresets: {},
    roles: [
      author(
        'analyst',
        '大纲/分析Agent',
        '分析用户需求并拟定实施方案大纲，产出锁定契约「实施方案-锁定.txt」',
        '分析用户的需求和资料，写出「实施方案-锁定.txt」，包含章节层级、分工、执行顺序和验收标准。',
      ),
      WRITER,
      role(
        'proof',
        '校对Agent',
        '校对逻辑、格式以及正文与大纲是否一致',
        '通读全文，校对逻辑和格式，核对正文与锁定大纲是否一致，改正错误并列出修改之处。',
      ),
      reviewer('verifier', '用户明确的目标没有达到'),
    ],
    defaultMemory: [],
  },
]
