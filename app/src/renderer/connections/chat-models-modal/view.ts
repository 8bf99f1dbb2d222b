/** What the chat-model dialog shows. */
import type { ModelConfig, ModelList } from '../../../shared/connections/chat-models'
import { MAX_CONTEXT_WINDOW, ZHIPU_API_CODING, ZHIPU_API_PAAS } from '../../../shared/connections/providers'
import { actsOn, html, type Markup, titled } from '../../common'
import { PROVIDERS, presetsFor } from './presets'

/**
 * Builds the form and, below it, the list of saved models. With isClient true the routed option is
 * missing and presetsFor drops the preset that needs it, so both places have to agree. The list
 * sits in an element with an id of its own and comes from rows, which is exported too, so it can
 * be drawn again without touching what was typed into the form. PROVIDERS feeds a datalist, which
 * suggests ids but lets others be entered.
 */
export const body = (isClient: boolean, models: ModelList): Markup => html`
  <form class="stack" novalidate autocomplete="off">
    <p class="hint">${
      isClient
        ? '新增 / 编辑模型配置（本软件直连模型官方接口；接口地址与密钥仅保存在本机，可离线使用）'
        : '新增 / 编辑模型配置（后台已连接的模型会自动显示并默认激活；新增模型可选“独立直连”直接连接官方接口）'
    }</p>
    <div class="pair">
      <label class="field"><span>配置名称</span><input name="name" data-i18n-ph="models.name.ph"></label>
      <label class="field">
        <span>连接方式</span>
        <select name="kind">
          <option value="standalone">${isClient ? '独立直连（官方接口，密钥存本机）' : '独立直连（官方接口，与后台无关）'}</option>
          ${!isClient && html`<option value="routed">后台同步（写入平台后台）</option>`}
        </select>
      </label>
    </div>
    <label class="field">
      <span>快速预设</span>
      <select name="preset">
        <option value="">快速预设（可选：自动填好接口地址与模型）…</option>
        ${presetsFor(isClient).map(({ key, label }) => html`<option value="${key}">${label}</option>`)}
      </select>
    </label>
    <div class="pair">
      <label class="field">
        <span>供应商</span>
        <input name="provider" list="model-providers" data-i18n-ph="models.provider.ph">
        <datalist id="model-providers">
          ${PROVIDERS.map(([id, label]) => html`<option value="${id}">${label}</option>`)}
        </datalist>
      </label>
      <label class="field"><span>模型名称</span><input name="model" data-i18n-ph="models.model.ph"></label>
    </div>
    <label class="field"><span>接口地址</span><input name="baseURL" data-i18n-ph="models.address.ph"></label>
    <div class="field">
      <label for="model-key">API 密钥</label>
      <span class="with-button">
        <input id="model-key" name="apiKey" type="password" autocomplete="new-password" data-i18n-ph="models.key.ph">
        <button type="button" class="btn test">连接测试</button>
      </span>
    </div>
    <label class="field">
      <span>上下文窗口</span>
      <input name="contextWindow" type="number" min="0" max="${MAX_CONTEXT_WINDOW}" step="1000"
        data-i18n-ph="models.context.ph">
      <span class="hint">上下文窗口：决定软件每次能给该模型发多少内容。<strong>本地部署或小窗口模型（32K / 37K / 64K）务必填真实值</strong>，否则软件按 128K 备料，长任务会直接报「HTTP 400 上下文超限」。 留空也可以：软件第一次收到接口的窗口报错时会自动识别并记住该模型的真实窗口。</span>
    </label>
    <p class="notice">
      ${
        isClient
          ? '当前为【客户版】：仅支持【独立直连】模型 —— 填写模型官方接口地址（baseURL）与密钥后，本软件直接调用其 OpenAI 兼容接口完成任务（接口地址与密钥仅保存在本机，不经过任何后台，可离线使用）。'
          : '选择【独立直连】：模型（如 GLM）直接调用其官方 OpenAI 兼容接口完成任务，与平台后台大模型设置无关联；填写官方接口地址、密钥与模型名称即可，可配合技能/知识库直接使用。'
      }<br>
      智谱 GLM 两种地址：<strong>编码套餐</strong> ${ZHIPU_API_CODING}（模型 glm-4.7 / glm-5.2 / glm-5.1 / glm-5-turbo / glm-4.5-air），<strong>普通按量</strong> ${ZHIPU_API_PAAS}（模型 glm-4.5 等）；两种地址的密钥不可混用。
    </p>
    <div class="form-end">
      <p class="hint result" role="status"></p>
      <div class="row">
        <button type="button" class="btn reset">重置表单</button>
        <button type="submit" class="btn main">保存配置</button>
      </div>
    </div>
  </form>
  <section class="section">
    <h3>${titled('已保存的配置（点击激活）')}</h3>
    <div class="list" id="saved-models">${rows(models)}</div>
  </section>`

/**
 * The active card is found by comparing ids. If activeId matches no configuration, no card is
 * marked, and the list is still shown. An empty list gives a hint in place of cards.
 */
export const rows = ({ configs, activeId }: ModelList): Markup =>
  configs.length === 0
    ? html`<div class="empty">暂无模型配置（可点击上方“保存配置”新增）</div>`
    : html`${configs.map(config => row(config, config.id === activeId))}`

/**
 * One card. The name is itself a button that reports through aria-pressed whether this model is
 * active, while edit and remove carry a data-do value for the click handler. The id and name that
 * such a handler needs are put on the card by actsOn.
 */
function row(config: ModelConfig, isActive: boolean): Markup {
  const { id, name, provider, model, baseURL, apiKey, contextWindow } = config
  // Conditions that don't hold leave a falsy entry, which the template skips, so the remaining
  // tags keep this order. The window is divided by 1000, not 1024: 32_768 becomes 33K and 128_000
  // becomes 128K. A window of 0 means that none is known and gives no tag; comparing with 0 first
  // keeps a bare 0 from being printed.
  const tags = [
    isActive && '激活',
    config.standalone && '独立直连',
    config.fromHarness && '后台已有',
    config.keyConfigured && '密钥已配置',
    contextWindow > 0 && `上下文 ${Math.round(contextWindow / 1000)}K`,
  ]
  // Empty parts are dropped before joining, so no stray slashes appear: provider ollama, model
  // qwen2.5:7b and no address give "ollama / qwen2.5:7b".
  const address = [provider, model, baseURL].filter(Boolean).join(' / ')
  // The visible line may be cut off by its clamp, so the title repeats the address in full.
  // aria-pressed needs the words true and false, hence String(isActive); a bare false would not do
  // as its value. The translate="no" parts are the user's own text and must not be translated.
  return html`
    <div class="card link with-actions ${isActive && 'on'}" ${actsOn(id, name)}>
      <div class="card-title">
        <button type="button" class="bare clamp cover" aria-pressed="${String(isActive)}" translate="no">${name}</button>
        ${tags.map(tag => tag && html`<span class="tag">${tag}</span>`)}
      </div>
      <div class="card-text clamp" translate="no" title="${address}">${address} / Key: ${apiKey}</div>
      <div class="row">
        <button type="button" class="btn small" data-do="edit">编辑</button>
        <button type="button" class="btn small danger" data-do="remove">删除</button>
      </div>
    </div>`
}
