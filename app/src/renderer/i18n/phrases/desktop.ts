/** The boxes that the desktop shell shows for the main process. */
import type { Phrases } from '../phrase'

export const desktop: Phrases = [
  ['界面无响应', 'The window does not respond'],
  ['界面好像卡住了', 'The window seems to be stuck'],
  [
    '可以先「继续等待」几秒；如果还是不动，点「重新加载界面」即可恢复（已保存的数据不会丢失）',
    'You can wait a few seconds more. If nothing moves, reload the window: what is saved stays.',
  ],
  ['重新加载界面', 'Reload the window'],
  ['继续等待', 'Wait'],

  ['启动失败', 'Start failed'],
  ['Oltrane 无法启动', 'Oltrane cannot start'],
  ['无法确认数据目录是否正在使用：', 'It is not clear whether the data folder is in use: '],
  ['无法打开界面（', 'The page cannot be opened ('],
  ['窗口已经关闭', 'The window is closed'],
  ['密钥文件已损坏：', 'The key file is damaged: '],
  ['密钥无法还原', 'A sealed key cannot be opened again'],
  ['详细信息见日志：', 'The log tells more: '],

  // Records that don't open
  ['重试', 'Try again'],
  ['项目列表', 'Projects'],
  ['图片/视频模型', 'Video Models'],
  ['多Agent编排记录', 'Workflows'],
  ['技能内的工具', 'Tools of skills'],
  ['自定义工具', 'Custom tools'],
  ['工具流程', 'Tool flows'],
  ['任务列表', 'Tasks'],
  ['任务过程记录', 'Course of a task'],
  ['群聊天记录', 'Chat of a team'],
  ['群任务进度', 'Round of a team'],
  ['群任务清单', 'Task list of a team'],
  ['聊天接入设置', 'Chat bridge'],
  ['数据打不开', 'Your data cannot be opened'],
  [
    '这里已有的数据现在打不开，所以软件没有继续启动',
    'There is data here that cannot be opened now, so the start has stopped',
  ],
  ['已有数据的密钥打不开：', 'Its key cannot be opened: '],
  ['缺少密钥文件：', 'The key file is missing: '],
  ['数据不是用这个密钥文件加密的：', 'The data was not encrypted with this key file: '],
  [
    '数据只能由加密它们的账户在原来的电脑上打开。如果数据文件夹是从别处复制来的，请用原来的账户登录，或把原来的密钥文件放回后重试。',
    'Only the account that encrypted the data can open it, on its own computer. If the data folder was copied from elsewhere, sign in with that account, or put the original key file back and try again.',
  ],
  [
    '也可以从空白开始：已有的数据会另外保留，密钥恢复后可以换回。',
    'You can also start empty: the present data is kept aside, and can come back once its key does.',
  ],
  ['从空白开始', 'Start empty'],
  ['退出', 'Quit'],
  ['返回', 'Back'],
  ['现在还不能从空白开始', 'Starting empty is not possible now'],
  ['原来的数据可以打开了', 'Your earlier data can be opened'],
  [
    '以前打不开、另外保留的数据现在可以打开了。要换回吗？',
    'Data that could not be opened, and was kept aside, can be opened again. Do you want it back?',
  ],
  ['没有选用的那一份仍会保留在数据文件夹里。', 'What you do not choose stays in the data folder.'],
  ['换回原来的数据', 'Bring it back'],
  ['继续用现在的数据', 'Go on with the present data'],
  ['部分数据打不开', 'Some data cannot be opened'],
  ['有些数据现在打不开，暂时看不到', 'Some of your data cannot be opened and is not shown for now'],
  ['」现在读不出来（', '" cannot be read now ('],
  ['）。原有数据保持不变，请解决后重启软件', '). Nothing is lost. Solve this, then restart the application'],
  ['」打不开（', '" cannot be opened ('],
  ['）。原文件会另外保留', '). The file is kept aside'],
  [
    '」的原有数据现在读不出来，为免覆盖，请解决后重启软件再试',
    '" cannot be read now and must not be overwritten. Solve this, restart the application and try again',
  ],
  ['没有读取权限', 'no permission to read it'],
  ['文件被其他程序占用', 'another program holds the file'],
  ['磁盘读取出错', 'the disk has a read error'],
  ['文件的位置上是一个文件夹', 'a folder lies in its place'],
  ['数据文件夹暂时不在', 'the data folder is not there'],
  ['文件已损坏，或来自另一台电脑', 'the file is damaged, or from another computer'],

  [
    '本Oltrane，一站式集成业务场景智能体所需全部能力，提供标准化基础框架服务，助力个人与企业快速搭建适配自身业务场景的专属智能体、智能体协作集群。平台操作简便、运行稳定，大幅降低智能体搭建门槛，实现高效开发。',
    'Oltrane brings together everything that agents for your business need, on one common framework. People and companies build their own agents and teams of agents with it, quickly and without special knowledge.',
  ],
  [
    '本公司郑重声明：Oltrane的后端服务器，无法查看、调取用户/企业在平台内创建的技能、Agent、插件，以及人机对话记录、本地知识库内容，上述所有数据均保存在用户本地电脑。',
    'We declare: the servers of Oltrane cannot see or fetch the skills, agents and plug-ins that you create, your chats or your knowledge bases. All of that stays on your own computer.',
  ],
  [
    'Oltrane诚邀各行业伙伴洽谈合作。我们将陆续推出技能教程、功能演示与培训视频；新版本发布后，下载安装包重新安装即可完成升级。',
    'Oltrane welcomes partners from every industry. Skill tutorials, demonstrations and training videos will follow. To upgrade, download the new version and install it again.',
  ],
  [
    '如您在使用本开发平台过程中，对平台架构有优化建议，欢迎向我们反馈，我们将持续迭代产品功能、完善配套服务。',
    'If you see how the platform could be better, please tell us. We keep improving it and the services around it.',
  ],
  ['软件正在退出', 'The application is quitting'],
]
