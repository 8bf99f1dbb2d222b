/** What an extraction is started with: documents, a model, the relations that it may use, and pasted text. */

import { $ } from '../../../drawing/dom'
import { html, setMarkup, verbatim } from '../../../drawing/html'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { DocumentPreview, Relation } from '../../../shared/knowledge/triples'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { say } from '../../common/say'
import { control, heading, onPress } from './parts'
import { answerOf, complain, whileCurrent } from './state'

/** Read once, and the user's choice stays for as long as the page does. */
export const dictionary = { relations: [] as Relation[], enabled: [] as string[] }

/**
 * Answers from the loaded dictionary, so before `ensureDict` has filled it, or for a word that
 * isn't in it, the result is false.
 */
export const isLitRelation = (predicate: string): boolean =>
  dictionary.relations.some(({ key, lit }) => lit && key === predicate)

/**
 * Has to be in the pane before `extractionChoices` is called, which looks up its controls at once.
 * The model list and the relations start empty and are filled by `load`.
 */
export const choicesView = () => html`
  <section class="section">
    ${heading('① 选文件', '（规范 / 施工方案 / 清单 / 表格，可多选：PDF、Word、Excel、txt、md、csv）')}
    <div class="row">${button('pick', '选择文件…', 'main')}${button('unpick', '清空已选')}<span class="hint grow tv-files"></span></div>
    <div class="hint warn tv-warnings"></div>
  </section>
  <section class="section">
    ${heading('② 选模型 + 启用关系', '（模型只能从勾选的关系里取词，不会自造关系）')}
    <div class="row" data-passing>
      <select class="input grow" name="model" translate="no" aria-label="${say('模型')}"></select>
      <label class="row">每段最多
        <input class="input tv-number" name="most" type="number" value="30" min="5" max="80" title="${say('每段最多抽取条数')}">
      </label>
      ${button('all', '全选')}${button('none', '全不选')}
    </div>
    <div class="row tv-relations" data-passing></div>
  </section>
  <section class="section">
    ${heading('③ 也可以直接粘贴文字', '（扫描件、老 .doc、图片型 PDF 走这里最稳）')}
    <textarea class="input" name="text" rows="5" placeholder="${say('把规范条文或方案段落粘贴到这里，与上面的文件可以一起用')}"></textarea>
  </section>`

/** Triples keep the Chinese word, so English mode shows its meaning beside it. */
const chip = ({ key, desc, lit }: Relation) => html`
  <label class="chip check" title="${say(desc)}">
    <input type="checkbox" value="${key}" ${dictionary.enabled.includes(key) && 'checked'}>
    <span>${verbatim(key)}${say(key) !== key && ` ${say(key)}`}${lit && '（值）'}</span>
  </label>`

function modelOption({ id, name, model, fromHarness, keyConfigured, apiKey }: ModelConfig) {
  // The mark speaks of the backend's keys only; a standalone connection holds its own.
  const lacksKey = keyConfigured === false && !apiKey
  // The order matters: a model of the platform gets its own remark even if `lacksKey` holds. Only
  // a `keyConfigured` of exactly false counts as lacking, so a model that says nothing about its
  // key gets no remark.
  const remark = fromHarness ? '（平台内置，无需填 Key）' : lacksKey ? '（未填密钥，可能无法调用）' : ''
  return html`<option value="${id}">${name || model}${say(remark)}</option>`
}

/**
 * The separator goes before every file but the first, and the sizes are left out when `chars` is
 * 0. Two files could read `a.pdf（1200 字 / 约 3 段）；b.docx`.
 */
const fileNote = ({ name, chars, chunks }: DocumentPreview, index: number) =>
  html`${index > 0 && '；'}${verbatim(name)}${chars > 0 && `（${chars} 字 / 约 ${chunks} 段）`}`

