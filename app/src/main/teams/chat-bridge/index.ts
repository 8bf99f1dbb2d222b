/**
 * Goals from a phone. WeCom and Feishu call a local server (`server.ts`) through a tunnel that the user runs; each
 * service's file knows how it proves itself and where its text stands. This one keeps the channels.
 */
import type { Server } from 'node:http'
import {
  BRIDGE_PORT,
  type BridgeChannel,
  type BridgeInput,
  type BridgeList,
  type BridgeTarget,
  type FeishuCredentials,
  SECRET_MASK,
  type WecomCredentials,
} from '../../../shared/teams/chat-bridge'
import type { Common, Log } from '../../../system/common'
import { listForm, ScopedRecord } from '../../../system/scoped-record'
import { asText, errorText, put, trimmed, truncate, uuid } from '../../../system/util'
import type { Marks } from './callback'
import { startCallbackServer } from './server'
import { TakenCallbacks } from './taken-callbacks'

interface BridgeDependencies extends Common {
  route(targetType: BridgeTarget['targetType'], targetId: string, text: string): Promise<unknown>
  log: Log
  port?: number
}

const CREDENTIALS: { feishu: FeishuCredentials; wecom: WecomCredentials } = {
  feishu: { appId: '', appSecret: '', verifyToken: '', encryptKey: '' },
  wecom: { corpId: '', agentId: '', token: '', encodingAesKey: '' },
}
const IDENTIFIERS = ['appId', 'corpId', 'agentId']

export class ChatBridgeService {
  private readonly _channels: ScopedRecord<readonly BridgeChannel[]>
  private _server: Server | undefined
  private readonly _port: number
  private readonly _callbacks: TakenCallbacks

  constructor(private readonly _deps: BridgeDependencies) {
    this._port = _deps.port ?? BRIDGE_PORT
    this._callbacks = new TakenCallbacks(_deps, _deps.log)
    this._channels = new ScopedRecord(_deps, 'bridge', { ...listForm('channels'), opened: () => this._listen() })
    this._channels.load()
  }

  list(): BridgeList {
    const channels = this._channels.value.map(channel => {
      const masked = Object.entries(channel[channel.type] ?? {}).map(([key, value]) => [
        key,
        value && !IDENTIFIERS.includes(key) ? SECRET_MASK : value,
      ])
      return { ...channel, [channel.type]: Object.fromEntries(masked) }
    })
    return { channels, port: this._port }
  }

  save(input: BridgeInput): BridgeList {
    const type = typeOf(input)
    if (type !== 'feishu' && type !== 'wecom') throw new Error('接入类型仅支持 feishu / wecom')
    if (!trimmed(input.targetId)) throw new Error('请指定要绑定的目标（群项目经理或管理群管理者）')
    if (!trimmed(input.name)) throw new Error('请填写渠道名称')
    const stored = this._find(input.id)
    const given: Record<string, string> = input[type] ?? {}
    const kept: Record<string, string> = stored?.[type] ?? {}
    const credentials = Object.keys(CREDENTIALS[type]).map(key => [
      key,
      trimmed(given[key] === SECRET_MASK ? '' : given[key]) || trimmed(kept[key]),
    ])
    const channel: BridgeChannel = {
      id: input.id || uuid(),
      name: trimmed(input.name),
      type,
      targetType: input.targetType === 'manager' ? 'manager' : 'team',
      targetId: trimmed(input.targetId),
      enabled: input.enabled !== false,
      port: Number(input.port) || BRIDGE_PORT,
      [type]: Object.fromEntries(credentials),
      createdAt: stored?.createdAt ?? Date.now(),
      updatedAt: Date.now(),
    }
    return this._store(put(this._channels.value, channel, stored))
  }

  remove(id: string): BridgeList {
    return this._store(this._channels.value.filter(channel => channel.id !== id))
  }

  /** Looks at the fields. Nothing is sent. */
  test(input: BridgeInput): { ok: true; msg: string } {
    const stored = this._find(input.id)
    if (typeOf(input) === 'feishu') {
      const appId = stored?.feishu?.appId || trimmed(input.feishu?.appId)
      if (!appId) throw new Error('飞书接入：请填写 App ID')
      if (!(stored?.feishu?.appSecret || trimmed(input.feishu?.appSecret)))
        throw new Error('飞书接入：请填写 App Secret')
      const advice =
        '本软件会经长连接/回调接收消息，请确保飞书开放平台已开启事件订阅并把回调地址（或长连接）指向本软件。'
      return { ok: true, msg: `飞书接入配置有效（App ID ${truncate(appId, 24)}）。${advice}` }
    }
    const corpId = stored?.wecom?.corpId || trimmed(input.wecom?.corpId)
    if (!corpId) throw new Error('企业微信接入：请填写 CorpID')
    const advice = `请用内网穿透把公网地址转发到本软件 127.0.0.1:${this._port}，并在企业微信后台填回调 URL。`
    return { ok: true, msg: `企业微信接入配置有效（CorpID ${truncate(corpId, 24)}）。${advice}` }
  }

  close(): void {
    this._server?.close().closeAllConnections()
  }

  private _find(id: string | undefined): BridgeChannel | undefined {
    return this._channels.value.find(channel => channel.id === id)
  }

  private _store(channels: BridgeChannel[]): BridgeList {
    this._channels.save(channels)
    this._listen()
    return this.list()
  }

  /** The server starts with the first channel, and is tried once in a run. */
  private _listen(): void {
    if (this._channels.value.length === 0) return
    this._server ??= startCallbackServer({
      port: this._port,
      log: this._deps.log,
      channelOf: id => this._find(id),
      handOver: (channel, text, marks) => void this._handOver(channel, text, marks),
    })
  }

  private async _handOver({ id, targetType, targetId }: BridgeChannel, text: string, marks: Marks): Promise<void> {
    if (!this._callbacks.take(id, marks)) return
    try {
      await this._deps.route(targetType, targetId, text)
      this._deps.log(`消息已路由到 ${targetType}:${targetId}`)
    } catch (error) {
      this._deps.log(`消息路由失败: ${errorText(error)}`)
    }
  }
}

const typeOf = (input: BridgeInput): string => asText(input.type).toLowerCase() || 'feishu'
