/** What the dialog of picture and video models shows. Fields of the template bear the names of its members. */
import { mediaLabel, type VideoModelConfig, type VideoModelsView } from '../../../shared/connections/media'
import { actsOn, bracketed, field, html, type Markup, nameOption, say, titled } from '../../common'

/**
 * Builds the dialog's markup and holds no state. `body` is drawn once, with the list, the model
 * selects and several hints left empty; `rows` and `options` fill the list and the bench's select
 * whenever the connections change, and `ConnectionForm` fills the rest. The other modules find
 * elements by the `vm-` ids and the `name` attributes given here, so renaming one means changing
 * it there too.
 */
const VM_TPL_PLACEHOLDERS =
  '{{model}} {{prompt}} {{imageUrl}} {{imageB64}} {{imageBase64}} {{images}} {{videos}} {{content}} {{durationNum}} {{durationStr}} {{size}} {{aspect}} {{n}} {{extra}}'

/**
 * The id gets its prefix here and may differ from the name: `key` and `apiKey` give `vm-key` for
 * labels and `apiKey` for the form's lookup. The hint is repeated as a title because a placeholder
 * vanishes once something is typed. `label` is a place for a further attribute.
 */
const input = (id: string, name: string, hint: string, type = 'text', label?: Markup) =>
  html`<input id="vm-${id}" name="${name}" type="${type}" class="input" placeholder="${say(hint)}" title="${say(hint)}" ${label}>`

/** In a row whose label belongs to its first field. */
const furtherInput = (id: string, name: string, hint: string) =>
  input(id, name, hint, 'text', html`aria-label="${say(hint)}"`)

/**
 * The hint does not go through `say` as it does in `input`: both callers pass a JSON sample, not
 * words.
 */
const area = (id: string, name: string, hint: string) =>
  html`<textarea id="vm-${id}" name="${name}" class="code" rows="3" placeholder="${hint}"></textarea>`

/**
 * The bench takes no connections, since its select is filled by the function that `wireBench`
 * returns.
 */
export const body = (view: VideoModelsView): Markup => html`
  <section class="section">
    <h3>已连接的模型</h3>
    <div class="list" id="vm-list"></div>
  </section>
  ${form(view)}
  ${bench()}`

/**
 * The notice and the cards exclude each other: an empty list maps to no card.
 */
export const rows = (configs: readonly VideoModelConfig[]): Markup => html`
  ${configs.length === 0 && html`<div class="empty">尚未连接模型。先在下面选一个服务商，填密钥，点「保存」即可。</div>`}
  ${configs.map(row)}`

/**
 * The empty value of the notice matches no connection's id, so a press on the bench finds no model
 * and asks for one. When `chosen` is null no option is marked, and the browser selects the first.
 */
export const options = (configs: readonly VideoModelConfig[], chosen: string | null): Markup => html`
  ${configs.length === 0 && html`<option value="">⚠️ 尚未连接模型（请先在下方「新增连接」）</option>`}
  ${configs.map(({ id, kind, name, model }) =>
    nameOption(id, `${say(mediaLabel(kind))} ${name}${bracketed(model)}`, id === chosen),
  )}`

/**
 * `actsOn` ties the card to its connection, and the list's click handler gets the id back through
 * `pressed`. The part for the secret key is left out when there is none.
 */
const row = ({ id, name, kind, providerLabel, model, baseURL, apiKey, secretKey }: VideoModelConfig) => html`
  <div class="card with-actions" ${actsOn(id, name)}>
    <div class="card-title">
      <span class="tag">${mediaLabel(kind)}</span>
      <span class="clamp" translate="no" title="${name}">${name}</span>
      <small>· ${providerLabel}</small>
    </div>
    <div class="card-text clamp" translate="no">${model}｜${baseURL}｜Key: ${apiKey}${secretKey && `｜SK: ${secretKey}`}</div>
    <div class="row">
      <button type="button" class="btn small danger" data-do="remove">删除</button>
    </div>
  </div>`

/**
 * Each `name` has to match what `ConnectionForm` looks up: the template's members, the parameters
 * and the connection's own fields. The preset select, the hint on credentials and the notes start
 * empty and are filled by `applyProvider`. The buttons other than the save button carry
 * `type="button"`, without which a press would submit the form. The name's hint is empty because
 * its placeholder depends on the provider.
 */
