/**
 * All services, built one after the other. Each is handed the plain functions and the services above it that it needs,
 * so the order is part of the contract.
 */

import { join } from 'node:path'
import { type Common, type Emit, GUEST_SCOPE, type Log, type SecretProtector } from '../system/common'
import { getEdition } from '../system/edition'
import { backendHome, resolveAppPath, resourcesDir } from '../system/folders'
import { type ClosedRecord, closedText, SecureStore } from '../system/storage'
import { AgentsService } from './agents'
import { WorkflowsService } from './agents/workflows-service'
import { BackendManager } from './connections/backend'
import { DshClient } from './connections/backend/dsh-client'
import { ModelsService } from './connections/chat-models'
import { ExternalService } from './connections/external'
import { VideoModelsService } from './connections/media'
import { AppUpdateService } from './distribution/app-update'
import { machineId } from './distribution/machine-id'
import { NoticeService } from './distribution/notice'
import { PackageService } from './distribution/packages'
import { RemoteService } from './distribution/remote-service'
import { FlowsService } from './flows'
import { FlowAiService } from './flows/ai'
import { SkillToolsService } from './flows/skill-tools'
import { PROTECTED_SYSTEM_SKILLS } from './guard/known-skills'
import { KbService } from './knowledge/documents'
import { EmbedClient } from './knowledge/documents/embedding'
import { TavrinService } from './knowledge/triples'
import { TavrinExtractService } from './knowledge/triples/extraction'
import { SettingsService } from './settings'
import { ProjectsService } from './settings/projects-service'
import { SkillsService } from './skills'
import { SkillDevService } from './skills/development'
import { RunService } from './tasks'
import { ExportService } from './tasks/export'
import { createTaskEvents } from './tasks/task-events'
import { TeamsService } from './teams'
import { ChatBridgeService } from './teams/chat-bridge'
import { takeFromPhone } from './teams/chat-bridge/routing'
import { NotifyService } from './teams/notify'
import { ToolsService } from './tools'
import { ToolAiService } from './tools/ai'

interface Surroundings {
  userDataDir: string
  log: Log
  emit: Emit
  secretProtector(): SecretProtector
}

