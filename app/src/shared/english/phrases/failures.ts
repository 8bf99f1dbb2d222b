/** Why the main process refuses something, or why it failed: sentences that can appear in toasts, tasks and tooltips. */
import type { Phrases } from '../phrase'

/**
 * Pairs each Chinese failure text, or a piece of one, with the English that replaces it; index.ts
 * spreads the list into PHRASES. Where a value stands inside a sentence, the pieces before and
 * after it are separate entries, so their English must still join up around that value, blanks and
 * quotes included: '端口 ', 8080 and the "occupied" ending give "Port 8080 is used by another
 * program…". One opening can serve several endings, as '端口 ' does for an occupied and a reserved
 * port, so rewording it changes both sentences. Counts often move behind "times: ", which avoids a
 * plural: "…parameters, times: 3. ".
 */
export const failures: Phrases = [
  // Tasks
  ['无法保留「', '"'],
  ['」的原件，因此没有改动任何文件：', '" could not be copied first, so no file was changed: '],
  // The agent backend
  ['无法启动 平台后台（', 'The backend cannot be started ('],
  ['平台后台启动失败：', 'The backend could not start: '],
  ['（请确认已部署平台后台与 Node.js）', ' (Are the backend and Node.js installed?)'],
  [
    '平台后台启动超时（60s）。若为首次运行，后台可能在初始化依赖，请稍候重试；也可先在命令行手动执行 dsh web --port <端口> 验证后台可用后，再打开本软件。',
    'The backend did not answer within 60 seconds. At its first start it may still be installing what it needs: wait a little and try again. You can also run "dsh web --port <port>" in a terminal to see whether it works.',
  ],
  ['平台后台进程已退出（code=', 'The backend has ended (code='],
  ['平台后台进程错误：', 'The backend failed: '],
  ['端口 ', 'Port '],
  [
    ' 已被其他程序占用，平台后台无法启动。请关闭占用该端口的程序，或在系统设置中更换后台端口。',
    ' is used by another program, so the backend cannot start. Close that program, or choose another port in Settings.',
  ],
  [
    ' 被系统保留，平台后台无法使用。请在系统设置中更换后台端口。',
    ' is reserved by the system, so the backend cannot use it. Please choose another port in Settings.',
  ],
  [
    '项目不能直接建在网络共享中：脚本等程序无法在那里工作。请先把共享映射为盘符（此电脑 → 映射网络驱动器），再选择该盘中的文件夹：',
    'A project cannot lie directly on a network share, where scripts and other programs do not work. Please map the share to a drive letter first (This PC → Map network drive), and choose a folder on that drive: ',
  ],
  [
    '文件所在的磁盘或服务器没有应答，请检查网络后重试：',
    'The disk or server that holds the file does not answer. Please check the network and try again: ',
  ],
  ['后台连接中断', 'The backend does not answer any more'],
  ['后台返回 HTTP ', 'The backend answered HTTP '],
  [
    '这里需要 Python，但这台电脑上没有找到。请到 python.org 下载并安装 Python 3，装好后再试一次',
    'This needs Python, which was not found on this computer. Please install Python 3 from python.org and try again',
  ],
  ['该端口上应答的不是本软件的后台', 'another program answers on its port'],
  ['平台后台没有应答，请确认它已启动（', 'The backend does not answer. Is it running? ('],
  ['后台响应不是合法 JSON', 'The answer of the backend cannot be read'],
  ['意外的响应类型: ', 'The backend answered something unexpected: '],

  [
    '平台后台没有运行。请点击窗口右上角的后台状态来启动它，变为“后台运行中”后再试。',
    'The backend does not run. Press its state at the top right to start it, and try again once it runs.',
  ],
  [
    '平台后台暂时没有应答。请稍候再试，或点击窗口右上角的后台状态重新启动它。',
    'The backend does not answer at the moment. Try again in a while, or press its state at the top right to start it anew.',
  ],

  // Saving anything
  ['未能保存：', 'Not saved: '],
  ['磁盘空间不足', 'the disk is full'],
  [
    '正被其他程序占用（如 Word、WPS、Excel 或杀毒软件）',
    ' is held by another program (such as Word, WPS, Excel or a virus scanner)',
  ],
  ['，或者没有访问权限。', ', or you have no permission. '],
  ['请先在那里关闭它，再试一次', 'Please close it there first, and try again'],
  ['现在读不到「', 'Cannot read "'],
  [
    '：它可能只存放在云端（如 OneDrive）或网络服务器上，而现在连接不上。请检查网络和登录状态，再试一次',
    ' at the moment: it may lie only in the cloud (such as OneDrive) or on a server that cannot be reached. Please check the network and whether you are signed in, and try again',
  ],
  ['找不到「', 'Cannot find "'],
  [
    '：它可能已被移动、改名或删除，或者所在的磁盘没有连接',
    ': it may have been moved, renamed or deleted, or its disk is not connected',
  ],
  ['找不到程序', 'The program was not found: '],
  ['，请确认它已经安装，并且路径没有写错', '. Please make sure that it is installed and that the path is right'],
  ['没有写入权限', 'this file may not be written'],
  ['文件被其他程序占用，或', 'another program holds the file, or '],
  [
    '。任务记录会自动重试保存，在此之前请不要关闭软件',
    '. Your tasks will be saved as soon as that works; leave the window open until then.',
  ],
  [
    '。群聊天记录会自动重试保存，在此之前请不要关闭软件',
    '. The chat will be saved as soon as that works; leave the window open until then.',
  ],
  ['磁盘为只读', 'the disk is read-only'],
  ['文件夹不在了，或者所在的磁盘没有连接', 'the folder is gone, or its disk is not connected'],

  // Starting a task
  [
    '平台后台未运行，暂时无法继续。中断的任务仍保留，请等后台启动后再继续',
    'The backend does not run yet. The interrupted task is kept: resume it once the backend has started',
  ],
  ['平台后台未运行，无法执行任务', 'The backend does not run, so this task cannot start'],
  [
    '客户版不使用平台后台，只能调用「独立直连」模型。请在【大模型设置】中添加一个，或把所用的模型改为独立直连',
    'The Client Edition has no backend and calls models directly. Add one in LLM Settings, or make the chosen one a direct one',
  ],
  ['要续接的任务不存在（可能已被删除）', 'The task to continue does not exist. Perhaps it was deleted.'],
  [
    '该任务仍在执行中，请先等待其结束（或停止）后再续接修改',
    'This task is still running. Continue it once it has ended or was stopped.',
  ],
  ['任务正在执行中，结束后才能设置「终止」', 'This task is running. It can be closed once it has ended.'],
  ['所选 Agent 不存在或已被删除', 'The agent does not exist any more'],
  ['请选择至少一个 Agent', 'Pick at least one agent'],
  ['多Agent编排不存在或已被删除，请重新创建', 'The workflow does not exist any more. Please create it anew.'],
  ['编排未包含任何执行步骤', 'The workflow has no steps'],
  ['编排「', 'In "'],
  [
    '」中的步骤 Agent 不存在或已被删除，请编辑编排',
    '", the agent of a step does not exist any more. Please edit the workflow.',
  ],
  ['项目经理「', 'Project manager "'],
  [
    '所选模型在本机不存在（已被删除，或来自其它电脑）。请在【Agent项】中为「',
    'The chosen model isn’t on this computer. Under Agents, choose another one for “',
  ],
  [
    '所选模型在本机不存在（已被删除，或来自其它电脑）。请在「多Agent团队」中为本群的项目经理重新选择模型',
    "The chosen model isn't on this computer. Edit this team's project manager under Multi-Agent Team and choose another model",
  ],
  [
    '所选模型在本机不存在（已被删除，或来自其它电脑）。请编辑这个多Agent编排，为该步骤重新选择模型',
    "The chosen model isn't on this computer. Edit this workflow and choose another model for the step",
  ],
  [
    '所选模型在本机不存在（已被删除，或来自其它电脑）。请重新选择模型',
    "The chosen model isn't on this computer. Choose another one",
  ],
  ['」重新选择模型', '”'],
  ['；还没有连接大模型的，先在【大模型设置】中添加', '. If none is connected yet, add one under LLM Settings first'],
  ['主载体文件名不能为空', 'The main file needs a name'],
  [
    '主载体文件（由第一步生成）必须是 Word 文档：请把文件名写为「xxx.docx」',
    'The main file must be a Word document. Give it a name that ends in .docx',
  ],
  [
    '。（.md 等其它格式不能作为多Agent 主载体——后续图片插入、用户标注读取等文件职责都要求真正的 Word 文档；若你想用 Markdown 只是作为内部草稿，请直接在名称处填 .docx，软件会在第 1 步自动把草稿转换为真正的 Word 主载体。）当前名称：',
    ' (a draft in Markdown is turned into Word by itself). It is called: ',
  ],
  ['（.md 等其它格式不能作为多Agent 主载体）。当前名称：', '. It is called: '],
  ['该任务的主载体设置为「', 'The main file of this task is "'],
  [
    '」（非 Word 文档）。多Agent 的文件职责（插入图片、读取用户标注等）要求主载体必须是 .docx。请新建任务，并在【主载体文件】名称处填写「<名称>.docx」（第 1 步会自动生成真正的 Word 主载体，无需手写脚本）。',
    '", which is no Word document. Create a new task and give its main file a name that ends in .docx.',
  ],
  ['主载体文件不存在：', 'The main file does not exist: '],

  // Running it
  ['任务已被停止', 'The task was stopped'],
  ['用户手动停止', 'Stopped by the user'],
  ['默认模型', 'Default model'],
  ['Agent 执行失败：', 'The agent failed: '],
  ['后台没有给出原因', 'the backend gave no reason'],
  ['平台后台退出过，正在进行的会话已中断', 'The backend has ended, and this session with it'],
  [
    '模型会话被后台终止（可能因输出过长、上下文超限或触发内容限制）。',
    'The backend ended the session, perhaps because the answer or its context was too long, or because of a content filter. ',
  ],
  [
    '已保留部分中间产物，可点「🔄 续接修改」继续，或把任务拆成更小的步骤分次执行。',
    'What was done so far is kept. Press "🔄 Continue" to go on, or split the task into smaller steps.',
  ],
  [
    '因单次请求达到 20 分钟上限被中断（已自动保存已生成部分）',
    'interrupted at the 20-minute per-request limit (generated part already kept)',
  ],
  ['【软件自动续接 ', '[Auto-resume '],
  [' 次后完成，无需人工点击续接。', ' time(s), with no manual clicking.'],
  ['多次重试仍连不上模型接口：', "The model can't be reached, after several attempts: "],
  ['大模型接口返回服务端错误', 'LLM API returned a server error'],
  ['执行超时（', 'Time limit reached ('],
  [' 分钟）', ' minutes)'],
  ['模型接口无响应：提交后 ', 'The model does not answer: nothing came within '],
  [' 分钟仍未收到任何输出。', ' minutes. '],
  [
    '常见原因：① DeepSeek API 密钥无效或额度用尽；② 模型名错误（官方 API 应为 deepseek-chat / deepseek-reasoner）；③ 网络不通/被防火墙拦截。请检查【大模型设置】与网络后重试。',
    'Usual reasons: the API key is invalid or its credit is used up; the name of the model is wrong (DeepSeek has deepseek-chat and deepseek-reasoner); a firewall or the network. Check LLM Settings and the network, then try again.',
  ],
  [
    '独立直连模型缺少接口地址（baseURL），请在大模型设置中填写',
    'The model has no API address. Enter it in LLM Settings.',
  ],
  [
    '找不到这些附件，本次任务会在没有它们的情况下执行：',
    'These attachments can’t be found, so the task runs without them: ',
  ],
  ['任务的文件夹不在原处：', 'The folder of this task is not where it was: '],
  ['上次任务的文件夹不在原处：', 'The folder of the interrupted task is not where it was: '],
  ['上次任务的成果不在原处：', 'A result of the interrupted task is not where it was: '],
  ['上一轮的交付文件不在原处：', "The last round's final file is not where it was: "],
  ['。要做全新的任务，请以「新建任务：」开头发送', '. For a fresh task, begin with "New task:"'],
  [
    '。中断的任务仍保留，处理好后请再发送「继续执行」',
    '. The interrupted task is kept. Once this is settled, send "resume"',
  ],
  ['主载体文件不在原处：', 'The main document is not where it was: '],
  ['。可能在文件管理器里被移动、改名或删除了', '. Perhaps it was moved, renamed or deleted'],
  [
    '。请到该群里发送「继续执行」，在那里指明它现在的位置，或重新开始',
    '. Send "continue" in that team\'s own chat, and say there where it is now, or that it begins anew',
  ],
  [
    '。它所在的磁盘或共享文件夹现在没有连接，请接好后重新发送',
    '. Its drive or shared folder is not connected now. Connect it and send again',
  ],
  ['选择它现在的位置', 'Show where it is now'],
  ['重新开始', 'Begin anew'],
  ['」所在的磁盘或共享文件夹现在没有连接：', '" is on a drive or shared folder that is not connected now: '],
  ['。请接好后重新发送，或者先换一个项目', '. Connect it and send again, or choose another project'],
  [
    '」的文件夹不在原处，可能被移动或改名了。本次任务的文件会放进重新建立的文件夹：',
    '" has lost its folder. Perhaps it was moved or renamed. The files of this task go into a new folder: ',
  ],
  [
    '」绑定的技能本机还没有，本次任务会在没有它们的情况下执行：',
    '" needs skills that are not installed here. The task runs without them: ',
  ],
  [
    '」绑定的技能有的已不存在，本次任务会在没有它们的情况下执行',
    '" lacks skills that are gone. The task runs without them',
  ],
  [
    '」绑定的外部接口或工具有的已不存在，本次任务没有它们，也不会用别的代替',
    '" lacks services or tools that are gone. The task runs without them, and uses nothing else in their place',
  ],
  ['独立直连模型缺少 API 密钥，请在大模型设置中填写', 'The model has no API key. Enter it in LLM Settings.'],
  [
    '独立直连模型的 API 密钥含有中文或不可见字符，请在大模型设置中重新填写',
    'The API key holds Chinese or invisible characters. Enter it again in LLM Settings.',
  ],
  [
    '模型接口无响应：没有收到任何内容，连接就已关闭',
    'The model does not answer: the connection was closed before anything came',
  ],
  ['接口未返回流式内容', 'The provider sent no content'],
  ['接口返回 HTTP ', 'The server answered HTTP '],
  [
    '（说明：这是【大模型服务端/接口】返回的错误，不是软件、也不是 Agent 技能的问题——模型还没开始干活，接口就先报错了。',
    '(The provider of the model reports this error. Neither the agent nor its skills are the reason. ',
  ],
  [
    '常见原因：① 模型名称填错、该模型已下架或未对当前密钥开通；② 账户额度不足/触发限流；③ 服务端临时故障。',
    'Usual reasons: the name of the model is wrong, or the key may not use it; the credit is used up or too many requests were sent; the provider has a problem. ',
  ],
  [
    '处理办法：请到大模型设置里核对【模型名】与【密钥】是否匹配，稍后重试；仍不行就换一个可用的模型名（例如 GLM 换 DeepSeek）。）',
    'Check model and key in LLM Settings and try again later, or take another model.)',
  ],
  [
    '接口地址可能填错（填成了网页地址）。常见正确接口地址：智谱 GLM → ',
    'The API address may be that of a web page. Usual addresses: Zhipu GLM → ',
  ],
  [
    'HTTP 401 通常表示该请求携带的密钥未被识别，请在大模型设置中检查密钥是否完整、无空格；若用的是智谱 GLM，普通按量地址与编码套餐地址的密钥不可混用',
    'HTTP 401 usually means that the key was not recognised. Check in LLM Settings that it is complete and without blanks. Keys of Zhipu GLM work with one of its two addresses only',
  ],
  [
    'HTTP 400 可能因接口不支持 tools 或 stream 参数。若该模型不支持工具调用，可在指令中要求模型仅输出文本说明。',
    'HTTP 400 may mean that the model cannot use tools or send its answer piece by piece. Ask for a text only, or take another model.',
  ],
  ['该模型上下文窗口仅 ', 'The context window of this model has only '],
  [
    ' token，即使自动折叠历史工具结果仍然装不下本次任务。请改用上下文窗口更大的模型，或把任务拆成更小的步骤分次执行；长文档建议放入本地知识库用检索方式引用。若该模型实际窗口更大，请到「其他接口」编辑该模型、在「上下文窗口」里填写真实值。',
    ' tokens, which is too little for this task. Take a model with a larger one, split the task into smaller steps, or put long documents into a knowledge base. If its window is larger in truth, enter that value in LLM Settings.',
  ],
  ['模型输出被终止（finish_reason=', 'The model stopped early (finish_reason='],
  ['本次输出达到单次长度上限、内容未写完', 'the answer reached its greatest length before it was finished'],
  ['输出被内容安全过滤', 'a content filter stopped the answer'],
  ['生成过程被模型/后台终止', 'the model or the backend ended it'],
  [
    '已保留已生成部分，可点「🔄 续接修改」继续，或把任务拆成更小的步骤分次执行（例如先出大纲、再逐章生成内容）。',
    'What was written is kept. Press "🔄 Continue" to go on, or split the task into smaller steps.',
  ],
  ['本步工具调用达到单步上限（', 'This step reached its limit of tool calls ('],
  [
    ' 次），任务未执行完成，已判定失败（不再显示为“完成”）。中间产物保留在项目目录，可点击「🔄 续接修改」让本步继续完成剩余工作（例如注明“继续把图片归集/导出到项目目录”），或把任务拆成更小的步骤分次执行。',
    ') before it was finished. Its files are in the project folder. Press "🔄 Continue" and say what is left to do, or split the task into smaller steps.',
  ],
  [
    '（上下文超限：请精简任务输入或减少附件大小；建议把长文档放入本地知识库使用检索解析，或在模型设置中选用更大上下文窗口的模型）',
    '(Too long for the model: shorten the request or its files, put long documents into a knowledge base, or take a model with a larger context window.)',
  ],
  [
    '退出软件时该任务正在执行，已随软件一起结束；已完成的内容都保留着，点击「🔄 续接修改」可接着做。',
    'This task was running when you quit the application, and ended with it. What was done by then is kept: press "🔄 Continue" to go on.',
  ],
  [
    '上次运行在步骤执行过程中被异常中断（软件或系统未正常结束，可能因电脑卡顿、强制关闭或重启）。软件已自动将该任务标记为失败，避免一直停留在“执行中”；点击「🔄 续接修改」可从该步骤继续（若为图片插入步骤，软件会重新检测主载体文件是否被占用）。',
    'The application or the computer ended while this step was running. Press "🔄 Continue" to go on from it.',
  ],
  [
    '上次运行在“等待您确认”等阶段被异常中断（软件被关闭或系统重启，确认弹窗无法保留）。软件已自动将该任务标记为失败；可重新发起任务，或删除该任务重新开始。',
    'The application ended while this task was waiting for you. Please start it again.',
  ],

  [
    '请求超时（20 分钟）或已中断：本步已自动续接 ',
    'Requests ran out of time (20 minutes) or were cut. This step was resumed automatically, times: ',
  ],
  ['本步已达到时间上限（', 'This step has reached its time limit ('],
  [' 分钟）：本步已自动续接 ', ' minutes). It was resumed automatically, times: '],
  [' 次仍未结束（已生成约 ', ' (written so far: '],
  [
    ' 字），已停止本步。已保留已生成部分，可点击「🔄 续接修改」在此基础上继续，或把任务拆成更小的步骤分次执行。',
    ' characters). What was written is kept. Press "🔄 Continue" to go on, or split the task into smaller steps.',
  ],
  [
    ' 次仍未结束，已按超时停止本步。（软件已尽力自动继续：每次超时都自动接着跑，无需人工点击；本次仍未跑完，通常是单次要求生成内容过多或接口持续缓慢所致。）已保留已生成部分与中间产物，可点击「🔄 续接修改」继续，或拆分为多个小任务分次执行。',
    '. Either too much was asked for at once, or the provider is slow. What was done is kept. Press "🔄 Continue" to go on, or split the task into smaller ones.',
  ],

  ['本步没有可用的工具，任务无法执行', 'This step has no tool to work with, so the task cannot run'],
  [
    '。请到「其他接口 → 插件连接接口（MCP）」用「🔍 测试连接」确认服务可用（HTTP 地址只填 URL，不要带 POST），再重新运行任务。',
    '. Under "External Services", test the connection of the plug-in (give its URL alone, without POST), then run the task again.',
  ],
  ['本步上下文已达该模型（', 'This step fills the context window of the model ('],
  ['）窗口上限：约 ', '): about '],
  [' token / 上限 ', ' tokens of '],
  [
    ' token，即使折叠历史工具结果也不够，继续发送只会被接口拒绝。请改用上下文窗口更大的模型，或把任务拆成更小的步骤分次执行；长文档建议先放入本地知识库，用检索方式引用关键片段（不要整篇塞进任务输入）。',
    '. Take a model with a larger one, split the task into smaller steps, or put long documents into a knowledge base.',
  ],
  ['后台端口 ', 'The backend port '],
  [' 无效。请在系统设置中填写 1 到 65535 之间的端口。', ' is no port. Enter one from 1 to 65535 in the settings.'],
  ['与模型接口的连接中断：回答只收到一部分', 'The connection to the model broke in the middle of its answer'],
  ['已停止本步：「', 'Stopped this step: "'],
  ['」用完全相同的参数连续失败 ', '" failed with the same parameters, times: '],
  [' 次（同样的调用重试不会有不同结果），继续重试只会消耗 token。', '. '],
  ['最后一条真实报错：', 'Its last error: '],
  [
    '请如实把这条报错交给用户，并换一种完全不同的做法（例如改用 run_script 执行现成脚本、改用输出目录内的其它路径、把 .doc 另存为 .docx/.pdf 后再处理），不要再次重复同一调用。',
    'Another way is needed.',
  ],

  // What a provider's refusal means
  [
    '这个模型的推理服务没有开启「自动工具调用」。你看到的报错原文里那句 “"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set” 就是 vLLM 的提示：启动服务时必须加两个参数 --enable-auto-tool-choice 与 --tool-call-parser <解析器名>（Qwen 系列一般用 hermes，其它模型按官方文档选），加完重启服务再重试。',
    'The server of this model does not let it call tools. Start vLLM with --enable-auto-tool-choice and --tool-call-parser <name> (hermes for most Qwen models), then try again. ',
  ],
  [
    '这不是模型能力问题、也不是软件算错：普通对话不携带工具请求所以正常，一旦绑定技能执行任务，软件必须给模型提供工具（保存文件 / 执行脚本），服务端没开这个开关就直接拒绝。',
    'Chats without skills work because they need no tools. ',
  ],
  [
    '改不了服务端的替代办法：①在【Agent 项】把该 Agent 的模型换成支持工具调用的模型（如云端官方 API 的通义千问 / DeepSeek / 智谱 GLM）；②本步骤不绑定技能，只让模型输出文字。',
    'If you cannot change the server, give the agent another model, or use it without skills.',
  ],
  [
    '您填的是智谱官网网页地址（不是 API 接口）。智谱接口地址应为：',
    'This is a web page of Zhipu, not its API. The API address is: ',
  ],
  ['（普通按量）或 ', ' (pay-as-you-go) or '],
  ['（编码套餐），两种地址的密钥不可混用', ' (coding plan). A key works with one of them only'],
  ['OpenAI 官方 API 接口地址应为：', 'The API address of OpenAI is: '],
  ['（请检查是否填成了网页地址）', ' (this may be the address of a web page)'],
  ['DeepSeek 官方 API 接口地址应为：', 'The API address of DeepSeek is: '],
  ['通义千问官方 API 接口地址应为：', 'The API address of Qwen is: '],
  ['Kimi 官方 API 接口地址应为：', 'The API address of Kimi is: '],
  [
    '智谱错误码 1000＝身份验证失败，含义是「请求里带的密钥未被识别」，并不等于密钥失效。请核对：①密钥是否完整复制（智谱密钥形如 id.secret，共 49 位，中间有一个小数点）；②首尾无空格或换行；③该栏是否误粘成了别家平台的密钥',
    'Zhipu error 1000: the key was not recognised. Check that it is complete (49 characters with a dot in the middle), has no blanks around it, and is a key of Zhipu',
  ],
  [
    '智谱错误码 1113＝余额不足或无可用资源包：密钥本身有效，但该密钥的套餐/余额不适用于当前接口地址。编码套餐密钥请搭配 ',
    'Zhipu error 1113: the key is valid, but its plan or credit does not cover this address. Keys of the coding plan need ',
  ],
  ['，普通按量密钥请搭配 ', ', pay-as-you-go keys need '],
  ['，两者不可混用', ''],
  ['模型名不在该密钥/套餐可用范围内。编码套餐可用模型：', 'This key cannot use the model. The coding plan has '],
  ['触发限流，请稍后重试或降低并发', 'Too many requests. Try again later.'],
  [
    '模型接口繁忙，暂时轮不到本次请求，通常是同时使用的人较多。请稍后重试，或换一个模型；经常如此时，请向服务商申请提高并发上限',
    'The provider is busy and can’t serve this request now, usually because many people use it at once. Try again later, or take another model. If this happens often, ask the provider for a higher limit',
  ],
  [
    '账户的余额或额度已用完。请到服务商处充值或提高额度，或换一个模型',
    'The balance or quota of the account is used up. Top it up with the provider, or take another model',
  ],
  [
    '该接口没有这个模型，或当前密钥无权使用它。请在大模型设置中核对模型名（大小写、版本号须与服务商的一致）',
    "This service does not have the model, or the key may not use it. Compare the model's name in the model settings with the provider's",
  ],
  [
    '网关等待模型回答超时：模型繁忙，或本次内容较多。请稍后重试，或把任务拆成更小的步骤',
    'The gateway gave up waiting for the model, which is busy or had much to read. Try again later, or split the task into smaller steps',
  ],
  [
    '接口不接受某个工具的参数定义（报错原文里有它的名称）。请修改该工具的参数，或先不让 Agent 使用它',
    "The service refuses the parameters of a tool, which the message names. Change the tool's parameters, or don't let the agent use it for now",
  ],

  // Model connections and agents
  ['供应商、模型名称、配置名称不能为空', 'Provider, model and name are needed'],
  ['当前为客户版软件：不支持「后台同步」模型', 'The client edition has no models through the backend'],
  [
    '当前为客户版软件：仅支持「独立直连」大模型（接口地址与密钥直接保存在本机，由软件直连调用），不支持「后台同步」。',
    'The client edition calls every model directly at its provider.',
  ],
  [
    '当前为客户版软件：仅支持「独立直连」模型（请填写接口地址与密钥后测试）',
    'The client edition calls every model directly. Enter address and key, then test.',
  ],
  ['配置不存在', 'This model does not exist any more'],
  ['模型「', 'The model "'],
  [
    '」未在本机配置，请先在【大模型设置】中配置相同模型后重试',
    '" is not set up on this computer. Add it in LLM Settings, then try again.',
  ],
  [
    '」未在本机配置，请先在【大模型设置】中添加一个名为「',
    '" is not set up on this computer. Add a connection in LLM Settings under the name "',
  ],
  ['」的连接后重试', '", then try again.'],
  ['文件不完整或已损坏，请重新导出', 'The file is incomplete or damaged. Export it again'],
  ['不是有效的 Agent 迁移包（缺少 type=quorvane-agent）', 'This is no agent package (type=quorvane-agent is missing)'],
  ['迁移包缺少 Agent 名称或模型配置', 'The agent package has no name or no model'],
  [
    '该 MCP 插件已不存在或未登记，请到「其他接口」重新连接',
    'This plug-in does not exist any more. Connect it again in External Services.',
  ],

  // Files, and the system
  ['不是文件夹：', 'Not a folder: '],
  ['已有同名的文件夹：', 'There is a folder of this name already: '],
  ['不存在：', 'Does not exist: '],
  ['没有访问权限：', 'No permission: '],
  ['名称不能为空，也不能包含 \\ / : * ? " < > | 等字符', 'A name cannot be empty or hold any of \\ / : * ? " < > |'],
  ['文件或文件夹不存在：', 'There is no such file or folder: '],
  ['系统无法打开（', 'The system cannot open it ('],
  [' 返回 ', ' returned '],
  ['系统没有能打开它的程序（', 'The system has no program to open it ('],
  [
    '系统的密钥保护不可用，数据无法保存，请重启应用后再试：',
    'The system cannot protect keys at the moment, so nothing can be saved. Please restart the application: ',
  ],

  // Our own backend
  ['无法连接供应商：', 'The provider cannot be reached: '],
  ['供应商返回 HTTP ', 'The provider answered HTTP '],
  ['供应商返回的不是模型列表：', 'The provider did not answer with a list of models: '],
  [
    '后台还没有可用的模型，请在【大模型设置】中添加并激活一个',
    'The backend has no model yet. Add one in the model settings and activate it',
  ],
  ['后台不认识供应商 ', 'The backend does not know the provider '],
  ['，请填写接口地址并激活该模型', '. Fill in its address and activate the model'],
  ['后台没有供应商 ', 'The backend has no key for the provider '],
  [' 的密钥，请在【大模型设置】中填写并激活该模型', '. Fill it in in the model settings and activate the model'],
  ['后台无法选择模型 ', 'The backend cannot select the model '],
  ['订阅后台事件失败：', 'The events of the backend cannot be followed: '],
  ['后台发送请求失败：', 'The request could not be sent to the backend: '],

  // One question to a model
  ['模型调用超时（', 'The model did not answer in time ('],
  [' 秒），可减少单次文本量后重试', ' s). Try again with less text at once'],
  ['（不是密钥问题，会自动重试一次）', ' (the key is not the reason; it is tried once more)'],
  [
    '未选择可用的模型配置，请先在「大模型」页添加并激活一个模型',
    'No model is chosen. Add one in the model settings and activate it',
  ],
  [
    '」还没填密钥，无法直连调用：请到「设置 → 大模型」补上密钥，或改选其它模型',
    '" has no key and cannot be called directly. Add the key in the model settings, or choose another model',
  ],
  ['模型调用失败：', 'The call of the model failed: '],
  [
    'HTTP 401 通常表示密钥未被识别，请检查该模型密钥是否完整、无空格',
    'HTTP 401 usually means that the key was not recognised. Check that it is whole and has no blanks',
  ],
  ['触发限流，请降低并发或稍后重试', 'The rate limit is reached. Run less at once, or try again later'],
  ['模型返回内容无法解析为 JSON：', 'The answer of the model is no JSON: '],
  [
    '这次模型的思考内容占满了输出上限，正文没来得及输出',
    'The reasoning used up the output limit before the answer began',
  ],
  ['模型没有写完回答，自动续写后仍未结束：', 'The model did not finish its answer, though it was asked to go on: '],
  ['。请把要求拆小，或换一个模型', '. Ask for less at once, or take another model'],
  [
    '模型没有写完回答（可能因输出过长或触发内容限制），请把要求拆小后重试',
    'the model did not finish its answer (it may be too long, or restricted). Ask for less at once',
  ],
  [
    '模型拒绝了这个要求，没有去做，原因见它的回答。可以换个说法，或换一个模型，再点「🔄 续接修改」',
    'The model refused this request. Its answer says why. Word it differently or take another model, and press “🔄 Continue this task”',
  ],
  ['这次接口返回了空内容', 'The answer was empty'],
  ['后台模型不可用（未连接 DSH 后台），请改用「独立直连」模型', 'The backend is not connected. Use a standalone model'],
  ['无法创建抽取会话：', 'The session could not be created: '],
  ['抽取会话创建失败（未返回 sessionId）', 'The session could not be created (no sessionId came back)'],
  ['后台抽取失败：', 'The backend could not answer: '],
  [
    '后台模型试图调用本机工具（已自动中止这次抽取），请改用「独立直连」模型',
    'The model of the backend tried to call a tool and was stopped. Use a standalone model',
  ],
  [
    '这次后台模型没有输出内容（可能是思考链占满输出、或空响应）',
    'The model of the backend answered nothing (its reasoning may have used up the output)',
  ],

  // Settings, programs and workers
  ['仅支持图片文件（png/jpg/gif/webp/bmp/ico）', 'Only pictures can be used (png/jpg/gif/webp/bmp/ico)'],
  ['图片过大（限制 3MB 以内）', 'The picture is too large (3 MB at most)'],
  [
    '没有可启用的规则（脚本必须是本机已存在的绝对路径，且触发正则可编译）',
    'No rule can be enabled: each needs the absolute path of a script that exists, and a valid pattern',
  ],
  ['这个参数无法安全地传给批处理脚本：', 'This argument cannot be passed safely to a batch file: '],
  ['读取过程意外结束', 'The reading ended unexpectedly'],
  ['读取时间过长，已停止', 'The reading took too long and was stopped'],

  // Documents
  ['文件内容解压后过大，无法读取，请拆分后再试', 'the file unpacks to too much to be read; split it'],
  [
    '文档设有打开密码，或是旧版 .doc 文件，请在 Word 中另存为不加密的 .docx 后再试',
    'the document has a password or is an old .doc file; save it as a .docx without a password',
  ],
  [
    '不是有效的 Word 文档（.docx），文件可能已损坏或未写完',
    'it is no valid .docx document, perhaps damaged or not whole',
  ],
  ['不是有效的 Word 文档（.docx）：缺少正文', 'it is no valid .docx document: its text is missing'],
  ['文档内部结构异常，无法读取', 'its inner structure is broken'],
]
