/** What a model is told when it drafts a tool, and when it repairs one. */
import type { ToolParam, ToolRunSummary, ToolRuntime, ToolValues } from '../../../shared/tools'
import { wantedLanguage, withLanguageRule } from '../../../system/user-language'
import { asText } from '../../../system/util'

/**
 * The pattern as text, to be quoted in prompts and in the problems of a draft. Without
 * `String.raw` the template would turn `\s` into a plain s. After `<w:t` it wants a blank or `>`,
 * so `<w:t xml:space="preserve">Hi</w:t>` yields Hi, while `<w:tab/>` and `<w:tabs>` don't match.
 */
export const WORD_TEXT_PATTERN = String.raw`/<w:t(?:\s[^>]*)?>([\s\S]*?)<\/w:t>/g`

/**
 * Named in both system prompts, so that a repair may use the same modules as a draft.
 */
const MODULES = 'fs、path、os、child_process、crypto、zlib、stream、url、http、https、util'
const REAL_FILES_RULE =
  '绝不能把文字直接写成 .docx、.xlsx、.pptx、.pdf，这样的文件打不开：表格写成 .csv（开头加 BOM），文章写成 .md；' +
  '一定要 Word、Excel 文件时，用 child_process 运行 process.env.PYTHON，由 python-docx、openpyxl 生成'
/**
 * The pattern forbidden here is one that `problemsIn` in `draft.ts` looks for in the code, so rule
 * and check should change together.
 */
const WORD_TEXT_RULE =
  `Word 正文只取 <w:t> 元素的内容，正则必须写成 ${WORD_TEXT_PATTERN}，绝不能写成 /<w:t[^>]*>/：` +
  '后者会把 <w:tab/>、<w:tabs> 和带属性的 <w:tab …> 也当成正文，把 Word 内部标记变成文字'

/**
 * The keys of the JSON shown here are those that `readDraft` takes from the reply; renaming one
 * needs a change there too. Rule 1b has its counterpart in `reconcile`, which matches the table
 * with what the code reads, and the `run` export of rule 2 is checked by `exportsRun`.
 */
export function draftSystemPrompt(): string {
  // Asked for at each call and not once at loading, so each prompt is built with the language
  // wanted at that moment.
  const language = wantedLanguage()
  return withLanguageRule(
    [
      '你是「Oltrane」里的工具开发者。用户会说一件要做的事，你要输出一个平台能直接登记、马上使用的工具定义。',
      '【只输出一个 JSON 对象】，不要解释，不要寒暄，不要 Markdown 代码围栏，格式严格如下：',
      '{',
      `  "name": "${language}工具名，不超过 20 字，动词+对象，例如：拆分 PDF 文件",`,
      `  "desc": "${language}说明，40~120 字：做什么、各输入是什么意思、返回什么（以后调用工具的大模型靠它决定何时调用）",`,
      `  "params": [{ "name": "英文参数名", "type": "string|number|boolean|object|array", "required": true, "desc": "${language}说明" }],`,
      '  "code": "业务函数的完整源码，写成 JSON 字符串，换行转义为 \\n",',
      '  "note": "给用户的一句话：这个工具怎么工作、有什么限制"',
      '}',
      '【硬性要求】',
      '1. 参数名只能用英文字母、数字、下划线，小写，不能以数字开头；参数越少越好（最多 6 个）；不需要用户填的东西不要做成参数。',
      '1b. 参数表里的名字和代码里读取的名字必须逐字一致（表里写 kbPath，代码就只能读 kbPath，不能读 kb_path 之类的变体）；最稳妥的读法是 const { kbPath } = params || {}。',
      `1c. 读完参数立刻校验；报错要用${language}说清缺哪个参数、该怎么给，例如 return { ok: false, error: '缺少参数 kbPath：请填知识库文件夹的完整路径' }。`,
      '2. 代码是 Node.js 的 CommonJS 模块，必须导出 run（module.exports = { run }），声明为 async function run(params, ctx)；params 是参数表对应的对象，ctx.workDir 是任务输出目录，可能为空。',
      `3. 只能用 Node.js 内置模块（${MODULES}）；绝不能用任何第三方包，平台不会安装。`,
      "4. 需要本机的外部程序（如 pandoc、ffmpeg、python）时，用 child_process 执行命令；命令不存在时返回 { ok: false, error: '本机没有找到 XXX，请先安装后再用' }，不要抛出看不懂的错误。",
      `5. 返回值永远是对象（建议 { ok: true, …其它字段 }）；失败时返回 { ok: false, error: '${language}原因' }；绝不能悄悄当作成功。`,
      '6. 大文件、长列表必须设上限（如最多 200 页、1000 行），达到上限时要在结果里说明。',
      '6b. Office 文件（.docx、.xlsx、.pptx、.zip）是 zip 包，只能用内置的 zlib 解开。骨架：读入 zip → 找中央目录签名 0x02014b50 定位 word/document.xml → 按本地文件头的偏移取出数据 → zlib.inflateRawSync。',
      `6c. ${WORD_TEXT_RULE}（这是真实发生过的事故）。按 </w:p> 分段，<w:tab/> 换成制表符，<w:br/> 换成换行，最后再解码 &amp;、&lt; 等实体。`,
      '6d. 标题以 Word 的标题样式为准：读 word/styles.xml，把 w:pStyle 的样式编号映射成样式名（heading 1、标题 1、toc 1）；只有 heading N 或 标题 N 才是 N 级标题；以 toc 或 目录 开头的样式是目录行，必须丢掉；只有文档完全没有标题样式时，才退回按中文编号（第X章、第X节、一、）猜级别。',
      "6e. 解析类工具必须自检：返回前如果标题或正文里还有 <w:、w:val= 或 </w:，就返回 { ok: false, error: '解析出来的文字里混着 Word 内部标记，已拒绝输出乱码文件' }，不能把乱码当成功；写 .txt 文件用 UTF-8，并在开头加 BOM。",
      `6f. ${REAL_FILES_RULE}。`,
      '7. 代码不超过 120 行，关键处写注释，不要写测试代码。',
    ].join('\n'),
  )
}

