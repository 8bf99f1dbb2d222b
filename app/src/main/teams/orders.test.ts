/*
 * Pins down how short sentences are read as orders, without a model, a team or any state: each
 * test feeds a table of texts to pure functions and compares the exact answer. The near misses
 * matter as much as the hits, since a goal mistaken for an order could stop or confirm work. Where
 * the words leave doubt, the expected answer is undefined or 'unclear', which leaves the decision
 * to the caller. A phrase added to the tables in the code under test should get its place here,
 * along with a goal that resembles it.
 */
import { expect, test } from 'vitest'
import { confirmationIn, mayAsk, newGoalIn, orderIn, resumes, startsOver } from './orders'

// The phrases of a row are parted by single spaces, so none may contain one, and each string that
// is continued must end in a space or two phrases merge. "请开始执行，先出任务执行报告给我确认。" is progress because
// its first part is a mere accept, which gives way to the second. "停止。停止使用蓝色" is nothing, because
// its second part is no order and every part has to be one.
test.each([
  [
    'stop',
    '停止 请停止本轮执行。 停！ 先停一下 取消任务 别做了 ⛔停止 停下来吧 Stop. cancel 算了，不做了 你们先停一下 ' +
      '停停停 都停了吧 把任务停掉 不要再写了 别继续了 快停止 ' +
      '不要继续了 停一停 先别写 先停一会儿 不要执行 先不要执行 别执行了 不执行了 别弄了 不要往下写了 别再写下去了 不用继续了 打住 到这儿吧 先到这里 就到这儿吧 今天就到这里 ' +
      '停下 停手 停止一下 停止运行 终止 中止 取消一下 暂停 暂停一下 叫停 到此为止 放一放 缓一缓 放弃 别往下写了 不继续了 不执行 不要做了 不要写下去了 不用做了 不用再写了 不必做了 不必再写了 不必继续了',
  ],
  [
    'progress',
    '进展 请汇报当前各主业务Agent的进展。 进度如何？ 做到哪了 完成了吗？ 好了没 标书写好了吗 怎么样了 还要多久 现在什么进度 有进展吗 status 什么时候能好 还有多久？ 完成多少了 标书进展如何 出来了吗 ' +
      '进展如何 你好，进展如何？ 目前的进展如何呢 工作进展得如何 进行得如何 进展顺利吗 请汇报一下目前的进展情况 ' +
      '汇报进度 写完没 写完没有 标书写完没 做好了没有 弄好没 搞定没 报进度 汇报一下情况 进度怎样 ' +
      '说说进展 说说进度 报告进度 状态 有什么进展 标书进展怎么样 标书进展怎样 标书进度怎么样 怎么样 标书到哪里了 标书到哪一步了 标书写完了吗 标书完成没有 搞定了吗 出来没有 要多久 还需要多久 多久能好 怎么还没好 请开始执行，先出任务执行报告给我确认。',
  ],
  [
    'accept',
    '✅确认执行 确认执行 「确认执行」 同意 可以 好的 按计划执行 按原要求执行 OK Confirm 可以，开始吧 好的，执行 计划没问题 按你的方案来 就按这个执行 方案通过 好的好的 没有意见 ' +
      '按计划来 就按这个做 按你说的做 照计划执行 就这么做 就这样做吧 按原计划来 可以，按计划来 ' +
      '确认了 确认开始 确认计划 确认方案 确认无误 同意了 批准 通过 通过了 可以了 可以开始 可以开始了 好了 嗯 对 是 行 没问题 没有问题 没意见 就这么定了 开工 按这个做 照做 ' +
      '按方案做 照方案做 按原方案做 按要求做 照你说的做 按你的计划做 按上面说的做 同意计划 同意方案 计划可以 计划很好 计划通过 方案可以 方案很好 方案没问题',
  ],
  [
    'resume',
    '继续 继续执行 「继续执行」 接着做 恢复执行 继续完成剩下的部分 继续执行上次中断的任务 Resume continue 好的，继续 继续往下写 继续未完成的任务 ' +
      '接着弄 继续干 继续写下去 接着往下写 你继续 接着做完 ' +
      '继续完成 继续上次的任务 继续刚才的任务 接着写下去 接着上次做 接着刚才做 往下写 把剩下的做完',
  ],
  ['new', '新建 【新建】 新建任务 重新开始 新任务 从头开始 从头来 重来 重新来'],
  [
    undefined,
    '编制施工进度计划 写停水通知 编写停电应急预案 取消封面 停止使用蓝色 写一份进度情况说明 如何写标书 按二百四十天 确认单模板 ' +
      '新建筑施工方案 继续教育培训方案 恢复供电方案 第三章改成表格 项目情况汇报 停止。停止使用蓝色 计算每天做多少 混凝土养护需要多久 汇报材料 停工令 确认函 可以用蓝色 检查施工状态 你好 评价文章写得如何 工程情况说明 ' +
      '可以？ 嗯？ 确认一下 先确认一下 不要了 改成蓝色好吗 写一份材料说明项目进展如何 更新进度表 恢复原来的内容 继续用蓝色 按原来的 不要封面 工期要多久 取消附件二 ' +
      '停电应急预案 停车场改造方案 别墅装修方案 不动产登记申请书 停工通知书 暂停施工申请 取消订单的邮件 终止合同协议 放弃继承声明 ' +
      '继续履行合同的函 接着写二期方案 继续写第三章 按合同第三条写 按上次的格式写一份 按照国标修改 按计划写一份总结 照片整理 照着模板写 ' +
      '汇报一下上半年的工作成果写成PPT 进度计划表 施工进度 情况说明 完成报告 同意书 批准文件清单 开始写第二章 开工报告 执行方案 确认书 ' +
      '没问题清单 别写封面 别写太长 不要写英文 不要做表格 不要继续用蓝色 不要执行第三条 先别写第三章 先写第一章 停一停电设备清单 ' +
      '不用写目录 不写费用 别动第二章 别改金额 到此为止的费用清单 写完整一点 做完检测后出报告 弄好看一点 继续教育 接着二期做预算 ' +
      '接待方案 恢复生产方案 重新开始编号 取消加粗 算一下总价 停牌公告 从这里到这里都改成蓝色 续签合同 行程安排 对账单 好字改大 计划书 按揭计算表 不锈钢采购合同 不做 不要做',
  ],
])('%s: %s', (order, texts) => {
  // The text is passed as the message too, since a row holds dozens of phrases and its title
  // doesn't tell which one failed. The first failure ends the row, so later phrases may fail as
  // well.
  for (const text of texts.split(' ')) expect(orderIn(text), text).toBe(order)
})

