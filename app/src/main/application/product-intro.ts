/** The box behind the menu entry that says what the product is. */
import type { AppWindow } from '../../shell/contract'
import type { Log } from '../../system/common'
import { PLATFORM_NAME, PLATFORM_NAME_EN } from '../model-loop/platform'

/**
 * Each string is a paragraph; the join puts a blank line between them.
 */
const PRODUCT_INTRO = [
  '本Oltrane，一站式集成业务场景智能体所需全部能力，提供标准化基础框架服务，助力个人与企业快速搭建适配自身业务场景的专属智能体、智能体协作集群。平台操作简便、运行稳定，大幅降低智能体搭建门槛，实现高效开发。',
  '本公司郑重声明：Oltrane的后端服务器，无法查看、调取用户/企业在平台内创建的技能、Agent、插件，以及人机对话记录、本地知识库内容，上述所有数据均保存在用户本地电脑。',
  'Oltrane诚邀各行业伙伴洽谈合作。我们将陆续推出技能教程、功能演示与培训视频；新版本发布后，下载安装包重新安装即可完成升级。',
  '如您在使用本开发平台过程中，对平台架构有优化建议，欢迎向我们反馈，我们将持续迭代产品功能、完善配套服务。',
].join('\n\n')

/**
 * Resolves even when the box fails, which lets the menu drop the promise. The await inside the try
 * is needed for that: without it a rejected box would slip past the catch.
 */
export async function showProductIntro(window: AppWindow, log: Log): Promise<void> {
  try {
    await window.messageBox({
      kind: 'info',
      title: '产品介绍',
      message: `${PLATFORM_NAME_EN}（${PLATFORM_NAME}）`,
      detail: PRODUCT_INTRO,
      buttons: ['关闭'],
    })
  } catch (error) {
    log(`[main] 产品介绍弹窗失败: ${(error as Error).message}`)
  }
}
