/** The dialog in which MCP plug-ins, local programs and HTTP services are registered, tried and removed. */
import {
  autoPluginName,
  type ExternalResources,
  type HttpService,
  type LocalApp,
  type McpPlugin,
  splitArguments,
  transportFor,
} from '../../../shared/connections/external'
import type { FormOf } from '../../../shared/form'
import type { IpcResult } from '../../../shared/ipc-result'
import {
  $,
  $$,
  API,
  apiPickFile,
  bracketed,
  confirmRemoval,
  fillIn,
  forgetEdits,
  html,
  type Markup,
  modalShell,
  onSubmit,
  openModal,
  pressed,
  redraw,
  state,
  toast,
  verbatim,
  whileBusy,
  whileReading,
} from '../../common'
import { refreshBackend } from '../../startup/backend-badge'
import { body, lists } from './view'

/**
 * Fetches what is registered, opens the dialog with empty lists, attaches the handlers and then
 * fills the lists. If fetching fails, whatever state.external already held is shown. The click and
 * change handlers for rows sit on the list elements, so rows drawn later need none of their own.
 */
export async function openExternalModal(): Promise<void> {
  const answer = await API.externalGet()
  if (answer.ok) state.external = answer.value
  const mask = openModal(modalShell('其他接口', body(state.edition === 'client')), { lg: true })
  watchPlugins($('#external-plugins', mask))
  watchApps($('#external-apps', mask))
  watchServices($('#external-services', mask))
  showLists(mask)
}

/** The forms beside the lists stay as they are: something may have been typed into each of them. */
function showLists(mask: HTMLElement): void {
  // Nothing is held if no fetch has succeeded yet; the dialog then opens with three empty lists.
  const resources = state.external ?? { plugins: [], apps: [], httpServices: [] }
  // The keys that lists returns are the ids of the sections in the view, and must stay the same in
  // both.
  for (const [id, list] of Object.entries(lists(resources))) redraw($(`#${id} .list`, mask), list)
  // This shows only in a field that nobody has touched.
  control($('#external-plugins', mask), 'name').defaultValue = `mcp-${resources.plugins.length + 1}`
}

/**
 * Takes over the new state if there is one and draws the lists in either case. After a refusal
 * that matters as well: a switch the user has just flipped returns to what is really stored.
 */
function showChange(section: HTMLElement, answer: IpcResult<ExternalResources>): void {
  if (answer.ok) state.external = answer.value
  else toast(answer.error.message, 'error')
  showLists(section.closest<HTMLElement>('.mask')!)
}

/** What was saved leaves its form, and no other. */
function showSaved(section: HTMLElement, answer: IpcResult<ExternalResources>, success: string | Markup): void {
  // Has to come before the reset below. It sets the default of the plug-in name from the new
  // count, and the reset puts that default into the field: after the second plug-in is saved, it
  // reads mcp-3. After a refusal the form keeps what was typed, ready for another try.
  showChange(section, answer)
  if (!answer.ok) return
  toast(success, 'success')
  const form = $<HTMLFormElement>('form', section)
  form.reset()
  forgetEdits(form)
}

/**
 * Finds a select as well as an input, such as transport; both have the value and focus used here.
 */
const control = (section: HTMLElement, name: string) => $<HTMLInputElement>(`[name=${name}]`, section)

/**
 * Reads the named fields, trimmed, into an object with the same names as keys. The names must
 * therefore match both the inputs in the view and the fields of what is saved.
 */
const entered = <Name extends string>(section: HTMLElement, ...names: Name[]) =>
  Object.fromEntries(names.map(name => [name, control(section, name).value.trim()])) as Record<Name, string>

const CONSEQUENCE = '删除后它们就没有它了，也不会改用别的。'

/**
 * What differs between the three kinds of row. Plug-ins have no start: their rows carry a switch
 * instead.
 */
interface RowActions {
  question: string
  remove(id: string): Promise<IpcResult<ExternalResources>>
  start?(id: string, button: HTMLButtonElement): Promise<void>
}

/**
 * One listener serves every row of a section, now and after a redraw. A click that belongs to no
 * row yields no id and is ignored. Removal waits for the user's consent, and its answer goes
 * through showChange, so a refusal is reported and the row stays.
 */
function watchRows(section: HTMLElement, { question, remove, start }: RowActions): void {
  $('.list', section).addEventListener('click', async event => {
    const { action, id } = pressed(event)
    if (!id) return
    if (action === 'start') await start?.(id, event.target as HTMLButtonElement)
    if (action === 'remove' && (await confirmRemoval(question, id, { consequence: CONSEQUENCE, agree: '确定' })))
      showChange(section, await remove(id))
  })
}

