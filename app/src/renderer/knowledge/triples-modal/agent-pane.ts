/** The tab that tells where the command-line tool lies, and how it is called. */

import { html, setMarkup } from '../../../drawing/html'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { say } from '../../common/say'
import { titled } from '../../common/titled'
import { copy, heading, onPress } from './parts'
import { answerOf, complain, currentKb, type Pane, UI } from './state'

/**
 * Joins a fixed prefix to every subcommand, so script S and base K give `node "S" list` first and
 * `node "S" stats --kb K` last. The lines in `more` go in just before `stats`.
 */
const commands = (script: string, kb: string, more: string[] = []): string =>
  [
    'list',
    `search --kb ${kb} ${say('--q 关键词')}`,
    `neighbors --kb ${kb} ${say('--entity 实体名')} --depth 2`,
    `path --kb ${kb} ${say('--from 实体A --to 实体B')}`,
    `add --kb ${kb} ${say('--s 主语 --p 关系 --o 宾语')}`,
    ...more,
    `stats --kb ${kb}`,
  ]
    .map(command => `node "${script}" ${command}`)
    .join('\n')

const code = (text: string) => html`<pre class="notice tv-code" translate="no">${text}</pre>`
const place = (caption: string, path: string) =>
  html`<div class="field"><span>${titled(caption)}</span>${code(path)}</div>`

/**
 * The paths are read from `UI` when this is called, not when the module loads.
 */
const view = () => html`
  <section class="section">
    ${heading('Agent / 开发者调用方式', '（本地执行、0 token、不联网）')}
    <div class="hint">软件启动时已自动把命令行脚本和技能说明放进技能目录，任何 Agent 选中「tavrin」技能后即可直接查/写本知识库。</div>
    ${place('① 数据目录', UI.root)}
    ${place('② 调用脚本（Agent 用 run_script 执行它）', UI.cli)}
    ${place('③ 技能目录（Agent 从这里读到用法说明）', UI.skillDir)}
    <div class="row">${button('path', '复制脚本路径')}${button('commands', '复制常用命令')}${button('folder', '打开技能目录')}</div>
    <div class="hint">常用命令示例（把「库名」换成上面的知识库名称）：</div>
    ${code(commands(say('<脚本路径>'), say('库名'), [`import --kb ${say('库名')} --file D:\\data\\triples.csv`]))}
  </section>`

export function agentPane(pane: HTMLElement): Pane {
  onPress(pane, {
    path: () => copy(UI.cli, '已复制脚本路径'),
    // Differs from the sample on screen: the real script path and the current base's name are
    // filled in, and the import line is left out. With no current base the placeholder word stands
    // in for the name.
    commands: () => copy(commands(UI.cli, currentKb()?.name ?? say('库名')), '已复制常用命令'),
    folder: () => (UI.skillDir ? answerOf(API.openPath(UI.skillDir), '打开失败') : complain('技能目录尚未初始化')),
  })
  // Draws the whole pane anew on each show, so it has the paths that `UI` holds by then. `onPress`
  // was called before there was a button, so it has to work from the pane itself.
  const fillAgentPane = () => setMarkup(pane, view())
  return { show: fillAgentPane }
}
