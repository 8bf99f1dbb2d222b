/** The settings that all bases share: which model makes their vectors, and what is shared with other machines. */
import { MAX_VECTOR_CHUNKS } from '../../../shared/knowledge/documents'
import type { Settings } from '../../../shared/settings'
import {
  $,
  $$,
  API,
  apiPickFolder,
  fillIn,
  forgetEdits,
  html,
  noteEdit,
  showChosen,
  state,
  titled,
  toast,
  whileBusy,
} from '../../common'

/**
 * Reads the fields of two sections and stores them as settings. Each field bears the name of its
 * setting, so a value is looked up by the same key under which it is saved. Both sections save
 * through one function, which replaces state.settings with the backend's answer and returns a
 * message only on failure. Each sends just its own settings, so saving one section leaves unsaved
 * entries in the other alone.
 */
const entered = (section: HTMLElement, name: keyof Settings) =>
  $<HTMLInputElement>(`[name=${name}]`, section).value.trim()

/** Answers the reason of a failure. */
async function saveSettings(section: HTMLElement, patch: Partial<Settings>): Promise<string | undefined> {
  // The patch holds only what changes, but the answer is the whole of the settings and replaces
  // the old state.
  const answer = await API.settingsSet(patch)
  if (!answer.ok) return answer.error.message
  state.settings = answer.value
  // Only after a success. A failed save leaves the edits noted as unsaved.
  forgetEdits(section)
  return undefined
}

export const modelSection = () => html`
  <section class="section kb-model">
    <h3>向量模型</h3>
    <div class="row"><div class="segment">
      <button type="button" value="local">本机内置（bge-small-zh）</button>
      <button type="button" value="openai">外部 OpenAI 兼容</button>
    </div></div>
    <div class="stack endpoint">
      <label class="field"><span>${titled('接口地址（baseURL）')}</span>
        <input name="vectorBaseURL" value="${state.settings?.vectorBaseURL}" placeholder="https://api.example.com/v1">
      </label>
      <label class="field"><span>API 密钥</span>
        <input name="vectorApiKey" type="password" autocomplete="off" value="${state.settings?.vectorApiKey}" placeholder="sk-…">
      </label>
      <label class="field"><span>${titled('向量模型名（embedding 模型，走 /embeddings）')}</span>
        <input name="vectorModel" value="${state.settings?.vectorModel}" placeholder="BAAI/bge-m3">
      </label>
    </div>
    <div role="status" hidden></div>
    <div class="row form-end">
      <button type="button" class="btn test">测试连接</button>
      <button type="button" class="btn main">保存向量设置</button>
    </div>
  </section>`

/**
 * Wires the section once it stands in the page. The chosen mode is kept here in a variable,
 * because the two choices are buttons and no field holds it.
 */
export function watchModel(section: HTMLElement): void {
  const saveButton = $<HTMLButtonElement>('.btn.main', section)
  const testButton = $<HTMLButtonElement>('.btn.test', section)
  const choices = $$<HTMLButtonElement>('.segment button', section)
  let vectorMode = ''
  // Sets the mode, the marked button and the visibility of the endpoint's fields together, so they
  // can't drift apart.
  const choose = (mode: string) => {
    vectorMode = mode
    for (const choice of choices) showChosen(choice, choice.value === mode)
    $('.endpoint', section).hidden = mode !== 'openai'
  }
  // Not the say that the neighbouring files import from common: this one writes into the section's
  // status line. It replaces the whole class, so the tone of the last message goes with it.
  const say = (textContent: string, tone = '') =>
    void Object.assign($('[role=status]', section), { textContent, className: `hint ${tone}`, hidden: false })
  // The endpoint's values are included in local mode too, so its hidden fields are still saved and
  // are there again after switching back.
  const chosen = () => ({
    vectorMode,
    vectorBaseURL: entered(section, 'vectorBaseURL'),
    vectorApiKey: entered(section, 'vectorApiKey'),
    vectorModel: entered(section, 'vectorModel'),
  })

  async function save(): Promise<void> {
    const { vectorBaseURL, vectorModel } = chosen()
    // Only the external mode needs an address and a model name. The key may stay empty.
    if (vectorMode === 'openai' && !(vectorBaseURL && vectorModel)) return say('请填写接口地址与向量模型名', 'bad')
    const failure = await saveSettings(section, chosen())
    say(failure ?? '✅ 已保存。切换向量模型后需对知识库「重扫重建」重新编码。', failure ? 'bad' : 'good')
  }

  async function test(): Promise<void> {
    say('正在测试向量接口…', 'busy')
    // The test call takes no values of its own, so what was entered must be stored first. It stays
    // stored even if the connection then fails.
    const failure = await saveSettings(section, chosen())
    if (failure) return say(failure, 'bad')
    const answer = await API.kbVectorTest()
    if (!answer.ok) return say(`连接失败：${answer.error.message}`, 'bad')
    const { model, dim, backend } = answer.value
    say(`✅ 连接成功：${model}（${dim} 维，${backend === 'openai' ? '外部接口' : '本机内置'}）`, 'good')
  }

  // Any stored mode other than openai, or none, counts as local. Set here without noting an edit,
  // since opening the dialog changes nothing.
  choose(state.settings?.vectorMode === 'openai' ? 'openai' : 'local')
  for (const choice of choices)
    choice.addEventListener('click', () => {
      choose(choice.value)
      // Pressing a button changes no field, so the choice has to be noted as an edit by hand.
      noteEdit(choice)
    })
  saveButton.addEventListener('click', () => whileBusy(saveButton, save))
  // Both buttons are busy during a test because it saves as well, and a second save should not run
  // beside it.
  testButton.addEventListener('click', () => whileBusy(testButton, () => whileBusy(saveButton, test)))
}

