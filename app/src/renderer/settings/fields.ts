/** The fields that 保存设置 sends. Each carries the name of its setting, and what an empty field stands for. */
import type { Settings } from '../../shared/settings'
import { html, type Markup, titled } from '../common'

type Known = Partial<Settings>

interface NumberField {
  name: keyof Settings
  label: string
  min: number
  max: number
  whenEmpty: number
  hint?: string
}

const numberField = (settings: Known, { name, label, min, max, whenEmpty, hint }: NumberField) => html`
  <label class="field line">
    <span>${titled(label)}</span>
    <input type="number" name="${name}" data-setting data-when-empty="${whenEmpty}" min="${min}" max="${max}"
      value="${(settings[name] as number) || whenEmpty}">
    ${hint && html`<span class="hint">${hint}</span>`}
  </label>`

const checkbox = (settings: Known, name: keyof Settings, label: string) => html`
  <label class="check">
    <input type="checkbox" name="${name}" data-setting ${settings[name] !== false && 'checked'}>
    <span>${label}</span>
  </label>`

const textField = (settings: Known, name: keyof Settings, label: string, placeholder = '', whenEmpty = '') => html`
  <label class="field">
    <span>${titled(label)}</span>
    <input name="${name}" data-setting data-when-empty="${whenEmpty}" data-i18n-ph="${placeholder}"
      value="${String(settings[name] ?? '').trim() || whenEmpty}">
  </label>`

export const generalFields = (settings: Known, isClient: boolean): Markup => html`
  ${checkbox(settings, 'kbEnabled', '默认启用知识库检索')}

  <section class="section">
    <h3>${titled('任务库瘦身/归档（长时间使用不膨胀、启动不卡）')}</h3>
    ${numberField(settings, {
      name: 'taskDetailKeepCount',
      label: '已完成任务完整过程正文保留条数（最近 N 条，超出只留摘要+成果路径）',
      min: 1,
      max: 500,
      whenEmpty: 30,
    })}
    ${numberField(settings, {
      name: 'taskDetailKeepDays',
      label: '已完成任务完整过程正文保留天数（N 天内保留，超出归档/丢弃）',
      min: 1,
      max: 3650,
      whenEmpty: 30,
    })}
    <p class="hint">任务完成后只保留「摘要 + 最终成果路径」进索引，过程步骤正文按上面策略分片保存、超出自动丢弃；索引轻量、点开任务才读详情，避免单个任务库文件越用越大导致启动卡顿。</p>
  </section>

  ${!isClient && backendFields(settings)}

  <section class="section">
    <h3>${titled('界面自定义（保存后立即生效）')}</h3>
    ${textField(settings, 'appTitle', '软件界面名称（留空 = 默认「Oltrane」）', 'settings.title.ph')}
    <div class="field">
      <label for="app-brand">${titled('标识名称或图片（留空 = 默认「📋」；图片建议 128×128 内）')}</label>
      <span class="with-button">
        <input id="app-brand" name="appBrand" data-setting data-i18n-ph="settings.brand.ph"
          value="${settings.appBrand?.trim()}">
        <button type="button" class="btn pick-brand">选择图片</button>
      </span>
      <span class="hint">替换界面左上角标识；填图片路径时软件启动自动读取显示。</span>
    </div>
    ${!isClient && textField(settings, 'skillMarketUrl', '技能市场网址（由平台后台配置注入）', 'settings.market.ph')}
  </section>

  <section class="section">
    <h3>云服务与手机远程控制</h3>
    ${textField(settings, 'cloudServerUrl', '云服务地址')}
    <label class="field">
      <span>远程控制凭证</span>
      <input type="password" name="remoteToken" data-setting autocomplete="off" value="${settings.remoteToken}">
    </label>
  </section>`

const backendFields = (settings: Known) => html`
  <section class="section">
    <h3>${titled('后台连接（开发版功能，客户版不提供）')}</h3>
    <label class="field">
      <span>后台模式</span>
      <select name="backendMode" data-setting>
        <option value="managed">托管（软件自动启动本机平台后台）</option>
        <option value="external" ${settings.backendMode === 'external' && 'selected'}>外部（连接已启动的后台）</option>
      </select>
    </label>
    ${numberField(settings, {
      name: 'backendPort',
      label: '后台端口（127.0.0.1:端口）',
      min: 1,
      max: 65535,
      whenEmpty: 3210,
    })}
    ${textField(settings, 'dshCommand', 'dsh 命令（托管模式）', '', 'dsh')}
    ${textField(settings, 'dshHome', '平台后台数据目录（选填，默认 ~/.dsh）', 'settings.home.ph')}
    ${checkbox(settings, 'autoStartBackend', '启动软件时自动启动后台')}
  </section>`

export const tokenFields = (settings: Known): Markup => html`
  <section class="section" id="token-saving" tabindex="-1">
    <h3>${titled('省 token（高级）')}</h3>
    <p class="hint">提示词重排无需设置，始终生效：稳定的内容在前（角色、工具说明、技能全文、输出规则），变化的内容在后（执行记忆、主文档摘要、知识库片段）。模型侧的提示词缓存按最长公共前缀命中，后续各轮各步都能命中技能全文（约 3 千 token）。下面三项靠“少给模型看”来省 token，可能因此多跑几轮。</p>
    ${numberField(settings, {
      name: 'toolResultMaxChars',
      label: '工具结果写回上下文的最大字符数（默认 3000；800~20000）',
      min: 800,
      max: 20_000,
      whenEmpty: 3000,
      hint: '超长的结果保留开头 60% 和结尾 40%：报错堆栈、退出码、写入确认通常都在结尾。',
    })}
    ${numberField(settings, {
      name: 'maxToolRounds',
      label: '单步工具调用轮数上限（默认 30；1~200）',
      min: 1,
      max: 200,
      whenEmpty: 30,
      hint: '调小可避免长循环空转烧 token，但复杂技能步骤可能需要更多轮；到上限后软件会自动续接一段（默认最多 3 次）。',
    })}
    ${numberField(settings, {
      name: 'toolResultCompactAfter',
      label: '旧工具结果折叠阈值（0 = 关闭；建议仅在长循环失控时开启）',
      min: 0,
      max: 100,
      whenEmpty: 0,
      hint: '开启后，超过该轮数时较早的工具结果会换成一行摘要（最近 6 条原样保留）。注意：模型可能因此看不到早前读到的内容而重复运行脚本，有副作用的脚本（如录屏）可能被重复执行，故默认关闭。',
    })}
  </section>`