function watchPlugins(section: HTMLElement): void {
  const transport = control(section, 'transport')
  transport.addEventListener('change', () => {
    // Comes before the focus, because a field that is still hidden can't take it.
    showTransport(section)
    control(section, transport.value === 'stdio' ? 'command' : 'url').focus()
  })
  onSubmit($('form', section), async () => {
    const plugin = normalizeForm(section)
    // A plug-in saved from the form starts out enabled. The name in the message is the one
    // normalizeForm settled on, which may not have been typed.
    showSaved(
      section,
      await API.externalSavePlugin({ ...plugin, enabled: true }),
      html`插件已保存：${verbatim(plugin.name)}`,
    )
    // Resetting the form puts the select back to stdio without firing a change event, so the
    // matching fields have to be shown by hand.
    showTransport(section)
  })
  const test = $<HTMLButtonElement>('.test', section)
  test.addEventListener('click', async () => {
    // Tests what is in the form, saved or not. The name and transport that normalizeForm works out
    // stay in the form, so a later save uses the same ones.
    const answer = await whileReading(test, '连接中…', () => API.externalTestPlugin(normalizeForm(section)))
    if (answer.ok) toast(`${answer.value.message}｜可正常使用`, 'success', 8000)
    else toast(`连接失败：${answer.error.message}`, 'error', 9000)
  })
  // Missing in the client edition, hence the optional access.
  const apply = section.querySelector<HTMLButtonElement>('.apply')
  apply?.addEventListener('click', () => applyPlugins(apply))
  // The switches are the inputs in this list, and their change events bubble up to it.
  $('.list', section).addEventListener('change', event => switchPlugin(section, event.target as HTMLInputElement))
  watchRows(section, { question: '确定删除该插件？', remove: id => API.externalRemovePlugin(id) })
}

function showTransport(section: HTMLElement): void {
  const chosen = control(section, 'transport').value
  for (const fields of $$('[data-transport]', section)) fields.hidden = fields.dataset.transport !== chosen
}

/** Makes the form say what will be saved, and answers that. */
function normalizeForm(section: HTMLElement) {
  const form = entered(section, 'name', 'transport', 'command', 'args', 'url')
  // Decided from the whole form, not from the select alone. The result may differ from what was
  // chosen, so it is written back and the matching fields are shown.
  const transport = transportFor(form)
  // The suggested mcp-2 counts as a name, since it is the value of an untouched field. A name is
  // made up when the field is empty or holds nothing but spaces.
  const name = form.name || autoPluginName(form)
  control(section, 'transport').value = transport
  control(section, 'name').value = name
  showTransport(section)
  // The keys listed as left out are those the form doesn't ask for; the caller that saves adds
  // enabled itself.
  return { ...form, name, transport, args: splitArguments(form.args) } satisfies FormOf<
    McpPlugin,
    'id' | 'createdAt' | 'enabled' | 'env' | 'headers' | 'cwd'
  >
}

async function applyPlugins(button: HTMLButtonElement): Promise<void> {
  const answer = await whileReading(button, '写入并重启后台…', () => API.externalApplyPlugins())
  if (!answer.ok) return toast(answer.error.message, 'error', 5000)
  // Written but not restarted is a success of the call and still a warning to the user, as the
  // plug-ins take effect after a restart. The badge is refreshed in both cases, but not after a
  // failed call.
  const { rows, restarted } = answer.value
  if (restarted) toast(`已写入 ${rows} 个插件配置并重启后台`, 'success', 5000)
  else toast(`已写入 ${rows} 个插件配置，但后台未重启；重启后台后才会生效`, 'warn', 8000)
  await refreshBackend()
}

async function switchPlugin(section: HTMLElement, box: HTMLInputElement): Promise<void> {
  const { id } = box.closest<HTMLElement>('[data-id]')!.dataset
  // The stored plug-in goes back whole, with its id and with nothing but enabled changed; text in
  // the form plays no part.
  const plugin = state.external?.plugins.find(other => other.id === id)
  if (plugin) showChange(section, await API.externalSavePlugin({ ...plugin, enabled: box.checked }))
}

function watchApps(section: HTMLElement): void {
  $('.pick', section).addEventListener('click', async () => {
    fillIn(control(section, 'path'), await apiPickFile('选择本地软件程序'))
  })
  onSubmit($('form', section), async () => {
    const app: FormOf<LocalApp, 'id' | 'createdAt'> = entered(section, 'name', 'path', 'description')
    showSaved(section, await API.externalSaveApp(app), '软件登记成功')
  })
  watchRows(section, {
    question: '确定删除？',
    remove: id => API.externalRemoveApp(id),
    async start(id, button) {
      const answer = await whileBusy(button, () => API.externalAppStart(id))
      if (answer.ok) toast(answer.value.message, 'success', 5000)
      else toast(answer.error.message, 'error', 6000)
    },
  })
}

function watchServices(section: HTMLElement): void {
  onSubmit($('form', section), async () => {
    const service: FormOf<HttpService, 'id' | 'createdAt' | 'headers' | 'description'> = entered(
      section,
      'name',
      'baseUrl',
      'endpoints',
      'startCommand',
    )
    showSaved(section, await API.externalSaveHttp(service), 'HTTP 服务连接已保存')
  })
  watchRows(section, {
    question: '确定删除该连接？',
    remove: id => API.externalRemoveHttp(id),
    // Rejections are caught here as well as failed answers in startService, since the click
    // handler that awaits this has no catch of its own.
    start: (id, button) =>
      whileReading(button, '启动中…', () => startService(id)).catch(error =>
        toast(`启动失败：${error.message}`, 'error'),
      ),
  })
}

async function startService(id: string): Promise<void> {
  const answer = await API.externalHttpStart(id)
  if (!answer.ok) return toast(answer.error.message, 'error', 6000)
  // The call can succeed while the service still doesn't answer. That is shown as an error, and
  // for longer, with the address added to the message.
  const { reachable, message, baseUrl } = answer.value
  if (reachable) toast(`✅ ${message}${bracketed(baseUrl)}`, 'success')
  else toast(message + bracketed(baseUrl), 'error', 9000)
}
