/**
 * Goals from a phone. WeCom and Feishu call a local server (`server.ts`) through a tunnel that the user runs; each
 * service's file knows how it proves itself and where its text stands. This one keeps the channels.
 */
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
import type { Sender } from '../round'
import type { PhoneMessage } from './callback'
import { type CallbackServer, startCallbackServer } from './server'
import { TakenCallbacks } from './taken-callbacks'

interface BridgeDependencies extends Common {
  route(target: BridgeTarget, text: string, sender: Sender): Promise<unknown>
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
  private _server: CallbackServer | undefined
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

  /** Looks at the fields, and whether callbacks can arrive. Nothing is sent. */
  async test(input: BridgeInput): Promise<{ ok: true; msg: string }> {
    const type = typeOf(input) === 'feishu' ? 'feishu' : 'wecom'
    const given: Record<string, string> = input[type] ?? {}
    const stored: Record<string, string> = this._find(input.id)?.[type] ?? {}
    const { service, needed, advice } = CHECKS[type]
    for (const [key, name] of Object.entries(needed)) {
      if (!trimmed(stored[key]) && !trimmed(given[key])) throw new Error(`${service}接入：请填写 ${name}`)
    }
    if (!(await this._listening().attempt)) {
      throw new Error(
        `本机端口 ${this._port} 正被其它程序占用，暂时收不到手机消息。请关闭占用它的程序；端口空出后，本软件会自动开始接收`,
      )
    }
    const [[key = '', name] = []] = Object.entries(needed)
    const id = truncate(stored[key] || trimmed(given[key]), 24)
    return { ok: true, msg: `${service}接入配置有效（${name} ${id}）。${advice(this._port)}` }
  }

  close(): void {
    this._server?.close()
  }

  private _find(id: string | undefined): BridgeChannel | undefined {
    return this._channels.value.find(channel => channel.id === id)
  }

  private _store(channels: BridgeChannel[]): BridgeList {
    this._channels.save(channels)
    this._listen()
    return this.list()
  }

  /** With the first channel. */
  private _listen(): void {
    if (this._channels.value.length > 0) this._listening()
  }

  private _listening(): CallbackServer {
    this._server ??= startCallbackServer({
      port: this._port,
      log: this._deps.log,
      channelOf: id => this._find(id),
      handOver: (channel, message) => void this._handOver(channel, message),
    })
    return this._server
  }

  private async _handOver(channel: BridgeChannel, { text, marks, sender }: PhoneMessage): Promise<void> {
    const { id, type, targetType, targetId } = channel
    if (!this._callbacks.take(id, marks)) return
    try {
      await this._deps.route({ targetType, targetId }, text, { name: sender, via: type })
      this._deps.log(`消息已路由到 ${targetType}:${targetId}`)
    } catch (error) {
      this._deps.log(`消息路由失败: ${errorText(error)}`)
    }
  }
}

const typeOf = (input: BridgeInput): string => asText(input.type).toLowerCase() || 'feishu'

/** What a callback needs, the account first. */
const CHECKS = {
  feishu: {
    service: '飞书',
    needed: { appId: 'App ID', appSecret: 'App Secret', verifyToken: 'Verification Token' },
    advice: (port: number) =>
      `请用内网穿透把公网地址转发到本软件 127.0.0.1:${port}，并在飞书开放平台的事件订阅里选择「将事件发送至开发者服务器」，填上回调地址。`,
  },
  wecom: {
    service: '企业微信',
    needed: { corpId: 'CorpID', token: 'Token', encodingAesKey: 'EncodingAESKey' },
    advice: (port: number) => `请用内网穿透把公网地址转发到本软件 127.0.0.1:${port}，并在企业微信后台填回调 URL。`,
  },
}
