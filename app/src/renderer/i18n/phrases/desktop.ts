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