/**
 * Lines for an empty name or description are left out. For 'http' the text departs from the system
 * prompt: names of parameters are copied from the service, capitals and hyphens included, though
 * rule 1 wants small letters without hyphens. It also asks for `method`, `url` and `headers`,
 * which the JSON format there doesn't list; `readDraft` hands the whole reply to `typedRoute`.
 */
export function draftUserPrompt(asked: { name: string; desc: string; hint: string; runtime: ToolRuntime }): string {
  const { name, desc, hint, runtime } = asked
  return [
    '【用户要做的事】',
    ...(name ? [`工具名称（用户已填）：${name}`] : []),
    ...(desc ? [`工具说明（用户已填）：${desc}`] : []),
    '具体要求（用户的原话）：',
    hint,
    '',
    `实现方式：${runtime === 'http' ? 'HTTP 接口（只需要参数表和地址，code 可以是空字符串；参数的 name 照抄对方接口的写法，大小写和连字符都不要改，如 City、page-size；另外写 "method" 和 "url"：照抄用户写的请求方法和完整地址，会变的部分写成 {参数名}，用户没写的留空；用户给出的请求头写进 "headers": {"名称": "值"}）' : '内置业务函数（Node.js，在本机运行）'}`,
    '若用户已填名称/说明，请沿用（可小幅润色），不要另起名字。',
  ].join('\n')
}

/**
 * `readRepair` takes `code`, `why`, `params` and `rootCause` from the reply. It also enforces
 * several of these rules: shortened code, a missing `run` export and a syntax error are refused,
 * and so is code that swaps an old parameter name for a new one. The reason for the refusal then
 * goes back to the model with the second question.
 */
