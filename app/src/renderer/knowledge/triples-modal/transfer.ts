/** The tab in which triples come from other programs and go to them. */

import { $ } from '../../../drawing/dom'
import { html, type Markup, setMarkup, verbatim } from '../../../drawing/html'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { namedGroup } from '../../common/groups'
import { say } from '../../common/say'
import { control, copy, heading, onPress } from './parts'
import { answerOf, complain, confirmDone, type Frame, neededKb, type Pane, whileCurrent } from './state'

/**
 * The keys are what the store gets as the format, the values are captions. Renaming a key changes
 * the request.
 */
const IMPORTS = { '': '自动识别', csv: 'CSV', tsv: 'TSV', json: 'JSON', ttl: 'RDF/TTL' }
const EXPORTS = {
  csv: 'CSV（Excel 可开）',
  json: 'JSON',
  ttl: 'RDF / TTL',
  'neo4j-nodes': 'Neo4j 节点表',
  'neo4j-rels': 'Neo4j 关系表',
}

/**
 * The name is how control finds the select again: "import" and "export" in this pane.
 */
const formats = (name: string, captions: Record<string, string>) => html`
  <select class="input tv-short" name="${name}" aria-label="${say('格式')}">
    ${Object.entries(captions).map(([value, caption]) => html`<option value="${value}">${caption}</option>`)}
  </select>`

const view = () => html`
  <section class="section" ${namedGroup(say('批量导入'))}>
    ${heading('批量导入', '（CSV/TSV 三列：主语,关系,宾语；也支持 JSON / TTL / 纯文本「A -关系-> B」）')}
    <div class="row">${formats('import', IMPORTS)}${button('file', '从文件导入…')}${button('text', '导入下面的内容', 'main')}</div>
    <textarea class="input tv-code" name="text" rows="7" placeholder="${say('主语,关系,宾语\n张三,负责,项目A\n塔吊1号,位于,3号楼')}"></textarea>
    <div class="hint tv-outcome" role="status"></div>
  </section>
  <section class="section" ${namedGroup(say('导出'))}>
    ${heading('导出')}
    <div class="row">${formats('export', EXPORTS)}${button('save', '导出为文件…')}${button('copy', '复制到剪贴板')}</div>
    <div class="hint">Neo4j 双表可分别导出后，在 Neo4j 桌面版用「CSV 导入」直接成图。</div>
  </section>`

export function transferPane(pane: HTMLElement, frame: Frame): Pane {
  setMarkup(pane, view())
  // Replaces what was told before, so progress gives way to the outcome, and an empty message
  // clears the line.
  const tell = (message: string | Markup) => setMarkup($('.tv-outcome', pane), html`${message}`)

  // Takes a request that is already under way. A failure, which answerOf has shown by then, and a
  // change of base both end in an empty outcome, so "导入中…" doesn't stay behind.
  async function showImport(request: ReturnType<typeof API.tvImportText>, beginning: string, lines: string) {
    const result = await whileCurrent(answerOf(request))
    if (!result) return tell('')
    const { added, entitiesAdded, skippedCount } = result
    // With 2 skipped lines of pasted text this reads "，跳过 2 行（格式不符）"; with none it is false and
    // there is no such part.
    const skipped = skippedCount > 0 && `，跳过 ${skippedCount} ${lines}`
    // A reason names its line where it has one, and then quotes the input: raw if present, else
    // row. The quote is marked as not to be translated.
    const reasons = result.skipped.map(
      ({ line, raw, row, reason }) =>
        html`<div>${line && `第 ${line} 行：`}${reason}${(raw ?? row) && html`<span translate="no"> ${raw ?? row}</span>`}</div>`,
    )
    // The outcome is written before the reload, so the user can read it while the other panes
    // fetch their data.
    tell(html`${beginning} <b>${added} 条关系</b>，新建 <b>${entitiesAdded} 个实体</b>${skipped}${reasons}`)
    await frame.reloadAll()
    window.forgetEdits(pane)
    confirmDone('导入完成')
  }

  // The text is trimmed just for the check on emptiness; what is sent is the text as typed.
  function runImport() {
    const kb = neededKb()
    const text = control('text', pane).value
    if (!kb) return
    if (!text.trim()) return complain('请先粘贴要导入的内容')
    tell('导入中…')
    return showImport(
      API.tvImportText(kb.id, { text, format: control('import', pane).value }),
      '✅ 新增',
      '行（格式不符）',
    )
  }

  onPress(pane, {
    text: runImport,
    async file() {
      const kb = neededKb()
      // The base is taken before the file is picked. If another one is chosen while the picker is
      // open, the path is dropped and nothing is imported.
      const path = kb && (await whileCurrent(answerOf(API.tvPickFile())))
      if (!kb || !path) return
      tell('正在导入…')
      await showImport(API.tvImportFile(kb.id, path), '✅ 导入完成：新增', '行')
    },
    async save() {
      const kb = neededKb()
      // Two levels can fail: answerOf shows a failed request, while a value whose own ok is false
      // ends without a message. For a base named 工地 the proposed name is "Tavrin-工地".
      const saved = kb && (await answerOf(API.tvExportFile(kb.id, control('export', pane).value, `Tavrin-${kb.name}`)))
      if (saved?.ok) confirmDone(html`已导出到 ${verbatim(saved.file)}`)
    },
    // The call of copy inside is the imported function: a method's name in an object literal isn't
    // a variable in its own body.
    async copy() {
      const kb = neededKb()
      const exported = kb && (await answerOf(API.tvExportText(kb.id, control('export', pane).value)))
      if (exported) await copy(exported.text, '已复制到剪贴板', '复制失败，请改用「导出为文件」')
    },
  })
  // The outcome speaks of the base that was left, so it goes when another is chosen.
  return { reset: () => tell('') }
}
