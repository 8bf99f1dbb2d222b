/** Lines that the platform adds to what a model has written, or writes in a model's place. */
import type { Forms } from '../phrase'

/**
 * English slots count the Chinese ones from the left, whatever they are called, and may skip or
 * swap them. In the longest note on a file saved by somebody else, {2} and {4} are the two places
 * of {word}, so the kept versions are {3} and {5}; in the variant without the version from before
 * the step, the other one moves up to {4}. Removing a slot from the Chinese thus renumbers those
 * behind it. A saved copy reads "{2} is a new file after the form of {1}", because Chinese names
 * the model first. Longer forms stand before shorter ones that could fit part of them.
 */
const resuming: Forms = [
  ['【软件自动续接 {n}/{n}】{word}。', '[Auto-resume {1}/{2}] {3}.'],
  [
    '软件已自动继续执行本步，不需要您点「🔄 续接修改」：本步已完成工具操作 {n} 次，已生成约 {n} 字，正在从中断处接着做（{word}）。',
    'The step goes on by itself from where it broke off, after {1} tool calls and about {2} characters ({3}).',
  ],
  [
    '软件已自动继续执行本步，不需要您点「🔄 续接修改」：本步已完成工具操作 {n} 次，正在从中断处接着做（{word}）。',
    'The step goes on by itself from where it broke off, after {1} tool calls ({2}).',
  ],
  [
    '【软件自动续接】连不上模型接口，约 {n} 秒后自动重试。',
    "[Auto-resume] The model can't be reached. Trying again in about {1} s.",
  ],
  [
    '【软件自动续接】模型接口繁忙，约 {n} 秒后自动重试。',
    '[Auto-resume] The provider is busy. Trying again in about {1} s.',
  ],
  [
    '【软件自动续接】模型接口仍然繁忙，已等待 {n} 分钟，轮到时自动继续。',
    '[Auto-resume] The provider is still busy after {1} min. The step goes on by itself as soon as there is room.',
  ],
  [
    '（提示：找不到该地址的服务器，请检查网络连接和接口地址）',
    '(Hint: There is no server at this address. Look at your network connection and at the API address.)',
  ],
  [
    '（提示：该地址没有程序应答，请确认模型服务已启动、端口无误）',
    '(Hint: Nothing answers at this address. Has the model been started, and is the port right?)',
  ],
  [
    '（提示：该地址不使用加密连接，请把 https:// 改为 http://）',
    '(Hint: This address has no encrypted connection. Write http:// in place of https://.)',
  ],
  ['如需中止：直接点击界面上的「停止」按钮即可立即停止。', 'To end it, press "Stop".'],
  [
    '（说明：本次执行中途因超时/中断被软件自动续接 {n} 次后完成，无需人工点击续接。）',
    '(This run was interrupted, and finished after being resumed automatically {1} times.)',
  ],
  [
    '（说明：本步改动了用户给的文件，改动前的原件在：{names}）',
    '(This step has changed files that you gave. The originals are kept here: {1})',
  ],
  [
    '（说明：用户给的文件在本步期间有改动，改动前的原件在：{names}）',
    '(Files that you gave have changed during this step. The originals are kept here: {1})',
  ],
  [
    '（说明：用户改过的文件在本步期间又有改动，改动前的版本在：{names}）',
    '(Files that you had edited have changed again during this step. Their earlier versions are kept here: {1})',
  ],
  [
    '（说明：{name} 的新版本没有写完，未能恢复（文件可能正被占用，或磁盘已满）；改动前的版本在：{name}）',
    '(The new version of {1} was not finished, and the earlier one could not be put back. Perhaps another program holds the file, or the disk is full. It is kept here: {2})',
  ],
  [
    '（说明：{name} 的新版本没有写完，已恢复为改动前的版本）',
    '(The new version of {1} was not finished, so the earlier one is back.)',
  ],
  [
    '（说明：{name} 的新版本没有写完，已恢复为改动前的版本；没写完的内容在：{name}）',
    '(The new version of {1} was not finished, so the earlier one is back. What was written is here: {2})',
  ],
  // The longest first: a path may be anything.
  ['脚本执行失败（退出码 {n}）', 'The script failed (exit code {1})'],
  [
    '本次调用没有执行。⚠️ 「{name}」在本步开始后被其他人或别的任务改动并保存过，因此没有写入它。请以它现在的内容为准：会先打开该文件再修改的脚本，核对无误后可直接重新执行；整份重写的，先读取它，再把你的修改合并进去，不要用旧内容覆盖。文件：{name}',
    'Not run yet: "{1}" has been saved by somebody else, or another task, and the model is to look at it first ({2})',
  ],
  [
    '⚠️ 「{name}」在本步开始后被其他人或别的任务改动并保存过，因此没有写入它。请以它现在的内容为准：会先打开该文件再修改的脚本，核对无误后可直接重新执行；整份重写的，先读取它，再把你的修改合并进去，不要用旧内容覆盖。文件：{name}',
    '⚠️ "{1}" has been saved by somebody else, or another task, and nothing was written over that ({2})',
  ],
  [
    '（说明：{name} 在本步执行期间被{word}改动并保存过，软件没有用旧内容覆盖它，请核对本步的内容是否已写入；本步开始前的版本在：{name}；{word}保存的版本在：{name}）',
    '(Somebody else, or another task, saved {1} while this step was at work, and nothing old was written over it. See whether this step’s content is in it. The version from before this step is kept here: {3}. The other version is kept here: {5})',
  ],
  [
    '（说明：{name} 在本步执行期间被{word}改动并保存过，软件没有用旧内容覆盖它，请核对本步的内容是否已写入；本步开始前的版本在：{name}）',
    '(Somebody else, or another task, saved {1} while this step was at work, and nothing old was written over it. See whether this step’s content is in it. The version from before this step is kept here: {3})',
  ],
  [
    '（说明：{name} 在本步执行期间被{word}改动并保存过，软件没有用旧内容覆盖它，请核对本步的内容是否已写入；{word}保存的版本在：{name}）',
    '(Somebody else, or another task, saved {1} while this step was at work, and nothing old was written over it. See whether this step’s content is in it. The other version is kept here: {4})',
  ],
  [
    '（说明：{name} 在本步执行期间被{word}改动并保存过，软件没有用旧内容覆盖它，请核对本步的内容是否已写入）',
    '(Somebody else, or another task, saved {1} while this step was at work, and nothing old was written over it. See whether this step’s content is in it.)',
  ],
  [
    '（此前的成果已不在任务文件夹里，可能被移动或删除了：{names}）',
    '(Earlier results are no longer in the task’s folder. Perhaps they were moved or deleted: {1})',
  ],
  [
    '（本步绑定的外部接口或工具有 {n} 个已不存在，相关操作不会执行，也不会用别的代替，请重新选择：{names}）',
    '({1} services or tools of this step are gone. Nothing is done with them, and nothing else is used in their place. Choose anew: {2})',
  ],
  [
    '（本步的模型由外部后台调用，绑定的这些内容在那里用不了，相关操作不会执行；需要时请改用独立直连模型：{names}）',
    '(An outside backend calls the model of this step and can’t use some of what is bound to it. Nothing is done with these; use a standalone model where you need them: {1})',
  ],
  [
    '（本步绑定的外部接口或工具有 {n} 个已不存在，相关操作不会执行，也不会用别的代替，请重新选择）',
    '({1} services or tools of this step are gone. Nothing is done with them, and nothing else is used in their place. Choose anew)',
  ],
  [
    '（本步没有技能和工具，只能用文字回答，不会生成文件。需要文件时，请给 Agent 勾选技能或工具后再执行，或在任务完成后导出为 docx）',
    '(This step has no skills or tools, so it can only answer in text and makes no file. For a file, give the agent a skill or a tool and run it again, or export the finished task as docx)',
  ],
  [
    '（说明：本步绑定的技能本机还没有，本步没有用到它们，装上后会自动使用：{names}）',
    '(This step did without skills that are not installed here yet. They are used as soon as they are: {1})',
  ],
  [
    '（说明：有操作没有收到结果，可能已经生效，请先核实，再决定是否重做：{names}）',
    '(Note: No result came for these actions. They may have been carried out, so check before you repeat them: {1})',
  ],
  [
    '（说明：中断前已经做过这些操作，续接时不会重做：{names}）',
    '(Note: These actions had been carried out before the interruption, and are not repeated when the task goes on: {1})',
  ],
  [
    '（说明：中断前有操作没有做成，或只做了一部分：{names}）',
    '(Note: These actions had failed before the interruption, or were done only in part: {1})',
  ],
  [
    '（说明：有 {n} 处删除、移动或改名没有执行，这些文件仍在原处：{names}）',
    '({1} deletions, moves or renamings were not carried out. These files are still in their place: {2})',
  ],
  [
    '（附件太长，没有整篇直接交给模型，请核对结果是否覆盖了全文：{names}）',
    '(These attachments were too long to be given to the model at once. See whether the result covers them whole: {1})',
  ],
  [
    '（说明：有文件可能少了原有的内容，改动前的版本在：{names}）',
    '(Some files may have lost something that they had. Their earlier versions are kept here: {1})',
  ],
  [
    '（说明：之前的成果已改动，改动前的版本在：{names}）',
    '(Earlier results were changed. How they were before is kept here: {1})',
  ],
  [
    '（说明：本步写出的改动已写入 {name}，其余内容保持原样）',
    '(What this step has written was worked into {1}. Everything else is as it was.)',
  ],
  [
    '（说明：用户撤回了本步的改动，{name} 是改动前的样子；撤回的版本在：{rest}）',
    '(The user has taken back what this step has changed. {1} is as it was before, and the version that was taken back is here: {2})',
  ],
  [
    '（说明：用户要撤回本步的改动，但没能恢复 {name}：{why}。改动前的版本在：{rest}）',
    '(The user wanted to take back what this step has changed, but {1} could not be put back: {2}. The version before it is here: {3})',
  ],
  // What a model has written between marks is shown with the platform's own words in it.
  ['{name} → （删除）', '{1} → (deleted)'],
  [
    '（说明：本步写出的全文已代替 {name} 原有的内容）',
    '(The whole text that this step has written took the place of what was in {1}.)',
  ],
  [
    '（说明：{name} 正被其他程序（如 Word、WPS）打开，本步写出的改动已写入旁边的 {name}，之后都在这一份上继续修改）',
    '({1} is open in another program, such as Word or WPS. What this step has written was worked into {2} beside it, and all later changes go there too.)',
  ],
  [
    '（说明：已按 {name} 的样子另存为新文件 {name}，原文件没有改动）',
    '({2} is a new file after the form of {1}, which is as it was.)',
  ],
  ['（说明：已写成新文件 {name}）', '({1} is a new file.)'],
  [
    '（说明：新的内容在任务文件夹里的这一份：{name}；你原来的文件没有改动：{name}）',
    '(What is new is in the task folder, in {1}. Your own file is as it was: {2}.)',
  ],
  [
    '（说明：{name} 后来又被保存过，其中新的改动已并入 {name}）',
    '({1} was saved again since, and what is new in it was worked into {2}.)',
  ],
  [
    '（说明：{name} 后来又被保存过，其中新的改动没有并入 {name}，请对照两份文件）',
    '({1} was saved again since. What is new in it is not in {2}: please compare the two files.)',
  ],
  [
    '（说明：没能确定这段回答是不是要写进文件，因此没有改动 {names}；需要时请点「🔄 续接修改」，再说“写进文件”或“另存一份”）',
    '(It could not be told whether this answer was meant for a file, so these are as they were: {1}. If it was, continue the task and say "write it into the file" or "save it as a new file".)',
  ],
  [
    '（说明：{name} 没有改动，因为本步只能写文字，不能改动这种表格文件；新的表格在回答里。要直接改动它，请勾选能改表格的技能再做一次，没有时可以在「🧪 技能开发」中做一个）',
    '({1} is as it was, because this step can only write text, which cannot change a workbook. The new table is in the answer. To have the file itself changed, select a skill that can do so and ask again; "🧪 Skill Dev" makes one.)',
  ],
  [
    '（说明：{name} 没有改动，因为本步已停止；为它写出的新内容在 {name}）',
    '({1} is as it was, because this step was stopped. The new text for it is in {2}.)',
  ],
  [
    '（说明：{name} 没有改动，因为对照它用时过长；为它写出的新内容在 {name}）',
    '({1} is as it was, because comparing it took too long. The new text for it is in {2}.)',
  ],
  [
    '（说明：{name} 没有改动，因为无法读取它的内容；为它写出的新内容在 {name}）',
    '({1} is as it was, because it could not be read. The new text for it is in {2}.)',
  ],
  [
    '（说明：{name} 里没有这些改动，因为没能确定它们该写在哪里：{names}）',
    '({1} does not have these changes, because their place could not be told: {2})',
  ],
  [
    '（说明：这些图片没有插入文档：{names}。分不清属于哪处标注的，可按标注的文字或序号（如“图1”）改名后再续接；标注在表格中的和 HEIC 格式的，请手动插入）',
    '(These pictures are not in the document: {1}. Where it could not be told which mark one belongs to, rename it after the mark’s words or number, such as "Picture1", and continue the task. Those for marks in tables, and HEIC files, are yours to insert.)',
  ],
  [
    '（说明：{name} 里保留了这些内容，新写的版本里没有它们，但没有要求删除：{names}）',
    '({1} still has these texts. The new version lacks them, but nobody asked for that: {2})',
  ],
  [
    '⚠️ 结果核验：本步没有改动文件，这些文件与之前相同：{names}',
    '⚠️ This step has changed no file. These are as they were: {1}',
  ],
  ['⚠️ 结果核验：本步没有生成或改动文件', '⚠️ This step has made or changed no file'],
  [
    '⚠️ 结果核验：有内容没能写入这些文件：{names}。原因：{why}',
    '⚠️ Something could not be written into these files: {1}. Reason: {2}',
  ],
  [
    '（说明：有文件比改动前短了，改动前的版本在：{names}）',
    '(Some files are now shorter. Their earlier versions are kept here: {1})',
  ],
  [
    '（↑ 以上为超时中断前已生成的部分内容，可在此基础上「🔄 续接修改」继续）',
    '(↑ This is what was written before the time ran out. You can continue the task from here.)',
  ],
]

