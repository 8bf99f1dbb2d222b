/**
 * All services, built one after the other. Each is handed the plain functions and the services above it that it needs,
 * so the order is part of the contract.
 */
import { AgentsService } from './agents-service'
import { BackendManager } from './backend-manager'
import { type Common, type Emit, GUEST_SCOPE, type Log, type SecretProtector } from './common'
import { DshClient } from './dsh-client'
import { getEdition } from './edition'
import { ModelsService } from './models-service'
import { ProjectsService } from './projects-service'
import { SettingsService } from './settings-service'
import { SecureStore } from './storage'
import { WorkflowsService } from './workflows-service'

export interface Surroundings {
  userDataDir: string
  log: Log
  emit: Emit
  secretProtector(): SecretProtector
}

export function createServices({ userDataDir, secretProtector, log, emit }: Surroundings) {
  const store = new SecureStore(userDataDir)
  const common: Common = {
    storeRead: (protector, name, fallback) => store.read(protector, name, fallback),
    storeWrite: (protector, name, record) => store.write(protector, name, record),
    storeRemove: name => store.remove(name),
    secretProtector,
    getScope: () => GUEST_SCOPE,
  }
  const getUserDataDir = () => userDataDir

  const settings = new SettingsService({ ...common, getUserDataDir })
  const getSettings = () => settings.getRaw()
  const backend = new BackendManager({
    getSettings,
    onStatus: status => emit('backendStatus', status),
    log,
    userDataDir,
  })
  const dsh = new DshClient(() => backend.getPort())
  const projects = new ProjectsService(common)
  const models = new ModelsService({ ...common, dsh, getEdition })
  const agents = new AgentsService({
    ...common,
    getSettings,
    getModelById: id => models.get(id),
    listModels: () => models.list().configs,
  })
  const workflows = new WorkflowsService(common)

  return { userDataDir, store, settings, backend, dsh, projects, models, agents, workflows }
}

export type Services = ReturnType<typeof createServices>
