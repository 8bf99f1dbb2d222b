/** The channel through which a phone's messages reach a team or a management group. */
import {
  BRIDGE_PORT,
  type BridgeChannel,
  type BridgeInput,
  type BridgeTarget,
  type BridgeType,
  type FeishuCredentials,
  SECRET_MASK,
  type WecomCredentials,
} from '../../../shared/teams/chat-bridge'
import { $, $$, API, html, type Markup, say, setMarkup, titled, toast, verbatim } from '../../common'
import { controlOf } from './fields'

/**
 * The labels borrow the type of the credentials themselves, so their keys are also the names of
 * the inputs and the keys that typedChannel sends.
 */
interface Service<Credentials> {
  option: string
  name: string
  hint: string
  /** What each credential is called. */
  fields: Credentials
}

/**
 * The keys serve as option values, as data-service marks and as the property that holds the
 * credentials in a BridgeInput, so they have to agree in all three. The order here is the order on
 * screen.
 */
const SERVICES: { feishu: Service<FeishuCredentials>; wecom: Service<WecomCredentials> } = {
  feishu: {
    option: '飞书（内网穿透回调）',
    name: '飞书接入',
    hint: '飞书：填 App ID / App Secret / Verification Token，再用内网穿透把公网地址转发到本软件本地端口。谁能给机器人发消息，由飞书后台的应用可用范围决定。',
    fields: {
      appId: 'App ID（cli_xxx）',
      appSecret: 'App Secret',
      verifyToken: 'Verification Token（回调校验）',
      encryptKey: 'Encrypt Key（可空）',
    },
  },
  wecom: {
    option: '企业微信（内网穿透回调）',
    name: '企业微信接入',
    hint: '企业微信：填 CorpID / AgentId / Token / EncodingAESKey，再用内网穿透把公网地址转发到本软件本地端口。谁能给应用发消息，由企业微信后台的可见范围决定。',
    fields: { corpId: 'CorpID', agentId: 'AgentId', token: 'Token（回调校验）', encodingAesKey: 'EncodingAESKey' },
  },
}

/**
 * A channel belongs to its target by type and id together. A list that can't be read gives
 * undefined too, just like a target without a channel.
 */
export async function channelOf({ targetType, targetId }: BridgeTarget): Promise<BridgeChannel | undefined> {
  const answer = await API.bridgeList()
  if (!answer.ok) return undefined
  return answer.value.channels.find(channel => channel.targetType === targetType && channel.targetId === targetId)
}

/**
 * Markup only. The sets of both services are in it and visible until wireBridgeSection, called
 * once this is in the dialog, hides the ones not chosen.
 */
export const bridgeSection = (label: string, channel: BridgeChannel | undefined): Markup => html`
  <div class="section field phone-field">
    <label for="bridge-type">${titled(label)}</label>
    <select id="bridge-type" name="bridgeType">
      <option value="">— 不启用 —</option>
      ${Object.entries(SERVICES).map(([type, { option }]) => html`<option value="${type}" ${type === channel?.type && 'selected'}>${option}</option>`)}
    </select>
    <div class="bridge-fields stack">${bridgeFieldsHtml(channel)}<span class="hint callback"></span></div>
    <div class="row">
      <button type="button" class="btn test-bridge">🔌 测试接入</button>
      <span class="hint grow bridge-result" role="status"></span>
    </div>
  </div>`

function bridgeFieldsHtml(channel: BridgeChannel | undefined): Markup {
  // Only the service that the channel uses has stored values. The other one's inputs start empty.
  const stored = (service: string): Record<string, string> => channel?.[service as BridgeType] ?? {}
  // The visible label is the part before the bracket: 'App ID（cli_xxx）' gives 'App ID', and
  // 'CorpID' stays whole. The full text becomes the placeholder.
  const sets = Object.entries(SERVICES).map(
    ([service, { hint, fields }]) => html`
      <div class="stack" data-service="${service}">
        <span class="hint">${hint}</span>
        <div class="pair">
          ${Object.entries(fields).map(
            ([key, placeholder]) => html`
              <label class="field">
                <span>${placeholder.split('（')[0]}</span>
                <input name="${key}" type="${key === 'appSecret' ? 'password' : 'text'}" value="${stored(service)[key] ?? ''}"
                  placeholder="${say(placeholder)}" autocomplete="off" spellcheck="false">
              </label>`,
          )}
        </div>
      </div>`,
  )
  return html`${sets}`
}