/**
 * Numbers of the same kind follow each other here, so their position alone tells them apart. With
 * 40 tools bound, 32 accepted and 8 left out, the first form gives "40 tools are bound to this
 * step, and a model takes 32 at once. 8 were not offered to it". The note on the limit of a step
 * has three: the round reached, the operations done and the limit. Its English uses {3} and {2}
 * and leaves out {1}, as the limit says enough. A request that was too long has two forms, because
 * folded tool results are mentioned only when there is a count of them.
 */
const limits: Forms = [
  [
    '（本步共绑定 {n} 个工具，而模型一次最多接受 {n} 个：有 {n} 个没有提供给它（{names}）。请为这个 Agent 少绑定一些 MCP 插件）',
    '({1} tools are bound to this step, and a model takes {2} at once. {3} were not offered to it: {4}. Bind fewer plug-ins to this agent)',
  ],
  [
    '（接口提示上下文超限：已自动识别该模型真实窗口为 {n} token，本步已按其重算预算、折叠 {n} 条较早的工具结果，正在重试…）',
    "(The request was too long: the model's window is {1} tokens. Trying again within it, with earlier tool results folded: {2}…)",
  ],
  [
    '（接口提示上下文超限：已自动识别该模型真实窗口为 {n} token，本步已按其重算预算，正在重试…）',
    "(The request was too long: the model's window is {1} tokens. Trying again within it…)",
  ],
  [
    '（上下文已接近该模型窗口上限：已折叠 {n} 条较早的工具结果以腾出空间，最近的结果仍然保留）',
    "(The model's window is nearly full. Earlier tool results folded to make room: {1}. The latest ones stay.)",
  ],
  [
    '（⚠️ 任务执行到第 {n} 轮工具调用（共执行 {n} 次工具操作）时达到单步工具调用次数上限（{n} 次），任务可能尚未全部完成。已生成/处理到哪一步、中间产物位于哪个目录，请查看上方过程记录；本步已判定失败（见红字错误），可点击「🔄 续接修改」让本步继续完成剩余工作，或把任务拆成更小的步骤后重试。）',
    '(⚠️ The step reached its limit of {3} rounds of tool calls, after {2} operations, and counts as failed. The process above shows how far it got and where its files are. Continue the task to finish it, or split it into smaller steps.)',
  ],
  [
    '（⚠️ 生成到第 {n} 轮工具调用（共执行 {n} 次文件/脚本操作）时达到轮次上限，技能可能未完整生成，请查看上方过程记录后重试。）',
    '(⚠️ The limit of {1} rounds of tool calls was reached after {2} operations, so the skill may be incomplete. Look at the process above, then try again.)',
  ],
  ['（模型最后说明：{rest}）', "(The model's last words: {1})"],
  ['（模型未输出文本）', '(The model wrote no text)'],
  ['（无文字说明，见产出文件）', '(no text; see the files)'],
]