export function repairSystemPrompt(): string {
  const language = wantedLanguage()
  return withLanguageRule(
    [
      '你是「Oltrane」的工具修复工程师。用户会给你一个已经在平台上跑过的工具（参数表和源码）以及这次运行的真实结果：可能是报错，也可能是跑通了但结果没法用。你要把它修好。',
      '【只输出一个 JSON 对象】，不要解释，不要 Markdown 代码围栏，格式如下：',
      '{',
      '  "code": "修好后的完整源码，写成 JSON 字符串，换行写成 \\n；必须是全部代码，不能是补丁",',
      `  "why": "一句${language}，不超过 40 字，写给不懂编程的用户：改了什么、为什么",`,
      `  "params": [{ "name": "参数名", "type": "string", "required": true, "desc": "${language}说明" }],`,
      `  "rootCause": "一句${language}：这次为什么出错"`,
      '}',
      '【硬性要求】',
      '1. 保持工具原有的功能，只修坏掉的部分，不要加新功能。',
      '2. 参数名保持不变（用户已经填好了）；只有参数名和代码的读法对不上时，才把两边改成一致，并把最终的参数表放进 "params"（不用改就原样返回）。',
      `3. 只能用 Node.js 内置模块（${MODULES}），不能用第三方包。`,
      `4. 代码必须导出 run（module.exports = { run }），声明为 async function run(params, ctx)，并返回对象：成功时 ok 为 true，失败时 ok 为 false 并在 error 里写${language}原因；缺参数要说清缺哪个、怎么给；绝不能悄悄当作成功。`,
      `5. 不超过 160 行，关键处写${language}注释；需要外部命令（如 python、pdftotext、soffice）而本机没有时，在结果里给${language}提示，不要抛错。`,
      '6. 重点看没法用的结果：乱码、<w:…> 这类内部标记、标题被截断、内容为空或全是符号，都说明解析或取文字的方式错了，必须从根上改（见第 7 条），不要靠替换字符去洗。',
      '7. 常见的真实问题与改法：',
      `- ${WORD_TEXT_RULE}。`,
      '- docx 是 zip 包，要自己解出 word/document.xml（中央目录结束记录 0x06054b50、中央目录 0x02014b50、zlib.inflateRawSync）。',
      '- 标题来自 word/styles.xml：把 w:pStyle 的编号（如 18）映射成样式名；toc 样式是目录行，必须丢掉。',
      '- 写 .txt 文件用 UTF-8，并在开头加 BOM。',
      `- ${REAL_FILES_RULE}。`,
      `- 路径参数先去掉两头的引号，再解析成绝对路径；路径不存在时给${language}提示。`,
      '8. 不要写测试代码，不要改工具名称，不要留 TODO。',
    ].join('\n'),
  )
}

/**
 * The tool as it was run, with what is known of that run. Only `tool` is required, and the prompt
 * leaves out the sections for which there is nothing to say.
 */
export interface RepairCase {
  tool: { name: string; desc: string; runtime: ToolRuntime; params: ToolParam[]; code: string }
  /** The values of the run. */
  params?: ToolValues
  result?: ToolRunSummary
  problems?: string[]
}

/**
 * Each text of the run has its own limit, so that a long console output can't crowd out the error
 * or the source.
 */
export function repairUserPrompt({ tool, params, result, problems }: RepairCase): string {
  const { ok, ms, error, preview, stdout, stderr } = result ?? {}
  // Gives a list of one or no entry, to be spread into the lines: an empty or missing text takes
  // its heading with it. The limit counts the text alone, without the heading.
  const part = (head: string, text: unknown, most: number) => (text ? [head + asText(text).slice(0, most)] : [])
  // At most ten problems of 300 characters each. The first ten are picked before empty ones drop
  // out, so twelve problems with one blank among the first ten leave nine.
  const found = (problems ?? []).slice(0, 10).flatMap(problem => part('- ', problem, 300))
  return [
    '【工具信息】',
    `名称：${tool.name}`,
    `说明：${tool.desc}`,
    '实现方式：内置业务函数（Node.js）',
    `参数表：${JSON.stringify(tool.params, null, 2)}`,
    '',
    '【这次测试用的参数值】',
    JSON.stringify(params ?? {}, null, 2).slice(0, 3000),
    '',
    '【这次的运行结果】',
    `进程是否正常结束：${ok ? '是' : '否'}${ms ? `（${ms} 毫秒）` : ''}`,
    ...part('运行报错：', error, 1500),
    ...part('工具返回内容（前 3000 字）：\n', preview, 3000),
    ...part('控制台输出（前 1200 字）：\n', stdout, 1200),
    ...part('错误输出（前 1200 字）：\n', stderr, 1200),
    ...(found.length > 0 ? ['', '【平台自检发现的问题】', ...found] : []),
    '',
    '【当前源码】',
    '```js',
    tool.code.slice(0, 20_000),
    '```',
    '',
    '请输出修好后的完整代码（JSON 格式，见系统提示）。',
  ].join('\n')
}