/**
 * The path ends in the channel's id, so there is no line to show before the channel has been
 * stored.
 */
const callbackLine = (type: string, id: string): Markup =>
  html`回调地址：${verbatim(`http://127.0.0.1:${BRIDGE_PORT}/bridge/${id}`)}（需经内网穿透转发）${
    type === 'feishu' && '；请在飞书选择「将事件发送至开发者服务器」，必须填写 Verification Token，不要启用 Encrypt Key'
  }`

const chosenIn = (mask: HTMLElement) => controlOf<HTMLSelectElement>(mask, 'bridgeType')

/** What was typed for one service is there again after a look at another. */
function showChosen(mask: HTMLElement, channel: BridgeChannel | undefined): void {
  const type = chosenIn(mask).value
  // Sets are hidden and not removed, which is what keeps the typed values. With no service chosen,
  // none matches and all are hidden.
  for (const fields of $$('[data-service]', mask)) fields.hidden = fields.dataset.service !== type
  const callback = $('.callback', mask)
  callback.hidden = !channel || !type
  if (channel && type) setMarkup(callback, callbackLine(type, channel.id))
}

/** Nothing where no service is chosen. */
function typedChannel(mask: HTMLElement, untouchedSecret: string): BridgeInput | undefined {
  const type = chosenIn(mask).value as BridgeType | ''
  if (!type) return undefined
  // Reads the inputs of the chosen service alone, so values typed for the other aren't sent. An
  // input that still holds the mask becomes `untouchedSecret`: the mask again for a test, an empty
  // string for saving.
  const values = $$<HTMLInputElement>(`[data-service=${type}] input`, mask).map(({ name, value }) => [
    name,
    value.trim() === SECRET_MASK ? untouchedSecret : value.trim(),
  ])
  // For wecom this gives { type: 'wecom', name: '企业微信接入', wecom: { … } }.
  return { type, name: SERVICES[type].name, [type]: Object.fromEntries(values) }
}

/** Answers the function that stores the channel as the form has it, and says whether that went well. */
export function wireBridgeSection(
  mask: HTMLElement,
  existing: BridgeChannel | undefined,
): (target: BridgeTarget) => Promise<boolean> {
  // Shared by the change listener and the returned function: a save puts the new channel here, a
  // removal clears it, and later saves and redraws go by it.
  let channel = existing
  showChosen(mask, channel)
  chosenIn(mask).addEventListener('change', () => showChosen(mask, channel))
  $('.test-bridge', mask).addEventListener('click', async () => {
    $('.bridge-result', mask).textContent = await test(typedChannel(mask, SECRET_MASK))
  })

  return async target => {
    // No service chosen means that a stored channel is to go. It is forgotten here afterwards, so
    // another save doesn't try to remove it again.
    const settings = typedChannel(mask, '')
    if (!settings) {
      if (channel) await API.bridgeRemove(channel.id)
      channel = undefined
      return true
    }
    // A masked token arrives here as an empty string, so an empty one is accepted when the stored
    // channel has a token. Otherwise nothing is saved.
    if (settings.feishu && !settings.feishu.verifyToken && !channel?.feishu?.verifyToken) {
      toast('飞书接入：请填写 Verification Token', 'error', 6000)
      return false
    }
    // The id of a known channel makes this an update. For a new one it is undefined.
    const answer = await API.bridgeSave({ ...settings, ...target, id: channel?.id })
    if (!answer.ok) toast(answer.error.message, 'error', 6000)
    // The editor may stay open and be saved again, which must not make a second channel.
    else channel ??= answer.value.channels.at(-1)
    return answer.ok
  }
}

/**
 * The text goes to the toast and, as the return value, to the line beside the button. Without a
 * service nothing is called. An empty message falls back to a fixed text.
 */
async function test(settings: BridgeInput | undefined): Promise<string> {
  if (!settings) {
    toast('请先选择接入渠道', 'warn')
    return '未启用'
  }
  const answer = await API.bridgeTest(settings)
  const result = answer.ok ? answer.value.msg || '配置有效' : answer.error.message || '失败'
  toast(result, answer.ok ? 'success' : 'error', answer.ok ? 5000 : 6000)
  return result
}
