/** The confirmation after a step, the advice in it, and handing back a marked file. */
import type { Phrases } from '../phrase'

export const mainDocument: Phrases = [
  ['（步骤确认）', ' (confirm the step)'],
  [' 已完成，主载体文件：主载体文件已由本步骤 Agent 真实创建', ' is done and has created the main file'],
  [' 已完成，主载体文件：主载体文件已被本步骤 Agent 真实修改（大小 ', ' is done and has changed the main file (size '],
  [
    ' 已完成，主载体文件：主载体文件未被修改——若本步任务本就不修改主载体（如只收集图片/查资料），属正常，点「继续下一步」即可',
    ' is done and has not changed the main file. That is as it should be for a step that only collects pictures or looks things up.',
  ],
  ['所属任务：', 'Task: '],
  ['\u3000｜\u3000当前共 ', ' | '],
  [' 个任务并行执行中（本弹窗只影响本任务）', ' tasks are running (this dialog concerns only this one)'],
  [' 字节', ' bytes'],
  ['✅ 已真实修改', '✅ Changed'],
  ['⚠️ 未修改', '⚠️ Not changed'],
  ['请打开该文件确认内容是否符合预期：', 'Open the file and see whether it is as you want it.'],
  ['继续下一步', 'Go on'],
  ['：按设计顺序执行下一个 Agent 步骤，继续在载体文件上修改；', ': the next agent works on the same file.'],
  ['📎 我已完成标注，选择标注后的文件作为主载体…', '📎 Hand back the file that I have marked…'],
  [
    '：你在 Word 里给主载体手工加粗/标蓝标注了处理位置（如“此处插入图片”）并已按 Ctrl+S 保存——请点该按钮把【标注后的那个文件】交给软件，软件会把它设为主载体并立即识别你标注的文字，后续步骤将逐条按标注执行（强烈建议每次标注后都这样确认一次）；',
    ' when you have marked places in Word in bold or blue and saved it. It becomes the main file, you see the marks that were found, and the next steps follow them. Do so each time you have marked something.',
  ],
  ['停止本次操作', 'Stop the task'],
  [
    '：本步骤未真实修改或结果不符合预期，立即停止本次多Agent操作。',
    ': the step has changed nothing, or not what you wanted.',
  ],
  [' 已改好。改动前的版本在：', ' was changed. As it was before, it lies here: '],
  ['保留改动', 'Keep the change'],
  ['撤回改动', 'Take it back'],
  ['✏️ 任务（', '✏️ A task ('],
  ['）改好了文件，请到它的对话里确认', ') has changed a file. Its chat asks whether to keep that.'],
  ['已按你的要求撤回本次改动', 'The change was taken back, as you wanted'],
  ['⏸ 另一个任务（', '⏸ Another task ('],
  [
    '）也到了主载体确认步骤：已排队，处理完当前确认框后会自动弹出',
    ') waits for you too. Its dialog comes when you have answered this one.',
  ],
  ['用户在主载体文件校验后选择停止', 'Stopped by the user at the check of the main file'],
  ['该任务当前不在等待确认状态', 'This task is not waiting for a confirmation'],

  [
    '如需人工微调该文件（例如用黑体加粗 / 标蓝 / 批注标出下一步要处理的位置），请务必先在 Word（或对应编辑器）中按 Ctrl+S 保存并【关闭】该文件，再点「继续下一步」——后续步骤读取的是磁盘上已保存的最新内容，未保存的修改不会被看到。',
    'If you edit the file, or mark places for the next step in bold, in blue or with comments, save and close it before you go on. The next steps see only what is saved.',
  ],
  [
    '主载体文件内容未发生变化。常见原因：① 本步任务本就不修改主载体（例如只收集图片 / 查资料放入文件夹）——属正常，直接点「继续下一步」即可；② 本步本应修改主载体但实际未成功（例如把结果另存成了新文件、或工具调用失败）——请查看上方本步过程记录判断。若你刚才手工标注过该文件（黑体加粗 / 标蓝 / 批注），请确认已在 Word（或对应编辑器）中按 Ctrl+S 保存并关闭文件后，再点「继续下一步」。',
    'The main file is as it was. Either ① the step was not meant to change it: just go on. Or ② it has failed to, by saving a new file or through a failed tool call: see its process. If you have marked the file, save and close it before you go on.',
  ],
  [
    '（本步为图片插入步骤，主载体文件已被修改——请打开 Word/WPS 确认图片插入的位置与数量符合预期；若位置/大小不对，可点「停止」，再用「🔄 续接修改」说明需要修正的内容。）',
    '(This step has inserted pictures. Check their places and number in Word; if something is wrong, stop, then continue the task and say what to mend.)',
  ],
  [
    '本步是【图片插入】步骤，但主载体文件内容【没有变化】——图片并未真正写入文档。可能原因：① 主载体文件正被 WPS/Word 打开占用（请先保存并【关闭】主载体文件，再点「🔄 续接修改」重试本步）；② 插入脚本执行时报错（请查看上方本步过程记录中的报错原文）；③ 文档中没有找到“插入图”标注段（请确认第 1 步后已在 Word/WPS 中加粗标蓝标注位置）。若你确认图片确实已全部插入或本步无需插入，也可点「继续下一步」。',
    'This step was to insert pictures, but the main file has not changed. Perhaps ① it is open in Word or WPS: close it and continue the task; ② the script has failed: see the process; ③ no place is marked in bold and blue. If all pictures are there already, go on.',
  ],
  ['检测到本步把成果保存到了新文件：', 'The step has saved its work in other files: '],
  [
    '（而非更新主载体文件）。若你希望这些内容进入主载体，请在下一步的任务描述中说明，或先把新文件内容并入主载体后再点「继续下一步」。',
    '. If that belongs in the main file, say so in your next request, or copy it there before you go on.',
  ],
  [
    '伪 Word 文件警告：以下文件虽是 .docx 后缀，但内容不是真正的 Word 文档（实为纯文本/Markdown——用 Word 打开会提示“文件格式与扩展名不匹配”，在其中加粗/标蓝后也无法按格式保存）：',
    'These files end in .docx but are plain text. Word will complain about them, and can keep no marks in them:',
  ],
  [
    '真正的 Word 主载体由软件在第 1 步自动生成（第 1 步只需把正文写成 Markdown 草稿，无需运行任何 python 脚本）。若你已用 Word 打开并标注过文件，请点击本弹窗「📎 我已完成标注，选择标注后的文件作为主载体…」按钮，把 Word 中真实标注并保存的 .docx 交给软件，再点「继续下一步」。',
    "The real Word file is made from the first step's draft. If you have marked a file in Word, hand it back with the button below, then go on.",
  ],

  ['选择你在 Word 中标注并保存的文件（将作为主载体）', 'The file that you have marked and saved'],
  ['Word / Markdown 文档', 'Word and Markdown'],
  ['⏳ 正在识别标注并切换主载体…', '⏳ Reading your marks…'],
  ['📎 已切换 ✓（如需换其它文件可再次选择）', '📎 Your file is in use ✓ (choose another…)'],
  ['切换失败，请重试', 'The file could not be taken over. Try again.'],
  ['已识别标注版主载体，确认后点「继续下一步」', 'Your file is the main file now. Check the marks, then go on.'],
  ['主载体已切换为你标注后的文件：', 'The main file is now '],
  ['（原主载体已备份：', ' (the former one is kept as '],
  [
    '确认无误后请点右下角「继续下一步 ➡」，后续步骤将以该标注版文件为准执行。',
    'If this is right, go on: the next steps work on this file.',
  ],
  ['已提取该文档 ', 'Paragraphs read for the next steps: '],
  [' 段文字，将注入后续步骤指令。', ''],
  ['已切换主载体文件（非 docx，将按文本读取）。', 'It is no .docx file, and will be read as text.'],
  [
    '已切换主载体。注意：该文档中未检测到手工标注（“在此插入图片：…”、批注或标色的文字）——若你确实标注过，请确认已在 Word 中按 Ctrl+S 保存并关闭文件后，重新选择该文件（文件修改时间需已更新）。',
    'No marks were found: no place for a picture, no comment and no coloured text. If you have made some, save and close the file in Word, and choose it again.',
  ],
  [
    '注意：该 .docx 并不是真正的 Word 文档（内容实为文本——很可能是上一步用文本直接存成了 .docx 扩展名）。这样的文件在 Word 里加粗/标蓝后也无法按格式保存，后续步骤读不到标注。请点「🔄 续接修改」从第 1 步重跑（第 1 步把正文写成 Markdown 草稿后，软件会自动生成真正的 Word 主载体），或用 Word 打开真实文档标注后再替换。',
    'This .docx file is plain text, and can hold no marks. Continue the task from its first step, or mark the real document in Word and hand that back.',
  ],
  ['未能读取所选文件，主载体没有更换：', 'The main file stays as it was, because yours could not be read: '],
  ['文件是空的', 'it is empty'],
  [
    '旧版 .doc 文件中的标注无法识别，请在 Word 中另存为 .docx 后再选择',
    'Marks in old .doc files can not be read. Save the file as .docx in Word, and choose that',
  ],
  ['任务不存在或已结束', 'The task does not exist, or has ended'],
  [
    '当前不在步骤校验等待界面，无法替换主载体（请等出现“主载体文件校验”弹窗后再点“📎 选择标注后的文件”）',
    'The main file can be replaced only while the task waits after a step',
  ],
  ['请选择有效的本地文件（如 Word 文档 .docx）', 'Choose a file on this machine, such as a .docx document'],
  ['所选文件不存在：', 'The file does not exist: '],
  ['所选不是文件', 'That is not a file'],
  ['文件过大（超过 30MB），不适合作为主载体', 'A main file may have 30 MB at most'],
  [
    '无法复制所选文件：文件可能仍被 Word 等程序占用。请先在 Word 中按 Ctrl+S 保存并【关闭】该文件后重试。',
    'The file cannot be copied. If it is open in Word, save and close it, and try again.',
  ],
  ['复制文件失败：', 'The file could not be copied: '],
]
