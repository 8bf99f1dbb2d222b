/** Channels through which messages from WeCom and Feishu reach a team or a management group. */

export const BRIDGE_PORT = 8090

/** Stands for a stored secret wherever the page sees a channel. */
export const SECRET_MASK = '******'

export type BridgeType = 'feishu' | 'wecom'
export type FeishuCredentials = Record<'appId' | 'appSecret' | 'verifyToken' | 'encryptKey', string>
export type WecomCredentials = Record<'corpId' | 'agentId' | 'token' | 'encodingAesKey', string>

export interface BridgeTarget {
  targetType: 'team' | 'manager'
  targetId: string
}

export interface BridgeChannel extends BridgeTarget {
  /** The end of its callback address. */
  id: string
  name: string
  type: BridgeType
  enabled: boolean
  /** Only kept: all channels share the one server. */
  port: number
  feishu?: FeishuCredentials
  wecom?: WecomCredentials
  createdAt: number
  updatedAt: number
}

export interface BridgeInput extends Partial<Pick<BridgeChannel, 'id' | 'name' | 'targetId' | 'enabled' | 'port'>> {
  type?: string
  targetType?: string
  feishu?: Partial<FeishuCredentials>
  wecom?: Partial<WecomCredentials>
}

export interface BridgeList {
  channels: BridgeChannel[]
  port: number
}
