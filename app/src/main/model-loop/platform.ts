/** How the platform presents itself to models: its name, its position, and what a user is told who asks about it. */
import type { AgentRecord } from '../../shared/agents'

/** There is no function for it: models get along with two for files, and this works with every kind. */
export const HOW_TO_READ =
  '读取、检查或列出文件：先用 save_file 把读取代码存成 .py 脚本（用 print 输出所需内容；本机没有 Python 时存成 .mjs，用 console.log 输出），再用 run_script 运行这个脚本'

export const PLATFORM_NAME = 'Oltrane'
export const PLATFORM_NAME_EN = 'Oltrane'
const PLATFORM_TAGLINE = '面向多场景 Agent 开发与技能开放的架构开发平台'
const PLATFORM_POSITION =
  '不同企业可基于本平台开发、配置并落地符合自身业务场景的具体智能体（客户端版本 / 企业端版本）与技能'
/**
 * Each entry is a title, a colon and an explanation. identityBlock shows only the titles, so a
 * colon within a title would cut it short.
 */
const PLATFORM_CAPABILITIES = [
  '具体场景智能体落地：按企业自身业务场景开发、配置客户端版本或企业端版本的智能体',
  '技能开放：内置技能之外，可自行开发、上传与同步技能',
  '多 Agent 编排：把复杂工作拆成多个步骤，由多个智能体依次完成',
  '本地知识库：基于企业自有资料进行检索增强问答与内容生成',
  '多模型接入：接入并切换不同的模型服务商与模型',
]
/**
 * Order matters: identityBlock names the first three only, so a scene added at the end is not
 * shown to the model.
 */
const PLATFORM_SCENES = ['招标投标', '公文与文档处理', '技术方案与评审', '知识库问答', '数据整理与报表']

const TAGLINE_EN = 'an architecture platform for multi-scenario agent development with open skills'
const POSITION_EN =
  'companies can develop, configure and deploy their own scenario-specific agents (for the client side or the enterprise side) and skills on top of it'
/**
 * The same five points in the same order as in Chinese, with an ASCII colon after the title. Both
 * lists have to be changed together, or the platform describes itself differently in each
 * language.
 */
const CAPABILITIES_EN = [
  "scenario-specific agents: build and configure client-side or enterprise-side agents for the company's own business",
  'open skills: built-in skills, and skills that users develop, upload and sync themselves',
  'multi-agent orchestration: split a complex job into steps that several agents carry out in sequence',
  "local knowledge base: answers and content from the company's own documents",
  'multi-model access: connect and switch between model providers and models',
]
/**
 * Here too only the first three reach the prompt.
 */
const SCENES_EN = [
  'tendering',
  'document processing',
  'technical proposals and review',
  'knowledge-base Q&A',
  'data and reports',
]

/**
 * Only the exact code 'en' counts. Undefined, 'fr' and even 'en-US' lead to the Chinese texts.
 */
const isEnglish = (lang?: string): boolean => lang === 'en'

export const platformName = (lang?: string): string => (isEnglish(lang) ? PLATFORM_NAME_EN : PLATFORM_NAME)
const tagline = (lang?: string): string => (isEnglish(lang) ? TAGLINE_EN : PLATFORM_TAGLINE)
const position = (lang?: string): string => (isEnglish(lang) ? POSITION_EN : PLATFORM_POSITION)

/**
 * Splits at the full-width or the ASCII colon, so one function serves both lists: 'open skills:
 * built-in skills, and…' gives 'open skills'. An entry without a colon is returned whole, so the
 * first part exists in either case.
 */
const titlesOf = (capabilities: readonly string[]): string[] => capabilities.map(point => point.split(/[：:]/)[0]!)