// English phrases contain spaces, so " / " parts them here. A leading "ok" or "yes" is split off
// without a comma: "ok go on" becomes accept and resume, which gives resume, while "yes but blue"
// leaves "but blue", which is no order, and so gives undefined.
test.each([
  [
    'stop',
    'abort the run / please stop the round / stop working on this / Cancel this task, please / ' +
      "stop the run / stop working / cancel the run / abort / halt / pause / don't continue / " +
      "don't run it / hold on / Hold off for now / " +
      "do not continue / don't go on / never mind / forget it / Forget about it / " +
      "Stop here / Let's stop here / stop for now / Stop the team / You can stop now / ok stop / " +
      'Stop, stop, stop! / stop stop stop / stop writing / quit / call it off',
  ],
  [
    'progress',
    'how far are you? / How is the report going? / Are you done yet? / Hi, how is the progress? / ' +
      "How long will it take? / what's the status / status report / progress / progress report / " +
      "any progress / any news / any updates / how's the progress / how's the report going / " +
      'is it done / how much longer / What is the current status? / status update / any update? / ' +
      "give me an update / how far along are you? / where are we? / what are you doing? / what's happening / " +
      'are you finished? / are you ready? / Is the report ready yet? / is the report finished? / ' +
      'When will the report be done? / when will it be ready?',
  ],
  [
    'accept',
    'ok, go ahead with the plan / go ahead / Yes, go ahead / "Run as is" / okay / sure / fine / ' +
      'confirm the plan / confirmed / approved / agreed / ok go ahead / looks good / sounds good / ' +
      'all good / do it / run it / start / proceed / yeah / yep / yup / Great! / perfect / good / very good / ' +
      "all right / alright / approve / I approve / I agree / that's fine / fine by me / fine with me / " +
      'Looks good to me / looks fine / looks great / Looks great, go ahead / The plan looks good / LGTM / ' +
      'the plan is fine / the plan is good / good plan / that works for me / go for it / execute / ' +
      "as planned / Let's do it / start working / no changes / no objections",
  ],
  [
    'resume',
    'Continue where you left off / go on / carry on / keep going / ok go on / Please continue with the task / ' +
      "Let's go on / You can continue / continue working / continue writing / go on working / carry on working / " +
      'pick up where you left off / keep working / Finish the rest / Continue with the last task',
  ],
  [
    'new',
    'new task / start over / start again / start from scratch / Start a new task / start all over / ' +
      "start afresh / start from the beginning / begin again / Let's start over",
  ],
  [
    undefined,
    'Highlight the status / Where is the report / how long is chapter two / yes but blue / ' +
      'continue with chapter three / stop-loss rules / describe the bus stop / ' +
      'Stop sign installation guide / Write a resume for an electrician / ' +
      'Looks good but change the title / ok computer review / Start the letter with Dear Sir / ' +
      "Finish chapter two / Don't stop / hold the line drawings / Wait time analysis / is it good? / " +
      'Great expectations summary / update the table / restart plan for the pump / make it shorter / ' +
      // Praise, patience, and answers to a question about the plan.
      'Good job! / Great work, team / Great progress! / Wait a moment, please / That is enough / right away / ' +
      // They may mean one task of the plan, another team, or that work is to go on.
      'Cancel the last task / New team / Restart / Finish it / The isolated rooms are ready / Issue 12 is done / ' +
      'let somebody else do it / Good, but make it shorter / approved suppliers list / not yet / ' +
      'Resume and cover letter for Anna / Continue education plan / progress report for the bridge',
  ],
])('%s: %s', (order, texts) => {
  for (const text of texts.split(' / ')) expect(orderIn(text), text).toBe(order)
})

