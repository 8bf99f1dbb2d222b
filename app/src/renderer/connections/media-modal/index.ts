/** The dialog of picture and video models: the stored connections, a form for a new one, and a bench to try them. */
import { $, API, mayRemove, modalShell, openModal, pressed, state, titled, toast } from '../../common'
import { wireBench } from './bench'
import { ConnectionForm } from './form'
import { body } from './view'

const TITLE = '🎬 图像/视频模型（7 家厂商：火山方舟 / 可灵 / Vidu / 通义万相 / Runway / Veo / 自定义中转）'

/** Given the dialog that it is to replace, it leaves alone whatever has replaced that one meanwhile. */
export async function openVideoModelsModal(replaced?: HTMLElement): Promise<void> {
  const answer = await API.videoModelList()
  if (!answer.ok) return toast(answer.error.message, 'error')
  const view = answer.value
  state.videoModels = view
  if (replaced && !replaced.isConnected) return
  const mask = openModal(modalShell(titled(TITLE), body(view)), { lg: true, instead: replaced })
  const redraw = () => void openVideoModelsModal(mask)

  new ConnectionForm($('form', mask), view.providers, redraw).applyProvider()
  wireBench(mask, view.configs)
  $('#vm-list', mask).addEventListener('click', async event => {
    const { action, id } = pressed(event)
    if (action !== 'remove' || !id || !(await mayRemove('确定删除该模型连接？', id))) return
    const removed = await API.videoModelRemove(id)
    if (!removed.ok) return toast(removed.error.message, 'error')
    toast('已删除', 'success')
    redraw()
  })
}