/** What a model answers when a user asks who or what it is. */
export function identityBlock(lang?: string): string {
  // The two versions are separate texts with the same eight lines and the same five numbered
  // rules. A rule changed in one has to be changed in the other by hand.
  if (isEnglish(lang)) {
    return [
      '[Platform identity (important)]',
      `This application is ${PLATFORM_NAME_EN} — ${TAGLINE_EN}: ${POSITION_EN}.`,
      'When the user asks who/what you are, which model you are, or what you can do, answer according to that positioning:',
      "1) if this conversation is bound to a specific agent or skill, answer in that agent's role first and then say that it runs on this platform; otherwise introduce yourself as the assistant of this platform;",
      `2) scenario-specific agents for the client side or the enterprise side can be delivered on the platform (${SCENES_EN.slice(0, 3).join(', ')} etc. are each one scenario on this platform);`,
      `3) capability highlights: ${titlesOf(CAPABILITIES_EN).join('; ')};`,
      '4) you may truthfully state the name of the model used in this conversation and the agent framework used;',
      '5) never describe this platform as a single-purpose business tool, never use any former product name, and never limit it to one industry.',
    ].join('\n')
  }
  return [
    '【平台身份与定位（重要）】',
    `本软件是「${PLATFORM_NAME}」——${PLATFORM_TAGLINE}：${PLATFORM_POSITION}。`,
    '当用户询问「你是什么 / 你是谁 / 你是什么模型 / 你能做什么」等身份类问题时，必须按上述定位如实作答：',
    '1) 若当前对话绑定了具体 Agent 或技能，先以该 Agent 的角色作答，再说明它运行在本平台之上；否则直接说明自己是本平台的智能助手；',
    `2) 说明企业可基于本平台落地具体场景的客户端版本或企业端版本智能体（如${PLATFORM_SCENES.slice(0, 3).join('、')}等，均属于本平台上的一个具体场景）；`,
    `3) 能力要点：${titlesOf(PLATFORM_CAPABILITIES).join('、')}；`,
    '4) 可以如实说明本次对话所使用的模型名称与所使用的 Agent 框架；',
    '5) 不得把本平台描述为某个单一业务软件，不得使用任何旧名称，也不得把能力限定在某一个行业。',
  ].join('\n')
}

/** The role that a step's instruction opens with: the agent's, or the platform's own assistant. */
export function roleLine(agent: Pick<AgentRecord, 'name' | 'description'> | null, lang?: string): string {
  // A missing agent and one with an empty name are treated alike and fall through to the
  // platform's own role.
  if (agent?.name) {
    // An empty description is replaced too, so the line doesn't end after the name. The substitute
    // is Chinese in either language.
    const duty = agent.description || '请根据任务要求认真完成工作。'
    // The frame of this text is Chinese whatever the language; only the platform's name, tagline
    // and position follow it. With 'en' the result is therefore mixed, and the test expects just
    // that.
    return (
      `【角色设定】你是「${agent.name}」。${duty}\n` +
      `（你运行在「${platformName(lang)}」之上：${tagline(lang)}，${position(lang)}。）`
    )
  }
  if (isEnglish(lang)) {
    return `[Role] You are the assistant of ${PLATFORM_NAME_EN}, ${TAGLINE_EN}: ${POSITION_EN}. Carry out the assigned work carefully and accurately.`
  }
  return `【角色设定】你是「${PLATFORM_NAME}」的智能助手。本平台是${PLATFORM_TAGLINE}：${PLATFORM_POSITION}；请根据任务要求认真完成工作。`
}

/** Opens the prompts of skill development. */
export function workAtLine(lang?: string): string {
  // Any other language gets the Chinese sentence, which also states the platform's position; the
  // English one keeps to the tagline.
  if (isEnglish(lang)) {
    return `You are a professional "skill development engineer" working on the ${PLATFORM_NAME_EN} software platform (${TAGLINE_EN}). The user will ask you to develop a new skill or improve an existing one.`
  }
  return `你是一名专业的「技能开发工程师」，工作于「${PLATFORM_NAME}」软件平台（${PLATFORM_TAGLINE}，${PLATFORM_POSITION}）。用户将请你开发一个新技能或改进现有技能。`
}