export function createServices({ userDataDir, secretProtector, log, emit }: Surroundings) {
  const closedRecords: ClosedRecord[] = []
  const store = new SecureStore(userDataDir, closed => {
    closedRecords.push(closed)
    log(`[store] ${closed.name}: ${closedText(closed)}`)
    emit('warning', { message: closedText(closed) })
  })
  const scope = { name: GUEST_SCOPE }
  const common = commonOver(store, secretProtector, () => scope.name)
  const tagged = (tag: string) => (message: string) => log(`${tag} ${message}`)
  const getUserDataDir = () => userDataDir
  const getAppPath = () => join(resolveAppPath(), 'app')

  // The settings, the agent backend, and the makers' news.
  const settings = new SettingsService({ ...common, getUserDataDir })
  const getSettings = () => settings.getRaw()
  const backend = new BackendManager({
    getSettings,
    onStatus: status => emit('backendStatus', status),
    onEnd: () => {
      run.endBackendSteps()
      skillDev.endBackendAttempts()
    },
    log,
    userDataDir,
  })
  const dsh = new DshClient(
    () => backend.portForRequests(),
    port => backend.admission(port),
    sealed => secretProtector().unseal(sealed),
  )
  const getServerBase = () => getSettings().cloudServerUrl
  const appUpdate = new AppUpdateService({ getServerBase, log: tagged('[update]') })
  const notice = new NoticeService({ getServerBase, log: tagged('[notice]') })

  // What agents know, and where they write.
  const embed = new EmbedClient({
    resourcesPath: resourcesDir(),
    appRoot: getAppPath(),
    getVectorConfig: getSettings,
    log: tagged('[embed]'),
  })
  const { kbCacheDir, kbRemoteSearchUrl, kbMaxVectorChunks } = getSettings()
  const kb = new KbService({
    ...common,
    cacheDir: kbCacheDir.trim() || join(userDataDir, 'kb-cache'),
    ownCacheDir: join(userDataDir, 'kb-cache'),
    remoteSearchUrl: kbRemoteSearchUrl,
    maxVectorChunks: kbMaxVectorChunks,
    embed,
    log: tagged('[kb]'),
  })
  const projects = new ProjectsService(common)
  const tavrin = new TavrinService({
    getUserDataDir,
    getDshHome: () => backendHome(getSettings()),
    getDisabledSkillsDir: () => skills.disabledDir(),
    getSettings,
    log: tagged('[tavrin]'),
  })

  // What agents work with.
  const skills = new SkillsService({
    ...common,
    getSettings,
    getUserDataDir,
    getAppPath,
    emit,
    protectedSkills: PROTECTED_SYSTEM_SKILLS,
  })
  const tools = new ToolsService({
    ...common,
    getSettings,
    getUserDataDir,
    getDisabledSkillsDir: () => skills.disabledDir(),
    log: tagged('[tools]'),
  })
  const models = new ModelsService({ ...common, dsh, getEdition })
  // Built further down, and asked for only when a flow needs a model.
  const getAi = () => toolAi
  const flows = new FlowsService({
    ...common,
    tools,
    skills,
    getAi,
    projects,
    getUserDataDir,
    emit,
    log: tagged('[flows]'),
  })
  const videoModels = new VideoModelsService(common)
  const skillTools = new SkillToolsService({ ...common, tools, skills, flows, log: tagged('[skill-tools]') })
  const tavrinExtract = new TavrinExtractService({ tavrin, models, dsh, log: tagged('[tavrin-extract]') })

  // Agents, and who puts them to work.
  const notify = new NotifyService(undefined, tagged('[teams]'))
  const agents = new AgentsService({
    ...common,
    getSettings,
    getModelById: id => models.get(id),
    getActiveModel: () => models.getActive(),
    knownTools: () => tools.list(),
    listModels: () => models.list().configs,
    knownSkills: () => skills.known(),
    idOfSkill: name => skills.idOf(name),
  })
  const external: ExternalService = new ExternalService({
    ...common,
    getSettings,
    backendManager: backend,
    onPluginRemoved: id => void run.closeMcp(id),
    onPluginTested: (id, tools) => void run.compareMcpTools(id, tools),
  })
  const workflows = new WorkflowsService(common)
  const taskEvents = createTaskEvents(emit, log)
  const run = new RunService({
    ...common,
    dsh,
    backendManager: backend,
    kb,
    tavrin,
    projects,
    skills,
    models,
    agents,
    external,
    workflows,
    tools,
    flows,
    skillTools,
    getSettings,
    getUserDataDir,
    emit: taskEvents.emit,
    log,
  })
  const teams = new TeamsService({
    ...common,
    backendManager: backend,
    agents,
    models,
    run,
    projects,
    skills,
    notify,
    emit,
    log: tagged('[teams]'),
  })
  taskEvents.follow('[teams] onTaskEvent', event => teams.onTaskEvent(event))

  // Other ways in and out.
  const remote = new RemoteService({
    run,
    getSettings,
    getScope: common.getScope,
    getMachineId: () => machineId(common),
    log: tagged('[remote]'),
  })
  taskEvents.follow('[remote] forward', event => remote.forwardTaskEvent(event))
  const chatBridge = new ChatBridgeService({
    ...common,
    route: (target, text, sender) => takeFromPhone(teams.context, target, text, sender),
    log: tagged('[bridge]'),
  })
  const exportService = new ExportService({
    runService: run,
    projects,
    deliveredFile: ({ teamId = '', teamRoundId = '' }) => teams.deliveredFile(teamId, teamRoundId),
  })

  // Models that make skills, tools and flows; and packages for other machines.
  const skillDev = new SkillDevService({ models, skills, dsh, backendManager: backend, getUserDataDir, emit })
  const toolAi = new ToolAiService({ models, dsh, tools, getWorkDir: () => join(userDataDir, 'tool-ai'), log })
  const flowAi = new FlowAiService({ flows, tools, skills, getAi, log: tagged('[flow-ai]') })
  const packageService = new PackageService({ ...common, skills, agents, teams, getSettings })

  return {
    userDataDir,
    log,
    emit,
    store,
    closedRecords,
    scope,
    settings,
    backend,
    dsh,
    appUpdate,
    notice,
    kb,
    projects,
    tavrin,
    skills,
    tools,
    models,
    flows,
    videoModels,
    skillTools,
    tavrinExtract,
    notify,
    agents,
    external,
    workflows,
    run,
    teams,
    remote,
    chatBridge,
    exportService,
    skillDev,
    toolAi,
    flowAi,
    packageService,
  }
}

export type Services = ReturnType<typeof createServices>

const commonOver = (store: SecureStore, secretProtector: () => SecretProtector, getScope: () => string): Common => ({
  storeRead: (protector, name, fallback) => store.read(protector, name, fallback),
  storeWrite: (protector, name, record) => store.write(protector, name, record),
  storeWriteLater: (protector, name, record) => store.writeLater(protector, name, record),
  storeRemove: name => store.remove(name),
  storeIsRefused: name => store.isRefused(name),
  secretProtector,
  getScope,
})