// A goal is found only where a mark or a space ends the opening words and something follows.
// "新建住宅楼的施工方案" has neither after "新建" and stays a goal as a whole. In English a space is not
// enough: "New task" needs a colon or a comma, or "New task management system" would lose its
// beginning. "「新建」" has no goal behind it; orderIn reads it as 'new'.
test.each([
  ['新建任务：写周报', '写周报'],
  ['【新建】写周报', '写周报'],
  ['新建 写周报', '写周报'],
  ['New task: weekly report', 'weekly report'],
  ['新建一个任务：写周报', '写周报'],
  ['新建任务', undefined],
  ['「新建」', undefined],
  ['新建：', undefined],
  ['新建住宅楼的施工方案', undefined],
  ['New task management system', undefined],
])('a new goal in "%s": %s', (text, goal) => {
  expect(newGoalIn(text)).toBe(goal)
})

// Orders to begin are taken off the end one by one. "预算8万。其他不变，按计划执行！" loses its last part, then
// "其他不变" is no order, so the rest is kept whole. "确认执行，但把丙换成丁" confirms nothing because of "但",
// yet with "马上开始" behind it the end confirms, and all that stands before is what the user adds.
test.each([
  ['✅ 确认执行', ''],
  ['确认执行，工期按二百四十天', '工期按二百四十天'],
  ['确认执行，但把丙换成丁', undefined],
  ['可以，把丙换成丁', undefined],
  ['上限3万元，直接开始', '上限3万元'],
  ['只改回访那处，确认执行', '只改回访那处'],
  ['预算8万。其他不变，按计划执行！', '预算8万。其他不变'],
  ['工期四十天 开始吧', '工期四十天'],
  ['确认执行，但把丙换成丁，马上开始', '确认执行，但把丙换成丁'],
  ['Cap it at $30,000, go ahead', 'Cap it at $30,000'],
  ['Keep it under 5 pages. Start now.', 'Keep it under 5 pages'],
  ['Use the blue cover, please go ahead and start', 'Use the blue cover'],
  // A mere yes there may belong to what is to be written, and so may whatever stands behind a colon.
  ['审批意见写：同意', undefined],
  ['审批意见写，同意', undefined],
  ['封面写：开始', undefined],
  ['只写第二章，先别开始', undefined],
  ['Pick a later start', undefined],
])('a confirmation in "%s": %s', (text, added) => {
  // The empty string and undefined must stay apart: the first is a confirmation with nothing
  // added, the second is none. A check for truth alone would confuse them.
  expect(confirmationIn(text)).toBe(added)
})

