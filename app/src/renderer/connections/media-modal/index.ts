/** The dialog of picture and video models: the stored connections, a form for a new one, and a bench to try them. */
import type { VideoModelList } from '../../../shared/connections/media'
import { $, API, confirmRemoval, modalShell, openModal, pressed, redraw, state, titled, toast } from '../../common'
import { wireBench } from './bench'
import { ConnectionForm } from './form'
import { body, rows } from './view'

/**
 * Loads the stored models, opens the dialog and keeps its parts in step. Each new list, whether
 * loaded, saved or left by a removal, goes through `show`, which must set the state before it
 * refreshes the bench, as the bench reads it from there.
 */
const TITLE = '🎬 图像/视频模型（7 家厂商：火山方舟 / 可灵 / Vidu / 通义万相 / Runway / Veo / 自定义中转）'

export async function openVideoModelsModal(): Promise<void> {
  const answer = await API.videoModelList()
  if (!answer.ok) return toast(answer.error.message, 'error')
  const mask = openModal(modalShell(titled(TITLE), body(answer.value)), { lg: true })
  const showOnBench = wireBench(mask)
  const show = (models: VideoModelList) => {
    state.videoModels = models
    redraw($('#vm-list', mask), rows(models.configs))
    showOnBench()
  }
  show(answer.value)
  // The form and its provider select have to be drawn by now.
  new ConnectionForm($('form', mask), answer.value.providers, show).applyProvider()
  // Wired to the list itself, so that it outlasts redrawn rows.
  $('#vm-list', mask).addEventListener('click', async event => {
    const { action, id } = pressed(event)
    if (action !== 'remove' || !id || !(await confirmRemoval('确定删除该模型连接？', id))) return
    const removed = await API.videoModelRemove(id)
    if (!removed.ok) return toast(removed.error.message, 'error')
    toast('已删除', 'success')
    show(removed.value)
  })
}
