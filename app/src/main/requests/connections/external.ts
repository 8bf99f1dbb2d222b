import type { HttpService, LocalApp, McpPlugin } from '../../../shared/connections/external'
import type { PluginToTest } from '../../connections/external'
import type { Services } from '../../services'

export const externalRequests = ({ external, run }: Pick<Services, 'external' | 'run'>) => ({
  externalGet: () => external.get(),

  externalSavePlugin: (plugin: Partial<McpPlugin> = {}) => external.savePlugin(plugin),
  externalTestPlugin: (plugin: PluginToTest = {}) => external.testPlugin(plugin),
  externalRemovePlugin: (id: string) => external.removePlugin(id),
  externalApplyPlugins: () => external.applyPlugins(),
  toolMcpTools: (pluginId: string) => run.listMcpTools(pluginId),

  externalSaveApp: (app: Partial<LocalApp> = {}) => external.saveApp(app),
  externalRemoveApp: (id: string) => external.removeApp(id),
  externalAppStart: (id: string) => external.startApp(id),

  externalSaveHttp: (service: Partial<HttpService> = {}) => external.saveHttpService(service),
  externalRemoveHttp: (id: string) => external.removeHttpService(id),
  externalHttpStart: (id: string) => external.startHttpService(id),
})