/**
 * Several of these are headings that end in a colon, with file names below them as separate lines;
 * the explanation after such a list is a pair of its own. The lines for recordings keep their two
 * leading spaces and the dot in both languages, so that the list stays indented: a file of 12 MB
 * and 30 seconds becomes "  · a.mp4 (12 MB, 30 s)", and one without a known length uses the
 * shorter form. Media files that a delivery leaves out have two headings: with 14 found and 5
 * listed, the second says "The newest 5", while the first has no such limit to tell.
 */
const checks: Forms = [
  ['（项目经理没能复核这份成果）', '(The project manager could not review this result)'],
  ['（项目经理没有写完复核意见）', '(The project manager did not finish the review)'],
  [
    '（项目经理没有说清是否达标，按部分完成处理）',
    '(The project manager did not say clearly whether the goal is met, so this counts as partly done)',
  ],
  [
    '⚠️ 结果核验：以下文件路径在本机并不存在，说明任务可能并未真正执行（常见原因：外部软件服务未启动、接口调用失败，或模型编造了结果）：',
    "⚠️ These files don't exist, so the task may not really have been done (most often a service wasn't running, a call failed, or the model made the result up):",
  ],
  [
    '检测到工作目录内存在同名文件（文件可能实际已生成，但模型报告的路径有误）：',
    'The working folder holds files of the same names (the model may only have given wrong paths):',
  ],
  [
    '（提示：本次使用的是独立直连模型。若技能要求生成文件，模型应通过软件提供的 save_file / run_script 工具真实执行；以上文件仍不存在，说明工具调用失败或模型未真正执行，请重新运行任务或检查技能脚本路径是否正确、本机是否安装了技能所需运行环境（如 Python）。）',
    "(A standalone model makes files with save_file and run_script. Either those calls failed or it never made them. Run the task again, or check the paths of the skill's scripts and that what it needs, such as Python, is installed.)",
  ],
  [
    '（提示：任务使用了技能。若技能需要调用本地脚本/软件生成文件，请确认：① 技能上传时是否包含了 scripts 等脚本文件（仅上传 SKILL.md 不会包含脚本）；② 技能说明中引用的脚本路径在本机是否存在；③ 输出目录是否在软件允许写入的范围内。）',
    '(The task used a skill. If it makes files with scripts, check that ① they were uploaded with it (SKILL.md alone holds none), ② the paths that it names exist on this computer, and ③ the output folder may be written to.)',
  ],
  [
    '⚠️⚠️ 伪 Word 文件警告（重要）：以下 .docx 文件【不是】真正的 Word 文档——其内容实为纯文本/Markdown（很可能是用 save_file 直接把文本存成了 .docx 扩展名）。用户用 Word 打开会提示“文件格式与扩展名不匹配”，无法在其中加粗/标蓝并按格式保存，后续步骤也无法读取用户标注：',
    "⚠️⚠️ These .docx files are NOT Word documents, but plain text saved under that ending. Word will complain about them, marks can't be saved in them, and later steps can't read any:",
  ],
  [
    '正确的 Word 文档由软件自动生成或由技能脚本真实生成并写入段落与样式。请重新生成真正的 .docx（若这是第 1 步要生成的主载体，请把正文写成 Markdown 草稿，软件会自动转换为真正的 Word）；若只是内容文本，请改存为 .md 并在汇报中如实说明，不要继续冒充 Word 文件。',
    "Real Word documents are made by the application or by a skill's script. Have the file made again (for a main file, step 1 writes a Markdown draft, which is converted), or saved as .md if only its text matters.",
  ],
  [
    '⚠️ 交付前检查：本轮期间【录屏技能】往本任务文件夹里自动交付了 {n} 个录屏文件，它不是本任务的交付物：',
    "⚠️ During this round the screen recorder put {1} recordings into the task's folder. The task didn't ask for that:",
  ],
  ['  · {name}（{n} MB，录制 {n} 秒）', '  · {1} ({2} MB, {3} s)'],
  ['  · {name}（{n} MB）', '  · {1} ({2} MB)'],
  [
    '  这些文件是录屏技能录下的电脑画面，不是成片的一部分，可直接删除，不影响任何成果文件。',
    '  Such recordings show your screen and are no part of the result. You can delete them.',
  ],
  [
    '⚠️ 交付前检查：本任务文件夹里有 {n} 个视频/音频文件没有出现在交付说明里：',
    "⚠️ The task's folder holds {1} files of video or audio that the delivery doesn't mention:",
  ],
  [
    '⚠️ 交付前检查：本任务文件夹里有 {n} 个视频/音频文件没有出现在交付说明里（下列只列最近 {n} 个）：',
    "⚠️ The task's folder holds {1} files of video or audio that the delivery doesn't mention. The newest {2}:",
  ],
  [
    '  如果其中有不是你要求的产物，可直接删除；成果文件不会因此受影响（本检查只提示，不删除任何文件）。',
    "  You can delete any that you didn't ask for. This check deletes nothing itself.",
  ],
]