const form = ({ providers, authModes }: VideoModelsView) => html`
  <form class="section" novalidate autocomplete="off">
    <h3><label for="vm-provider">➕ 新增模型连接</label></h3>
    <div class="list">
      <select id="vm-provider" name="provider" class="input">${providers.map(({ id, label }) => html`<option value="${id}">${label}</option>`)}</select>
      <p class="hint" id="vm-cred-hint"></p>
    </div>
    <div class="pair">
      ${field('名称（自己认得就行）', input('name', 'name', ''))}
      ${field(
        '模型类型',
        html`<select id="vm-kind" name="kind">${['video', 'image'].map(kind => html`<option value="${kind}">${mediaLabel(kind)}</option>`)}</select>`,
      )}
    </div>
    <div class="field">
      <label for="vm-model">模型 ID</label>
      <div class="pair">
        <select id="vm-preset" name="preset" aria-label="${say('— 选择预设模型 —')}"></select>
        ${input('model', 'model', '如 kling-v2-1 / wan2.2-t2v-plus / gen4_turbo')}
      </div>
      <span class="hint">预设只是方便你少打字；模型 ID 以官方文档为准，也可以直接手填或粘贴中转平台给你的名字。</span>
    </div>
    <div class="pair">
      ${field('API-Key（编辑时留空=沿用已保存）', input('key', 'apiKey', '', 'password'))}
      ${field('SecretKey（可灵 AK/SK 签名用）', input('secret', 'secretKey', 'SecretKey（SK；只有 API Key 时留空）', 'password'))}
    </div>
    ${field(
      '接口地址（baseURL）',
      html`${input('base', 'baseURL', '')}
        <span class="hint">选服务商后会自动填官方地址（火山方舟填完整的「建任务」地址，其它厂商填官方域名）；走中转/代理时改成代理地址即可。</span>`,
    )}
    <div class="field">
      <label for="vm-duration">${titled('生成参数默认值（可留空）')}</label>
      <div class="with-button">
        ${input('duration', 'duration', '时长（秒）')}
        ${furtherInput('size', 'size', '分辨率/尺寸（如 1280*720、720p、2K）')}
        ${furtherInput('aspect', 'aspect', '画幅（如 16:9、1280:720）')}
      </div>
    </div>
    <div class="row form-end">
      <button type="button" id="vm-fetch" class="btn"
        title="${say('用当前 API-Key 拉取火山方舟里你账号可用的模型 ID（带确切后缀），再选就不会 404')}">🔎 拉取可用模型</button>
      <button type="button" id="vm-test" class="btn">🔌 测试连接</button>
      <button type="button" id="vm-restore" class="btn"
        title="${say('把「高级：接口细节」里被改过的地址/模板改回该服务商的预设值（名称、密钥、地址不动）')}">↺ 恢复预设默认</button>
      <button type="button" id="vm-reset" class="btn">重置</button>
      <button type="submit" id="vm-save" class="btn main">保存</button>
    </div>
    <div id="vm-remote-list" class="row"></div>
    <div id="vm-notes" class="hint"></div>
    ${details(authModes)}
  </form>`

/**
 * Folded fields are still part of the form, so their values are read and saved even if the user
 * never opens this. The ids of `authModes` are the values that a preset's `auth` has to match to
 * be selected. The two JSON tables fit single-line inputs, as the form writes them without line
 * breaks.
 */
const details = (authModes: VideoModelsView['authModes']) => html`
  <details class="fold">
    <summary>高级：接口细节（一般不用动，对不上字段时按官方文档改）</summary>
    <div class="stack">
      ${field(
        '鉴权方式',
        html`<select id="vm-auth" name="auth">${authModes.map(({ id, label }) => html`<option value="${id}">${label}</option>`)}</select>`,
      )}
      ${field('附加请求头（JSON，可留空）', input('extra-headers', 'extraHeaders', '{"X-自定义头":"值"}'))}
      <div class="pair">
        ${field('建任务地址', input('create', 'createUrl', '/v1/videos/text2video 或完整 http 地址'))}
        ${field('图生建任务地址（留空=用上面那个）', input('create-img', 'createUrlImage', '/v1/videos/image2video'))}
        ${field('查任务地址（用 {id} 代表任务号）', input('query', 'queryUrl', '/v1/videos/text2video/{id}'))}
        ${field('图生查任务地址（留空=用上面那个）', input('query-img', 'queryUrlImage', '/v1/videos/image2video/{id}'))}
      </div>
      ${field('文生请求体模板（JSON）', area('body', 'body', '{"model": {{model}}, "prompt": {{prompt}}}'))}
      ${field(
        '图生请求体模板（JSON，留空=用上面那个）',
        area('body-img', 'bodyImage', '{"model": {{model}}, "prompt": {{prompt}}, "image": {{imageB64}}}'),
      )}
      <div class="field">
        <label for="vm-p-id">${titled('结果字段路径（点号取层级，数组用下标）')}</label>
        <div class="pair">
          ${input('p-id', 'taskIdPath', '任务ID：id / data.task_id')}
          ${furtherInput('p-status', 'statusPath', '状态：status / output.task_status')}
          ${furtherInput('p-video', 'videoUrlPath', '视频：content.video_url')}
          ${furtherInput('p-image', 'imageUrlPath', '图片：content.image_url')}
          ${furtherInput('p-error', 'errorPath', '错误：error.message')}
        </div>
      </div>
      ${field('状态映射（JSON，各家状态→统一状态）', input('status-map', 'statusMap', '{"SUCCEEDED":"succeeded","RUNNING":"running"}'))}
      <label class="check">
        <input type="checkbox" id="vm-dl-auth" name="downloadNeedsAuth"><span>下载结果文件要带鉴权头（Google 系需要）</span>
      </label>
      <p class="hint">可用占位符：<code>${VM_TPL_PLACEHOLDERS}</code>。占位符不要加引号（写成 <code>"prompt": {{prompt}}</code>）。</p>
    </div>
  </details>`

/**
 * Stands outside the form, so its fields take no part in saving a connection; `run` reads them by
 * id. The button has no text of its own until `wireBench`'s refresher names it after the kind of
 * the chosen model. `role="status"` lets screen readers announce the progress written there.
 */
const bench = () => html`
  <section class="section">
    ${field(
      '选择生成模型',
      html`
        <select id="vm-gen-model"></select>
        <span class="hint" id="vm-gen-hint"></span>`,
    )}
    ${field(
      '描述（提示词）',
      html`<textarea id="vm-prompt" rows="3"
        placeholder="${say('生图：如「一只赛博朋克风格的机械猫，霓虹蓝紫色」；生视频：如「航拍视角的城市夜景，镜头缓缓推进…」')}"></textarea>`,
    )}
    ${field('参考图 URL（可选；留空=文生图/文生视频）', input('img', 'imageUrl', 'https://…（图生图/图生视频时填写参考图地址）'))}
    <div class="row">
      <span id="vm-gen-status" class="hint clip grow" role="status"></span>
      <button type="button" id="vm-gen" class="btn main"></button>
    </div>
    <div id="vm-gen-result" class="stack"></div>
  </section>`
