/** Why a step has failed that was to draft the main document, to collect pictures or to insert them. */
import type { Phrases } from '../phrase'

/**
 * Many entries are pieces of one message with a value between them, so neighbouring English halves
 * must still join, spaces and brackets included. "1. 【X】未命中（服务返回无匹配），已跳过" takes four of them and
 * reads "1. [X] not found (no match), skipped". Likewise 3 and 3 in the entries about earlier
 * pictures give "There were 3 before it, and are 3 now. Perhaps ". Chinese sentences follow each
 * other without a space, so an English text that another may follow brings its own at the end.
 * Keep the Chinese side exact, down to leading spaces and full-width brackets: it has to match
 * what was built.
 */
export const documentSteps: Phrases = [
  ['【第一步主载体自动生成失败】', 'The main file could not be made. '],
  ['文件正被 Word/WPS 等程序占用（', 'It is open in Word or another program ('],
  [
    '）。请在该程序中保存并关闭此文件，再点「🔄 续接修改」让软件重新执行第 1 步自动生成。',
    '). Close it there, and continue the task.',
  ],
  ['软件转换 Markdown→Word 出错：', 'Converting the draft has failed: '],
  ['。可点「🔄 续接修改」重试。', '. Continue the task to try again.'],
  ['写入 Word 文件失败：', 'It could not be written: '],
  [
    '（请检查文件是否被 Word/WPS 占用或目录无权限，然后「🔄 续接修改」重试）。',
    ' (see whether it is open in Word and whether the folder can be written to, then continue the task).',
  ],
  ['软件生成的 Word 文件校验未通过（', 'What was written is no Word file ('],
  ['）。请点「🔄 续接修改」重试。', '). Continue the task to try again.'],
  ['【第一步主载体生成失败（重要）】本步没有检测到内容草稿文件（', 'The first step has written no draft ('],
  [' 等），也没有生成真正的 Word 主载体。', ') and no Word file.'],
  [
    '本步写出的其它文本文件和回答里，也没有足够长的正文。',
    'Neither its other text files nor its answer hold a text that is long enough.',
  ],
  [
    '处理办法：点「🔄 续接修改」，在任务描述中注明：请用 save_file 把完整正文以 Markdown 格式写入草稿文件（插图位置单独一行写：在此插入图片：<说明>），docx 由软件自动生成——不要运行任何 python 脚本。',
    'Continue the task, and tell it to write the whole text into the draft as Markdown with save_file, without any script.',
  ],
  [
    '【第一步主载体生成失败】草稿文件内容为空或过短，无法生成 Word 文档。请点「🔄 续接修改」让第 1 步把完整正文写入草稿文件后重试。',
    'The draft is empty or too short for a document. Continue the task, and have the first step write the whole text.',
  ],
  ['【伪 Word 文档校验失败】主载体文件不是真正的 Word 文档：', 'The main file is no real Word document: '],
  [
    '（该文件虽是 .docx 后缀，但内容不是 ZIP 包、实为纯文本/Markdown——多半是模型用 save_file 把文本直接存成了 .docx。Word/WPS 打开会提示“文件格式与扩展名不匹配”，无法正常加粗/标蓝标注并保存，后续步骤也无法读取你的标注。因此本步判定失败并终止任务，不再继续后续步骤，也不会再让你对着假文档标注。）',
    '(It ends in .docx but is plain text, probably saved by the model. Nobody can mark it, so the task ends here.)',
  ],
  [
    '处理办法：① 点「🔄 续接修改」，从第 1 步重跑——第 1 步会自动生成真正的 .docx 主载体（只需在任务描述注明“请把完整正文以 Markdown 写入草稿文件 ',
    'Either ① continue the task, which makes the document anew, and ask for the whole text as Markdown in ',
  ],
  [
    '，插图位置单独一行写：在此插入图片：<说明>，docx 由软件自动生成，不要运行任何 python 脚本”）；② 若你已用 Word/WPS 打开该文件并另存/修复为真正的 .docx，请把修复后的文件放入项目目录，并在续接时把它的完整路径写进任务描述。',
    '; or ② save it as a real .docx from Word into the project folder, and name its path when you continue.',
  ],

  ['【图片插入步骤前置检查未通过】', 'No pictures can be inserted. '],
  ['主载体文件不存在或不是 .docx 文档（当前：', 'The main file is missing or no .docx document ('],
  [
    '）。图片只能插入真正的 Word（.docx）主载体。请先执行第 1 步生成真正的 .docx 主载体文件（第 1 步会自动生成：只需把正文写成 Markdown 草稿，插图位置单独一行写“在此插入图片：…”，无需运行任何 python 脚本），再点「🔄 续接修改」重试本步。',
    '). Have the first step draft one, then continue the task.',
  ],
  ['项目目录中没有找到任何图片（目录：', 'The project folder holds none ('],
  [
    '）。第 2 步（图片处理/归集）没有把图片真实保存到项目目录，或图片被保存到了其它位置。请先让第 2 步成功产出图片（检查图片服务/图库是否可用、模型是否真实调用了检索接口），或把要插入的图片手动放入项目目录后，再点「🔄 续接修改」重试本步。',
    '). The collecting step has saved none there. Check the picture service, or put the pictures there yourself, then continue the task.',
  ],
  [
    '检测到主载体 Word 文档正被其它程序（通常是 WPS 或 Word）打开占用，无法写入图片。请先在 WPS/Word 中【保存并关闭】主载体文件（本软件执行时不要求一直开着它），再点「🔄 续接修改」重试本步。提示：软件插入图片时需要独占写入该文件，请勿在任务执行期间用 WPS/Word 打开它，以免互相干扰、拖慢电脑。',
    'The main file is open in Word or WPS, so no pictures can be written into it. Save and close it, continue the task, and leave it closed while a step runs.',
  ],
  [
    '本步（图片插入）未执行任何实际操作（0 次工具调用，仅输出文字），主载体中的图片并未插入。请点击「🔄 续接修改」重试本步，或先确认第 2 步的图片是否真实存在。',
    'The step has only written text and inserted no picture. See whether the pictures are there, and continue the task.',
  ],

  ['【图片检索落盘失败（软件直连图片服务未拿到可用图片）】', 'The picture service has given no picture.'],
  ['逐条检索后均未命中或落盘失败：', 'Each mark was searched for:'],
  ['】未命中（', '] not found ('],
  ['】命中但落盘失败：', '] found, but not saved: '],
  ['. 【', '. ['],
  ['），已跳过', '), skipped'],
  ['服务返回无匹配', 'no match'],
  [
    '图片服务返回的路径不存在（图片文件可能已被移动/删除，需在图片管理系统中重新导入该图）',
    'the file that the service names does not exist',
  ],
  [
    '处理办法：① 若出现“HTTP 500/服务不可达”，请先启动/重启图片检索服务（',
    '① If it fails or is silent, start it anew (',
  ],
  ['监听 ', 'at '],
  [
    '）；② 若出现“路径不存在/图片源文件不存在”，说明图片库中该标注对应的图片文件已被移动或删除，请在图片管理系统中重新导入后再点「🔄 续接修改」重试。',
    '). ② If a file is missing, import it into the library again. Then continue the task.',
  ],
  [
    '本步（图片处理/归集）没有执行任何实际操作（0 次工具调用，仅输出文字），且没有把任何图片保存到项目目录，本步实际未完成。',
    'The step has only written text and saved no picture. ',
  ],
  ['本步（图片处理/归集）执行了 ', 'After '],
  [' 次工具操作，但项目目录中没有新增任何图片文件，本步实际未完成。', ' tool operations there is no new picture. '],
  [
    '本步为【图片处理/归集】步骤，要求把检索/收集到的图片真实保存到项目目录（通常放入「图片」子文件夹）。',
    'It has to save pictures in the project folder. ',
  ],
  ['项目目录当前仍然没有任何图片。', 'There are none. '],
  ['项目目录本步开始前已有 ', 'There were '],
  [' 张图片，本步未新增（当前共 ', ' before it, and are '],
  [' 张）。可能原因：', ' now. Perhaps '],
  ['可能原因：', 'Perhaps '],
  [
    '① 绑定的图片服务/图库未启动、图库为空或匹配不到图片；② 模型没有调用图片检索/导出接口（如 call_http_api）；',
    '① the service is not running or has no match; ② the model has not called it; ',
  ],
  [
    '③ 图片被保存到了项目目录之外或保存失败。请检查图片服务与图库后，点「🔄 续接修改」重试本步；',
    '③ the pictures were saved elsewhere. Check the service, then continue the task. ',
  ],
  [
    '若确认图库已无更多匹配图片、现有图片已足够，请在续接时注明“图片已齐全，无需新增”。',
    'If the pictures that are there will do, say so when you continue.',
  ],
  [
    ' 次），任务未执行完成，已判定失败（不再显示为“完成”）。本步为图片处理/归集步骤，要求把检索/收集到的图片真实保存到项目目录，当前仍未完成该产出（请同时检查图片服务/图库是否可用、模型是否真实调用了导出接口）。中间产物保留在项目目录，可点击「🔄 续接修改」让本步继续完成剩余工作（例如注明“继续把图片归集/导出到项目目录”），或把任务拆成更小的步骤分次执行。',
    ') before it had saved its pictures. Check the picture service. What it has made stays in the project folder: continue the task, or split it into smaller steps.',
  ],
]