/**
 * The report on rule, script, arguments and exit code is one form over four lines, joined by \n,
 * and success is fixed text in it, so there is one form for 是 and one for 否. In "{{name}" the
 * first brace is text, the opening of the reported object, and only the second begins a slot; the
 * English "{{1}" keeps both. When pictures are already there, the Chinese gives the highest
 * number, the count and the next mark: 4, 4 and 5 become "up to number 4. Going on from mark 5".
 * The form for leftover files of a failed script leaves its bracket open before their list.
 */
const withoutModel: Forms = [
  ['【本地直呼执行结果】未调用模型，恒为 0 token。', 'Result of a local command (no model was asked, 0 tokens).'],
  ['（本地脚本已被用户停止）', '(You stopped the script)'],
  [
    '（注意：脚本进程退出码 {word}，但脚本自报执行成功（ok=true，{text}）；已按完成记录，请核对下方产物与脚本输出）',
    '(The exit code is {1}, but the script reports success: {2}. It counts as done; check its files and output below.)',
  ],
  [
    '（注意：脚本进程退出码 {word}，但脚本自报执行成功（ok=true）；已按完成记录，请核对下方产物与脚本输出）',
    '(The exit code is {1}, but the script reports success. It counts as done; check its files and output below.)',
  ],
  [
    '（注意：本步脚本以退出码 {word} 结束（脚本自身报错），但输出目录里检测到本步新产物 —— 说明脚本可能已经完成了大部分工作，请先核对下面这些文件，再决定是否重跑：',
    '(The script failed with exit code {1}, but left new files, so it may have done most of its work. Check them before you run it again:',
  ],
  // Together, because each of these lines alone might be a model's.
  [
    '规则：{name}\n脚本：{name}\n参数：{name}\n退出码：{word}（成功=是）',
    'Rule: {1}\nScript: {2}\nArguments: {3}\nExit code: {4} (succeeded)',
  ],
  [
    '规则：{name}\n脚本：{name}\n参数：{name}\n退出码：{word}（成功=否）',
    'Rule: {1}\nScript: {2}\nArguments: {3}\nExit code: {4} (failed)',
  ],
  ['结构化结果：{{name}', 'Reported: {{1}'],
  ['脚本输出（末尾 4000 字符）：', 'Output (the last 4000 characters):'],
  ['错误输出（末尾 2000 字符）：', 'Error output (the last 2000 characters):'],
  ['本步在输出目录内产出/更新的文件（{n} 个）：', 'This step made or changed {1} files:'],
  ['  · …另有 {n} 个', '  · …and {1} more'],
  [
    '脚本红线检查：模式={name}，被拦截动作 {n} 条，白名单放行 {n} 条。',
    'Script guard: mode {1}, {2} operations blocked, {3} allowed by the whitelist.',
  ],
  ['已生成并下载到本地：{name}', 'Made and downloaded: {1}'],
  [
    '【系统已自动生成主载体 Word 文档】软件已把本步的回答正文自动转换为真正的 Word 主载体：{name}（无需任何 python 脚本；以下各步骤将直接在此 Word 文件基础上继续）。',
    'This step’s answer was converted into the main Word file: {1}. The following steps work on that file.',
  ],
  [
    '【系统已自动生成主载体 Word 文档】软件已把草稿文件（{names}）自动转换为真正的 Word 主载体：{name}（无需任何 python 脚本；以下各步骤将直接在此 Word 文件基础上继续）。',
    'The draft ({1}) was converted into the main Word file: {2}. The following steps work on that file.',
  ],
  [
    '【图片检索落盘已完成（软件确定性执行，未走模型慢速工具循环）】',
    'The pictures were collected by the application, without a model.',
  ],
  [
    '本步从主载体标注清单提取 {n} 处图片需求（逐条 GET /api/search top_k=1），图片目录「{name}」当前共就绪 {n} 张：',
    'Pictures that the marks in the main file ask for: {1}. Ready in "{2}": {3}.',
  ],
  [
    '（检测到图片目录已有 图1_…图{n}_ 共 {n} 张，视为已完成并跳过，本次从第 {n} 处标注继续）',
    '(The folder already holds the pictures up to number {2}. Going on from mark {3}.)',
  ],
  [
    '（下一步图片插入将按文件名中的编号，把每张图片插到它自己的标注处）',
    '(The next step inserts each of them at its own mark, by the number in its name.)',
  ],
  [
    '文档中每处标注都已有图片，没有需要再收集或插入的。',
    'Every mark in the document has its picture. There is nothing left to collect or to insert.',
  ],
  [
    '文档中没有要插图的位置，因此没有插入图片。需要时请写明位置，例如单独一行写“在此插入图片：…”。',
    'The document has no place for a picture, so none was inserted. To name one, write a line such as "Insert picture here: …".',
  ],
  ['{n}. 【{name}】→ 没有找到图片', '{1}. {2}: no picture found'],
  [
    '用户给出的图片已按标注编号放入任务的图片文件夹：',
    "The pictures that came with the request lie in the task's folder now, by the numbers of their marks:",
  ],
]

