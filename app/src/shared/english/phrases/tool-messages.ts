/** What the main process says about tools. */
import type { Phrases } from '../phrase'

/**
 * Mostly pieces of messages, cut where a value stands: 工具执行超时（, 30 and 秒）已终止 give "The tool ran
 * too long (30 s) and was ended". Pieces must match exactly, blanks included, and the English of
 * neighbours must join up: one piece opens a quotation mark that the next closes. translateText
 * runs its phrases in turn over the same text, so a phrase contained in a longer one must come
 * after it, as 项没有成功 does after the same words with a colon. Pieces with a bracket, such as 」重复,
 * escape the rule that short words need non-Chinese neighbours.
 */
export const toolMessages: Phrases = [
  // Saving and importing
  ['请填写工具名称', 'Enter a name for the tool'],
  ['工具名称最多 40 个字', "A tool's name has at most 40 characters"],
  ['工具名称含非法控制字符', "The tool's name holds a control character"],
  [
    '请填写工具说明（大模型靠这段说明决定什么时候调它）',
    'Enter a description; the model decides from it when to call the tool',
  ],
  ['工具说明最多 600 字', "A tool's description has at most 600 characters"],
  ['参数最多 30 个', 'A tool has at most 30 parameters'],
  [' 个参数没填参数名', ': this parameter has no name'],
  ['参数名「', 'The parameter name "'],
  [
    '」不合法：只能用英文字母、数字、下划线，且不能以数字开头',
    '" is not allowed: use letters, digits and underscores, and no digit at the start',
  ],
  ['」重复', '" is there twice'],
  ['请填写业务函数代码（或在开发方式里让大模型生成）', 'Enter the code, or have a model draft it'],
  ['入口文件名只能用英文、数字、下划线和点', "The entry file's name takes letters, digits, underscores and dots only"],
  ['业务函数代码太短，至少写一个 run 函数', 'The code is too short; write at least a run function'],
  ['业务函数代码过大（超过 200KB）', 'The code is too long (over 200 KB)'],
  ['业务函数代码有语法错误：', 'The code has a syntax error: '],
  ['业务函数里必须导出一个 run 函数，例如 ', 'The code must export a run function, such as '],
  [
    'HTTP 工具需要填写以 http:// 或 https:// 开头的基地址',
    'An HTTP tool needs a base address that begins with http:// or https://',
  ],
  ['MCP 工具需要指定插件与该插件下的工具名', 'An MCP tool needs a plug-in and the name of one of its tools'],
  ['工具不存在', 'The tool does not exist'],
  ['工具目录还不存在（先新建一个工具）', 'The folder does not exist yet (make a tool first)'],
  ['请选择 MCP 插件与要导入的工具', 'Choose an MCP plug-in and the tools to import'],
  ['该工具（', 'This tool ('],
  ['）已经导入过了，不用重复导入', ') was imported before'],
  ['粘贴的内容不是合法 JSON：', 'What you pasted is no valid JSON: '],
  [
    '这不是 OpenAPI/Swagger 文档（缺少 paths 字段）。可以只粘贴 swagger.json / openapi.json 的完整内容',
    'This is no OpenAPI or Swagger document (it has no paths). Paste all of swagger.json or openapi.json',
  ],
  ['这份文档里没有找到任何接口（paths 都是空的）', 'The document holds no operation (its paths are empty)'],
  ['请填写以 http:// 或 https:// 开头的接口基地址', 'Enter a base address that begins with http:// or https://'],
  ['请粘贴工具定义 JSON', "Paste a tool's definition as JSON"],
  ['工具定义里缺少 name 字段', 'The definition has no name'],
  [
    '工具定义里缺少 description 字段（大模型靠它判断何时调用）',
    'The definition has no description, from which the model decides when to call',
  ],

  // Calls
  ['工具不存在或已删除', 'The tool does not exist or was deleted'],
  ['工具「', 'The tool "'],
  [
    '」只导入了声明，还没有实现：请点「✏️ 编辑」补上业务函数代码，或把实现方式改成 HTTP 接口',
    '" is only declared. Add its code under "✏️ Edit", or make it an HTTP interface',
  ],
  ['」已禁用', '" is disabled'],
  ['未知的工具运行方式：', 'Unknown kind of tool: '],
  ['工具调用已被停止', 'The call was stopped'],
  ['工具的代码文件不存在：', "The tool's code file does not exist: "],
  ['启动工具进程失败', "The tool's process could not be started"],
  ['工具进程启动失败', "The tool's process did not start"],
  ['工具执行超时（', 'The tool ran too long ('],
  [' 秒）已终止', ' s) and was ended'],
  ['工具执行失败', 'The tool failed'],
  [
    '工具的输出超过 2 MB，结果没有采用：请让它把内容写成文件，用 path 字段返回文件路径',
    'The tool gave more than 2 MB, which wasn’t taken: have it write a file, and return its path as "path"',
  ],
  [
    'MCP 返回的内容超过 8 MB，没有采用：请缩小范围，分几次取',
    'The plug-in’s answer is larger than 8 MB and wasn’t taken: ask for less at once',
  ],
  ['工具没有返回结果（退出码 ', 'The tool gave no result (exit code '],
  ['这个工具的代码没有导出 run 函数（应写成 ', "The tool's code exports no run function (write "],
  ['工具自己返回了失败（没有写原因）', 'The tool reports a failure, without a reason'],
  [' 项里有 ', ' items, of which '],
  [' 项没有成功：', ' failed: '],
  [' 项没有成功', ' items failed'],
  ['该工具缺少有效的基地址（baseUrl）', 'The tool has no valid base address (baseUrl)'],
  ['路径参数 ', 'The path parameter '],
  ['缺少必填参数：', 'Required parameters are missing: '],
  ['。这次调用没有发出', '. The call was not sent'],
  ['，指向 ', ' and points to '],
  ['返回里没有「', 'The answer has no part "'],
  ['」这一层，这里是整个返回', '"; this is the whole answer'],
  ['返回里的「', 'In the answer, "'],
  ['」是空的，整个返回是：', '" is empty. The whole answer: '],
  ['内容里有 ', 'The content has characters that '],
  [' 编码写不出的字，请求没有发出', ' lacks; no request was sent'],
  [' 不能为空，请求没有发出', ' must not be empty; no request was sent'],
  ['路径参数不能是 . 或 ..，请求没有发出', 'A path parameter must not be . or ..; no request was sent'],
  ['接口地址无法解析：', "The address can't be read: "],
  ['接口调用超时（', 'The interface did not answer in time ('],
  ['接口调用失败：', 'The call failed: '],
  [
    '」是空的，删除的会比想要的多，所以这次调用没有发出。请填上它；确实不用它来限定范围时，就不要带上它',
    '" is empty, so more would be deleted than meant, and the call was not sent. Fill it in, or leave it out where nothing is to be narrowed down by it',
  ],
  ['这个工具没有参数「', 'The tool has no parameter "'],
  ['」，只有「', '", only "'],
  [
    '」。没有它的限定，删除的会比想要的多，所以这次调用没有发出',
    '". Without it more would be deleted than meant, so the call was not sent',
  ],
  ['」要填数字，收到的是「', '" takes a number, and got "'],
  ['」要填一个能读取的文件，请求没有发出：', '" takes a file that can be read; no request was sent: '],
  [
    '。请求已经发出，对方可能已经执行了这次操作：请先查询核实结果，确认没有执行再重试，不要直接重复提交',
    '. The request was sent, and may have been carried out: check first, and send it again only if it wasn’t',
  ],
  [
    '接口返回的内容超过 4 MB，没有采用（只取一半会让结果出错）：请加上筛选或分页参数，分几次取',
    'The answer is larger than 4 MB and wasn’t taken, since half of it would be wrong: filter, or ask for it in pages',
  ],
  [
    '接口已经执行，但返回的内容超过 4 MB，没有采用（只取一半会让结果出错）',
    'The call was carried out, but its answer is larger than 4 MB and wasn’t taken, since half of it would be wrong',
  ],
  ['回复没传完，连接就中断了', 'the connection broke before the reply was complete'],
  [
    'MCP 工具调用通道未就绪（请在【其他接口】确认该 MCP 插件测试连接通过后重试）',
    'Plug-ins can\'t be called yet (test the plug-in under "External Services", then try again)',
  ],
  ['MCP 工具调用失败', "The plug-in's tool failed"],

  // Questions to a model
  ['请先选择一个大模型', 'Choose a model first'],
  ['选中的模型不存在或已被删除，请重新选择', 'The chosen model does not exist any more; choose another'],
  ['该模型配置不完整（缺少模型名）', 'This connection names no model'],
  ['该模型是独立直连，但没填接口地址（baseURL）', 'This standalone connection has no address (baseURL)'],
  ['该模型是独立直连，但没填密钥（API Key）', 'This standalone connection has no API key'],
  ['提示词是空的：请写清楚要让 AI 做什么', 'The prompt is empty: say what AI is to do'],
  [
    '还没有可用的大模型：请先到「🔌 大模型设置」里添加一个（独立直连或后台同步都行）',
    'There is no model yet: add one of either kind in the model settings',
  ],
  ['模型没有返回内容，请重试一次或换一个模型', 'The model gave no answer; try again, or another model'],
  [
    '模型没有返回内容，只有思考过程，请重试一次或换一个模型',
    'The model only reasoned and gave no answer; try again, or another model',
  ],
  ['模型接口返回 HTTP ', "The model's provider answered HTTP "],
  [
    '（密钥未被识别：请检查该模型密钥是否完整、无空格）',
    ' (the key was refused: see that it is complete and without blanks)',
  ],
  ['模型返回的不是标准 JSON，请重试一次', "The provider's answer is no JSON; try again"],
  ['模型响应超时（130 秒），请重试或换一个更快的模型', 'The model did not answer in 130 s; try again, or a faster one'],
  [
    '平台后台未连接：这个模型是「后台同步」类型，请改用「独立直连」模型生成',
    'This model needs the backend, which is not connected; use a standalone one',
  ],
  [
    '该后台模型缺少 provider 信息，请到大模型设置里重新选择一次',
    'This backend model names no provider; choose it again in the model settings',
  ],
  ['无法在后台创建生成会话：', 'The backend could not open a session: '],
  ['未返回会话号', 'it gave no session id'],
  ['后台生成失败：', 'The backend failed: '],
  ['回答被中断，没有写完', 'the answer was broken off'],
  [
    '后台模型响应超时（130 秒），请重试或换独立直连模型',
    "The backend's model did not answer in 130 s; try again, or a standalone one",
  ],
  [
    '后台模型没有返回内容，请重试一次或改用独立直连模型',
    "The backend's model gave no answer; try again, or a standalone one",
  ],

  // Drafts and repairs
  [
    '请先用一句话说清这个工具要干什么（至少 4 个字）',
    'First say in a sentence what the tool is to do (at least 4 characters)',
  ],
  ['要求写得太长了（超过 4000 字），请精简后重试', 'The request is too long (over 4000 characters); shorten it'],
  [
    '模型这次没按格式返回（没找到 JSON），直接重试一次通常就好；连续失败请换一个模型',
    "The model's answer holds no JSON. Another try usually helps; if not, use another model",
  ],
  ['代码里读取了参数 ', 'The code reads the parameter '],
  [
    '，但参数表里没有它，已自动补上（建议补一句说明，并在需要时勾必填）',
    ', which the table lacked. It was added; describe it, and mark it as required if it is',
  ],
  ['你的要求里没有写接口怎么称呼参数 ', 'Your request does not say how the service calls these parameters: '],
  ['，请按接口说明核对「对方用的名字」', '. Check the names it knows them by against its description'],
  ['参数「', 'The parameter "'],
  [
    '」在代码里没有被读取，填了也不会生效（可删掉，或让 AI 重新生成）',
    '" is never read by the code and has no effect (delete it, or draft again)',
  ],
  [
    '生成的代码里没有 `module.exports = { run }`，需要人工补一下',
    'The code lacks `module.exports = { run }`; please add it',
  ],
  ['生成的代码有语法错误：', 'The drafted code has a syntax error: '],
  [
    '代码取 docx 正文用的正则会把 <w:tab/>、<w:tabs> 这类标记当成文字，用户打开文件会是乱码；应写成 ',
    'The pattern for the text of a docx takes markup such as <w:tab/> and <w:tabs> for text, which garbles the file. Write ',
  ],
  [
    '代码只看 pStyle 编号、没读 word/styles.xml 认样式名，目录行会被当成章节标题；',
    'The code looks at pStyle numbers without reading word/styles.xml, and takes lines of the contents for headings. ',
  ],
  [
    '应先解析 styles.xml 把 styleId 映射成 heading 1 / toc 1 之类的样式名，并丢掉 toc 目录行',
    'It should map each styleId to a name such as heading 1 or toc 1, and drop the toc lines',
  ],
  ['这个工具没有可修复的代码（可能是 HTTP 接口工具）', 'This tool has no code to repair (it may be an HTTP tool)'],
  ['HTTP 接口工具没法自动改代码，请检查接口地址是否正确', 'An HTTP tool has no code to change; check its address'],
  [
    '这是 HTTP 接口工具，没有代码可以自动修，请检查接口地址是否正确',
    'This is an HTTP tool, without code to repair; check its address',
  ],
  ['工具不存在（可能已被删除）', 'The tool does not exist (it may have been deleted)'],
  [
    '模型这次没给出代码（可能被限流或没按格式返回），请再点一次「AI 修复并重测」',
    'The model gave no code (it may be throttled, or ignored the format); press "Repair with AI and test" again',
  ],
  [
    '模型给的代码里没有 `module.exports = { run }`，没有采用；请再试一次或换个模型',
    "The model's code lacks `module.exports = { run }` and was not taken; try again, or another model",
  ],
  [
    '模型省略了部分代码，没有采用：code 必须是完整的代码，一行也不能用“其余不变”一类的注释代替',
    'The model left out a part of the code, so it was not taken; try again, or another model',
  ],
  ['。还在用、却没有定义的有：', '. It still uses, and defines no more: '],
  ['模型改出来的代码有语法错误（', "The model's code has a syntax error ("],
  ['），没有采用；请再点一次', ') and was not taken; press again'],
  ['模型改的代码不再读取参数「', 'The code now ignores the parameter "'],
  ['」，改读「', '" and reads "'],
  [
    '」，已经填好的值会用不上，没有采用；请再点一次',
    '", so what is filled in would be lost; it was not taken: press again',
  ],

  // Addresses
  ['地址不是 http:// 或 https:// 开头', 'The address does not begin with http:// or https://'],
  ['地址返回 HTTP ', 'The address answered HTTP '],
  [
    '对方有应答，只是还没填参数：请用「🧪 测试」填上真实的值确认一次',
    'It answers, and only lacks its values: make sure with "🧪 Test" and real ones',
  ],
  [
    '这个地址已经失效或本来就写错（404=页面不存在），不要把它做成工具',
    'The address is gone or wrong (404: no such page); make no tool of it',
  ],
  ['这个地址打不开，可能不是给程序调用的接口', "The address doesn't open, and may be no interface for programs"],
  [
    '这是网页/文档/安装说明页，不是接口；工具调用它只会拿到一堆网页代码',
    'This is a page or a document; a tool would only get its markup',
  ],
  ['访问超时（等了 9 秒对方没响应）', 'No answer in 9 s'],
  [
    '对方服务器太慢或本机网络不通；也可能是这个地址只允许内网访问',
    'The server is too slow or this computer is offline; or the address is for an intranet only',
  ],
  ['找不到这个网站（域名不存在或本机 DNS 解析不了）', "The host can't be found (no such name, or DNS doesn't know it)"],
  [
    '检查地址有没有写错（多打字母、少了 www）；域名已过期或需要公司内网才能访问也会这样',
    "Look for a typing error. The name may also have expired, or need your company's network",
  ],
  ['对方拒绝连接', 'The connection was refused'],
  [
    '地址对但服务没开着：确认本机程序/服务器已经启动，端口号写对',
    'Nothing listens there: see that the service runs and the port is right',
  ],
  ['安全证书有问题（HTTPS 证书过期或不受信任）', 'Its HTTPS certificate has expired or is not trusted'],
  ['让对方更新证书；内网自签证书的接口需要换方案', "Have the certificate renewed; a self-signed one can't be used"],
  ['连不上这个地址（网络层失败）', "The address can't be reached (network failure)"],
  [
    '这个地址可能不存在、需要登录，或本机网络访问不了',
    "It may not exist, need a login, or be out of this computer's reach",
  ],
]
