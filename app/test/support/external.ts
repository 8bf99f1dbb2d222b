/** Plug-ins, services and programs for tests. */
import type { ExternalResources } from '../../src/main/tasks/dependencies'

export const NO_RESOURCES: ExternalResources = {
  resolveRef: () => null,
  startHttpService: () => Promise.reject(new Error('HTTP 服务不存在或已被删除')),
}