/**
 * Each backslash is doubled only in the source: the field shows Z:\kb-cache and
 * \\server\share\kb-cache.
 */
const CACHE_EXAMPLES = 'Z:\\kb-cache   |   \\\\server\\share\\kb-cache'

/**
 * A stored limit of 0 or none shows the default limit in its field.
 */
export const sharingSection = () => html`
  <section class="section kb-sharing">
    <h3>${titled('内网共享知识库（可选）')}</h3>
    <div class="field">
      <label for="kb-cache">${titled('索引/向量缓存目录（留空=本机默认；可填内网公共盘路径实现多机共享缓存，避免每台重复建索引）')}</label>
      <div class="with-button">
        <input id="kb-cache" name="kbCacheDir" value="${state.settings?.kbCacheDir}"
          placeholder="${CACHE_EXAMPLES}">
        <button type="button" class="btn pick">选择文件夹</button>
      </div>
    </div>
    <label class="field">
      <span>${titled('远程知识库检索服务地址（留空=本机检索；填内网公共服务器地址则走 HTTP 共享检索，服务器建一次索引/向量）')}</span>
      <input name="kbRemoteSearchUrl" value="${state.settings?.kbRemoteSearchUrl}" placeholder="http://192.168.1.100:4800">
    </label>
    <label class="field">
      <span>${titled('向量切块上限（默认 60000；超过则向量自动降级为关键词检索。调大需更多内存，如 10 万块约需 200MB+）')}</span>
      <input name="kbMaxVectorChunks" type="number" min="1000" max="1000000" step="1000"
        value="${state.settings?.kbMaxVectorChunks || MAX_VECTOR_CHUNKS}">
    </label>
    <div class="hint">缓存目录改为公共盘后，多台客户机可复用同一份索引/向量（已加文件锁防并发写冲突），但需重启软件生效。</div>
    <div class="row form-end"><button type="button" class="btn main">保存共享设置</button></div>
  </section>`

export function watchSharing(section: HTMLElement): void {
  $('.pick', section).addEventListener('click', async () => {
    fillIn($('[name=kbCacheDir]', section), await apiPickFolder('选择缓存目录（可指向内网公共盘）'))
  })
  $('.main', section).addEventListener('click', async () => {
    // An emptied limit becomes 0 and then the default, as does anything that is no number; 2500.7
    // is cut to 2500. The two texts may be empty, which stands for the local default.
    const failure = await saveSettings(section, {
      kbCacheDir: entered(section, 'kbCacheDir'),
      kbRemoteSearchUrl: entered(section, 'kbRemoteSearchUrl'),
      kbMaxVectorChunks: Math.trunc(Number(entered(section, 'kbMaxVectorChunks'))) || MAX_VECTOR_CHUNKS,
    })
    toast(failure ?? '共享设置已保存（缓存目录改动需重启软件生效）', failure ? 'error' : 'success')
  })
}