export function extractionChoices(pane: HTMLElement) {
  const model = control('model', pane)
  const chips = $('.tv-relations', pane)
  let files: DocumentPreview[] = []
  /** Long documents take a while. */
  let reading: Promise<void> | undefined

  // Both picking and clearing go through here, so the names and warnings on screen keep up with
  // `files`.
  function setFiles(chosen: DocumentPreview[]): void {
    files = chosen
    renderExtractFiles()
  }

  function renderExtractFiles(): void {
    setMarkup($('.tv-files', pane), html`${files.length > 0 ? files.map(fileNote) : '未选择文件'}`)
    const warnings = files.map(({ name, warn }) => warn && html`<div>${verbatim(name)}：${warn}</div>`)
    setMarkup($('.tv-warnings', pane), html`${warnings}`)
  }

  // Replaces the whole set and redraws the chips, whose ticks come from `dictionary.enabled`. A
  // single tick takes the shorter way through the `change` listener.
  function enable(keys: string[]): void {
    dictionary.enabled = keys
    renderDictChips()
  }

  function renderDictChips(): void {
    const { relations } = dictionary
    setMarkup(
      chips,
      relations.length > 0 ? html`${relations.map(chip)}` : html`<span class="hint">（关系词典加载中…）</span>`,
    )
  }

  const enableAll = () => enable(dictionary.relations.map(({ key }) => key))

  // The dictionary lives in the module, so a second opening returns at the first line and leaves
  // the user's ticks alone. After a failed read the list stays empty, so the next `load` asks
  // again. All relations are enabled after the first successful read.
  async function ensureDict(): Promise<void> {
    if (dictionary.relations.length > 0) return
    dictionary.relations = (await answerOf(API.tvDict(), '读取关系词典失败'))?.relations ?? []
    enableAll()
  }

  // A failed answer is treated like an empty list: the select then holds one option with an empty
  // value, which `request` refuses.
  async function ensureModels(): Promise<void> {
    const answer = await API.modelList()
    const { configs, activeId } = answer.ok ? answer.value : { configs: [], activeId: null }
    // Must run before the options are replaced, because that loses `model.value`. The user's
    // choice goes first, then the active model, each only if it is still in the list. With the
    // choice `b`, the active model `c` and the models `a` and `c`, the result is `c`.
    const chosen = [model.value, activeId].find(wanted => configs.some(({ id }) => id === wanted))
    const none = html`<option value="">${say('（未配置模型，请先到「设置 → 模型」里加一个）')}</option>`
    setMarkup(model, configs.length > 0 ? html`${configs.map(modelOption)}` : none)
    if (chosen) model.value = chosen
  }

  // Reads the files one after another, so they keep the order of picking and each name appears as
  // soon as it is ready. They are added to those chosen before. A file that can't be read is
  // reported and the loop goes on, but an empty result of `whileCurrent` ends it.
  async function pickExtractFiles(): Promise<void> {
    const picked = await whileCurrent(answerOf(API.tvExtractPick(), '选择文件失败'))
    for (const path of picked?.files ?? []) {
      const preview = await whileCurrent(API.tvExtractPreview(path))
      if (!preview) return
      if (preview.ok) setFiles([...files, preview.value])
      else complain(html`${verbatim(path)}：${preview.error.message || '读取失败'}`)
    }
  }

  // Listens on the container, so it goes on working after the chips are redrawn. The key is taken
  // out before it may be added, which keeps it from appearing twice; a key ticked again moves to
  // the end. No redraw is needed, as the browser has already changed the box.
  chips.addEventListener('change', event => {
    const { value, checked } = event.target as HTMLInputElement
    dictionary.enabled = [...dictionary.enabled.filter(key => key !== value), ...(checked ? [value] : [])]
  })
  // Keeps the promise so that `request` can wait for files that are still being read.
  const pick = () => {
    reading = pickExtractFiles()
  }
  onPress(pane, { pick, unpick: () => setFiles([]), all: enableAll, none: () => enable([]) })
  renderExtractFiles()
  renderDictChips()

  return {
    // Neither needs the other, so they run side by side. The caller waits for both.
    load: () => Promise.all([ensureDict(), ensureModels()]),
    forgetFiles: () => setFiles([]),
    /** Nothing while something is missing, which the user is told. */
    async request() {
      // A start pressed during reading waits here; otherwise `files` could still be empty and be
      // refused below, or lack the last documents. Text and model are read after the wait, so they
      // are what the user sees at that moment.
      await reading
      const text = control('text', pane).value.trim()
      if (!model.value) return complain('请先选择用于抽取的大模型')
      if (files.length === 0 && !text) return complain('请先选文件，或把文字粘贴到下面的文本框')
      if (dictionary.enabled.length === 0) return complain('至少勾选一个关系')
      // An empty field, 0 or something that is no number becomes 30.
      const maxTriples = Number(control('most', pane).value) || 30
      const paths = files.map(({ file }) => file)
      return { files: paths, text, modelConfigId: model.value, dictKeys: [...dictionary.enabled], maxTriples }
    },
  }
}
