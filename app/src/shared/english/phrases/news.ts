/** The makers' news, and the link to the phone. */
import type { Phrases } from '../phrase'

/**
 * These are whole texts without slots or open ends, so each pair can be reworded without regard to
 * its neighbours. The Chinese side must keep its emoji, its 「」 quotes and the closing › exactly.
 */
export const news: Phrases = [
  ['🆕 官网已有更新版本', '🆕 A newer version is out'],
  ['去官网下载新版本', 'Download it'],
  ['暂不更新', 'Not now'],
  ['已打开官网，请到「下载」区下载最新版本', 'The web site is open. The latest version is under "Download".'],
  ['官方消息', 'Official news'],
  ['官方消息图片', 'Picture of the notice'],
  ['重要通知', 'Important'],
  ['活动推广', 'Promotion'],
  ['我知道了', 'Got it'],
  ['查看详情 ›', 'Details ›'],
  ['云服务与手机远程控制', 'Cloud service and control from a phone'],
  ['云服务地址', 'Address of the cloud service'],
  ['远程控制凭证', 'Credential for remote control'],
  ['连接超时', 'The connection timed out'],
  ['连接已中断：云端服务没有回应', 'The connection is lost: the cloud service doesn’t answer'],
]