// Once "继续" and the verb are gone, the rest is looked for in the interrupted goal. "继续编制投标文件"
// leaves "投标文件", which the goal contains, so it is true. "继续写第三章" leaves "第三章", but the goal says
// "分三章", so it is 'unclear'. Words such as "剩" or an ending like "写完" are enough without the goal.
test.each([
  ['继续把剩下的三章写完', true],
  ['继续把标书写完', true],
  ['接着昨天的写', true],
  ['继续，别停', true],
  ['继续写第三章', 'unclear'],
  ['继续编制投标文件', true],
  ['continue with the rest', true],
  ['继续，封面换成蓝色', true],
  ['Continue, please use metric units', true],
  ['Resume, cover letter and references for Anna', 'unclear'],
  ['继续润色并重新排版', 'unclear'],
  ['接着写二期方案', 'unclear'],
  ['继续，封面重做', true],
  ['接着刚才的做', true],
  ['把剩下的做完', true],
  ['封面换成蓝色，继续执行', true],
  ['写一份周报，继续', false],
  ['continue with the unfinished work', true],
  ['继续教育培训方案', 'unclear'],
  ['继续不了就重新写', 'unclear'],
  ['Resume and cover letter for Anna', 'unclear'],
  ['Write a resume for an electrician', false],
  ['写一份周报', false],
])('"%s" resumes the tender: %s', (text, answer) => {
  // Compared with toBe because 'unclear' is truthy and would otherwise pass for a plain yes.
  expect(resumes(text, '编制投标文件，分三章')).toBe(answer)
})

/**
 * Only some of these are in the progress table. The others, such as "写到第几章了", are caught by a
 * single sign of a question, here "几".
 */
const QUESTIONS =
  '报一下进度 看下进度 告诉我进度 现在是什么情况 咋样了 写到第几章了 甲写到哪儿了 写完没 搞定没 出来了没有 完成百分之几了 多久能写完 几点能好 何时交付 怎么还没做完 各群进展如何'

test.each([
  ...QUESTIONS.split(' '),
  'where are we?',
  'what is the status',
  'Is the report ready yet?',
  'when is it done',
  'could you give me an update?',
])('"%s" is answered at once, or by a manager', text => {
  // An unknown text counts as progress here, because a manager may still answer it; what fails is
  // a question read as another order, such as stop. mayAsk must hold even for those the table
  // knows.
  expect([orderIn(text) ?? 'progress', mayAsk(text)]).toEqual(['progress', true])
})

// Parts that merely decline are dropped, and what is left must consist wholly of orders to begin
// again. "算了，重新写" leaves "重新写" and is true. "算了" leaves nothing, which counts as false, and
// "封面重新写" is about the cover alone, so the interrupted work is kept.
test.each([
  ['重新写吧', true],
  ['算了，重新写', true],
  ['不用，重来', true],
  ['算了', false],
  ['把封面重做', false],
  ['不行，封面重新写', false],
])('"%s" gives interrupted work up: %s', (text, answer) => {
  expect(startsOver(text)).toBe(answer)
})
