/** Flows over the real services on a folder of the test, and short ways to write their nodes. */
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { Services } from '../../src/main/services'
import type { ToolParam } from '../../src/shared/tools'
import { bareServices } from './bare-services'
import { type Script, startModelServer } from './model-server'
import { scratchDir } from './scratch'
import { scriptOf } from './tools'

/**
 * Builds nodes, edges and whole services so that a test can write a flow in a few lines.
 * `flowServices` sets up a data folder with a current project and an `echo` tool, and its
 * `runOnce` saves the given nodes as a flow and tests it by the id it received. Scripts and models
 * are added to the same services through `addScript` and `connectModel`.
 */
export const toolNode = (id: string, toolId: string, more = {}) => ({ id, label: id, toolId, ...more })
export const node = (id: string, kind: string, more = {}) => ({ id, label: id, kind, ...more })
export const setting = (id: string, name: string, value: string) => node(id, 'vars', { set: [{ name, value }] })
export const fixed = (param: string, value: unknown) => ({ param, from: 'const', value })

/** "a>b" leads from the main exit, "a.no>b" from the one named. */
export const links = (...written: string[]) =>
  written.map(link => {
    // "a>b" gives `from` a, `fromPort` undefined and `to` b; "a.no>b" sets `fromPort` to no. Text
    // of another form matches nothing and throws here.
    const [, from, fromPort, to] = /^(\w+)(?:\.(\w+))?>(\w+)$/.exec(link)!
    return { from, fromPort, to }
  })

export const addScript = (
  { tools }: Pick<Services, 'tools'>,
  name: string,
  body: string,
  params: Partial<ToolParam>[] = [],
) => tools.install({ name, desc: '说明', code: scriptOf(body), params })

export async function connectModel({ models }: Pick<Services, 'models'>, script: Script) {
  const server = await startModelServer(script)
  onTestFinished(() => server.close())
  await models.save({ name: 'M', provider: 'p', model: 'm', apiKey: 'k', baseURL: server.baseURL, standalone: true })
  return server
}

export function flowServices() {
  const folder = scratchDir()
  // Each call builds new services on the same data folder, so a test can check what was kept. Only
  // the tools of the first set are disposed at the end.
  const restart = () => bareServices(join(folder, 'data'))
  const services = restart()
  services.settings.set({ dshHome: join(folder, 'dsh') })
  services.projects.create({ baseDir: folder, name: 'out' })
  onTestFinished(() => services.tools.dispose())
  const { flows } = services
  return {
    ...services,
    folder,
    restart,
    out: services.projects.current()!.dir,
    /** Answers its parameters. */
    echo: addScript(services, 'echo', 'return params', [{ name: 'text', required: true }, { name: 'more' }]),
    runOnce: (nodes: object[], edges: object[] = [], inputs = {}) =>
      flows.test(flows.save({ name: '流程', nodes, edges }).id, inputs),
  }
}