/** Descriptions that are stored with a tool, where its author gave none. */
const ofTools: Forms = [
  ['调用外部 MCP 插件「未命名插件」的工具 {name}（{rest}）', 'Calls the tool {1} of an MCP plug-in ({2})'],
  ['调用外部 MCP 插件「{name}」的工具 {name}（{rest}）', 'Calls the tool {2} of the MCP plug-in "{1}" ({3})'],
  ['调用外部 MCP 插件「{name}」的工具 {name}', 'Calls the tool {2} of the MCP plug-in "{1}"'],
  [
    '（代码里用到、但 AI 没在参数表里声明，已自动补上，请补说明）',
    "(Added because the code uses it, though the AI didn't declare it. Please describe it.)",
  ],
  [
    '真跑技能「{name}」自带的脚本 {name}（本机真实计算程序，不是模拟）。技能名和脚本路径已经固定好，调用时只需要给命令行参数（args）。不确定该传什么参数时，先传 args="--help" 跑一次看用法。',
    'Runs the script {2} of the skill "{1}" on this computer. It takes nothing but arguments; args="--help" tells which.',
  ],
  [
    '命令行参数，如 --data data\\parsed_data.json --out 报告.docx（不确定就先传 --help；数组也可）',
    'Arguments, such as --data data\\parsed_data.json --out report.docx (--help tells which; a list will do too)',
  ],
  [
    '工作目录，默认＝脚本所在目录（技能脚本一般要在这里找 data\\ 和输出文件）',
    "The folder to work in, by itself the script's own (most look for their data there)",
  ],
  ['超时秒数，默认 600（最长 600）', 'Its time limit in seconds, by itself 600 (the most)'],
  ['模型直接给了代码（没按 JSON 格式返回）', 'The model gave only code, without an explanation'],
  ['已按这次的问题重写了出错的部分', 'The part that failed was rewritten'],
]

