/**
 * A turn of a session, in the form in which the platform's own step code knows its work. A task with this one step
 * stands for the session; it is never stored.
 */
import type { LiveStep, LiveTask } from '../main/tasks/records'
import { noTokens } from '../main/tasks/totals'

export interface Turn {
  task: LiveTask
  step: LiveStep
}

export function newTurn(sessionId: string, message: string, cwd: string): Turn {
  const startedAt = Date.now()
  const request = requestIn(message)
  const step: LiveStep = {
    index: 0,
    round: 1,
    agentId: null,
    agentName: '',
    modelConfigId: null,
    modelLabel: '',
    skillIds: [],
    pluginIds: [],
    pluginId: '',
    pluginPath: '',
    toolIds: [],
    sessionId,
    input: message,
    output: '',
    status: 'running',
    error: '',
    events: [],
    tokens: noTokens(),
    kbHits: [],
    startedAt,
    endedAt: null,
  }
  const task: LiveTask = {
    id: sessionId,
    username: '',
    status: 'running',
    mode: 'single',
    workflowName: null,
    message: request,
    attachments: [],
    kbEnabled: false,
    mainFile: null,
    round: 1,
    roundMsgs: [request],
    terminated: false,
    createdAt: startedAt,
    endedAt: null,
    totalTokens: noTokens(),
    error: '',
    projectDir: cwd,
    steps: [step],
    finalText: '',
    artifactsByRound: null,
  }
  return { task, step }
}

/** The platform puts its own rules before the request, but some skills are only for those whose request names them. */
const requestIn = (message: string): string => message.split('【用户任务】\n').at(-1) ?? message