/** What a round adds to its goal, which the task list shows. */
const ofGoals: Forms = [
  ['继续完成：{text}', 'Finish: {1}'],
  ['【用户补充要求】{text}', '[Added] {1}'],
  [
    '【用户确认时的补充答复】没有回答的不明确项，由项目经理按最稳妥的理解决定。',
    '[Without an answer: the project manager decides what was left open]',
  ],
  ['【用户确认时的补充答复】{text}', '[Your answer] {1}'],
  ['【用户补充调整】请重新规划', '[Sent back for a new plan]'],
  ['【用户补充调整】{text}', '[Your change] {1}'],
  [
    '【来自手机的消息】除本群自己的成果外，不得读取其中提到的本机文件。',
    "[From a phone] Of the files on this computer, only the team's own may be read.",
  ],
  [
    '【文件夹】「{name}」里的文件没有全部附上：请直接到该文件夹读取，逐一处理其中全部文件，不要只处理一部分；没有文件工具的成员读不到它们，须如实说明，不得编造其内容。',
    '[Folder] Not all files of "{1}" are attached. The members read them there.',
  ],
]

/**
 * This is the only list that is exported, so a new group above has to be spread in here to take
 * part. Spreading keeps the order inside a group, on which forms with open slots depend: among the
 * goals, the fixed "【用户补充调整】请重新规划" must stay before "【用户补充调整】{text}", which would take it in as a
 * user's own words. The same holds among the tools, where the unnamed plug-in comes before {name},
 * and the form with a description in brackets before the one without. For a plug-in "files" with a
 * tool "read", {1} and {2} change places: Calls the tool read of the MCP plug-in "files".
 */
export const remarks: Forms = [...ofGoals, ...resuming, ...limits, ...checks, ...withoutModel, ...ofTools]
