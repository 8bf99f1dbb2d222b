/**
 * Skill development: a model writes a new skill into a folder, or a better version of an installed one. A session makes
 * up to four attempts, each by `direct-loop.ts` or `backend-loop.ts`, and ends with what `output-folder.ts` finds. What is
 * missing then, the model is asked for before.
 *
 * A model that develops a skill writes into a folder of the session's, never into an installed skill; the page installs
 * the result as it uploads any folder. It has a small loop of its own, whose scripts run outside the guard. Through an
 * outside backend the files travel in the reply: a session without a folder has no functions for files there.
 */
import { mkdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { takesWork } from '../../../shared/connections/backend'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { SkillDevNews, SkillDevParams, SkillDevResult } from '../../../shared/skills/development'
import type { Emit } from '../../../system/common'
import { isFileName } from '../../../system/paths'
import { requireAnswer } from '../../../system/silent-disks'
import { asText, errorText, trimmed, uuid, waitAtMost } from '../../../system/util'
import { SESSION_LOST } from '../../connections/backend/session-history'
import { TurnLost } from '../../connections/backend/turn'
import { withoutKey } from '../../connections/chat-models/chat-request'
import { type FailureKind, kindOf } from '../../connections/chat-models/failure'
import { inSeconds, nextPause } from '../../connections/chat-models/waiting'
import type { SkillsService } from '..'
import { isPlainName } from '../folders'
import { OwnFiles } from '../own-files'
import { type Backend, runViaBackend } from './backend-loop'
import { runDirect } from './direct-loop'
import {
  emptyFolder,
  faultyScriptsIn,
  lackedIn,
  readSkillText,
  seedBaseSkillFiles,
  totalOf,
  validate,
} from './output-folder'
import { type Attempt, announce, type Push, type SkillDevSession, STOPPED } from './session'

const MAX_AUTO_RESUME = 3
const QUIT_WAIT_MS = 1000

interface SkillDevDependencies extends Backend {
  models: { get(id: string): ModelConfig | null | undefined }
  skills: Pick<SkillsService, 'readSkillContent' | 'getSkillDirsForNames' | 'developed'>
  getUserDataDir(): string
  emit: Emit
}

export const slugifyName = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')

const defaultDevRoot = (userDataDir: string): string => join(userDataDir, 'skill-dev')

export class SkillDevService {
  private readonly _sessions = new Map<string, SkillDevSession>()
  private readonly _runs = new Set<Promise<void>>()
  private _isDisposed = false

  constructor(private readonly _deps: SkillDevDependencies) {}

  /** Answers before the session's first event. */
  async start(params?: SkillDevParams): Promise<{ sessionId: string; dir: string; wantName: string }> {
    const order = this._checked(params ?? {})
    const { chosen, continued, wantName, ...wanted } = order
    const id = uuid()
    const usual = join(defaultDevRoot(this._deps.getUserDataDir()), wantName || `auto-${id.slice(0, 8)}`)
    const dir = resolve(chosen || continued || usual)
    const earlier = [...this._sessions.values()].findLast(session => continued && session.dir === dir)
    const found = await this._prepared(dir, order)
    if (this._isDisposed) throw new Error(STOPPED)
    if (!continued) attempt(() => this._deps.skills.developed.forget(dir))

    const session: SkillDevSession = {
      id,
      ...wanted,
      ...found,
      dir,
      wantName,
      status: 'running',
      startedAt: Date.now(),
      continueDir: continued ? dir : undefined,
      tokens: { input: 0, output: 0 },
      cutFiles: new Map(earlier?.cutFiles),
      shortenedFiles: new Set(),
      ownTexts: new Map(),
    }
    this._sessions.set(id, session)
    const run: Promise<void> = this._run(session).then(() => void this._runs.delete(run))
    this._runs.add(run)
    return { sessionId: id, dir, wantName }
  }

  stop(sessionId: string): { ok: boolean; message?: string } {
    const session = this._sessions.get(asText(sessionId))
    if (session?.status !== 'running') return { ok: false, message: '会话不存在或已结束' }
    // First, or the abort would read as a time-out and be resumed.
    session.status = 'cancelled'
    session.controller?.abort()
    return { ok: true }
  }

  list() {
    return [...this._sessions.values()].map(({ id, dir, wantName, baseSkill, status, startedAt }) => ({
      id,
      dir,
      wantName,
      baseSkill,
      status,
      startedAt,
    }))
  }

  /** The agent backend has ended, so nothing will come of the turns that it had. */
  endBackendAttempts(): void {
    for (const { isInBackend, controller } of this._sessions.values()) {
      if (isInBackend) controller?.abort(new TurnLost(SESSION_LOST))
    }
  }

  /** Waits a moment for the backend to hear that its sessions are over: one that was only found lives on. */
  async dispose(): Promise<void> {
    this._isDisposed = true
    for (const id of this._sessions.keys()) this.stop(id)
    this._sessions.clear()
    await waitAtMost(QUIT_WAIT_MS, Promise.all(this._runs))
  }

  private _checked({ modelId, name, ...given }: SkillDevParams) {
    const requirement = trimmed(given.requirement)
    const baseSkill = trimmed(given.baseSkill)
    if (!trimmed(modelId)) throw new Error('请选择要用于开发技能的大模型')
    if (!requirement) throw new Error('请描述该技能的功能与要求')
    const cfg = this._usableModel(trimmed(modelId))
    // It may name the folder that is emptied.
    if (baseSkill && !(isPlainName(baseSkill) && isFileName(baseSkill))) throw new Error('技能名不合法')
    return {
      cfg,
      requirement,
      baseSkill,
      wantName: slugifyName(asText(name)) || baseSkill,
      chosen: trimmed(given.outputDir),
      continued: trimmed(given.continueDir),
    }
  }

  /** Lays out the folder, and answers what in it isn't the skill's and what the installed skill lacks already. */
  private async _prepared(dir: string, { baseSkill, chosen, continued }: ReturnType<SkillDevService['_checked']>) {
    const { skills } = this._deps
    await requireAnswer(dir)
    await mkdir(dir, { recursive: true })
    if (!chosen && !continued) await emptyFolder(dir)
    const before = continued ? skills.developed.in(dir) : undefined
    // In a folder of the platform's, everything is the skill's.
    const own = (continued ? before?.own : chosen) ? new OwnFiles(dir, before?.own) : undefined
    const [base] = baseSkill ? skills.getSkillDirsForNames([baseSkill]) : []
    if (base && !continued) await seedBaseSkillFiles(base.dir, dir, own)
    return {
      own,
      baseText: (base && (await readSkillText(base.dir))) ?? '',
      lackedBefore: base ? await lackedIn(base.dir) : [],
      faultyBefore: base ? await faultyScriptsIn({ dir: base.dir }) : [],
    }
  }

  private _usableModel(id: string): ModelConfig {
    const cfg = this._deps.models.get(id)
    if (!cfg) throw new Error('所选模型配置不存在，请重新选择')
    if (cfg.standalone && !(cfg.baseURL && cfg.apiKey)) {
      throw new Error('所选独立直连模型缺少接口地址或 API 密钥，请到大模型设置中补全。')
    }
    if (!cfg.standalone && !this._deps.dsh) {
      throw new Error(
        '所选模型为「后台同步」类型，需要本机平台后台参与生成技能，但后台服务不可用。请启动/连接平台后台，或改用「独立直连」模型。',
      )
    }
    return { ...cfg }
  }

  private async _run(session: SkillDevSession): Promise<void> {
    const push = this._pusherOf(session)
    await nextTurn()
    try {
      await this._generate(session, push)
      const result = await validate(session)
      // The page would install it.
      failIfStopped(session)
      session.status = 'done'
      this._note(session, result)
      push('done', result)
      if (result.ok)
        push('status', {
          text: `✅ 生成完成：${result.files.flatMap(({ path, isOther }) => (isOther ? [] : path)).join('、')}`,
        })
    } catch (error) {
      this._note(session)
      const cancelled = session.status === 'cancelled'
      const message = cancelled ? STOPPED : withoutKey(errorText(error), session.cfg.apiKey ?? '')
      push('error', { message, cancelled, tokens: totalOf(session) })
      session.status = 'error'
    }
  }

  /** A finished skill that a session was to go on with stays one when that fails, unless a file was left half written. */
  private _note({ dir, wantName, cutFiles, own }: SkillDevSession, result?: SkillDevResult): void {
    attempt(() => {
      const { developed } = this._deps.skills
      const before = developed.in(dir)
      const { name = wantName, description = '' } = result ?? before ?? {}
      const isWaiting = result ? result.ok : before?.isWaiting === true && cutFiles.size === 0
      if (!isWaiting && !own) return developed.forget(dir)
      developed.note({ dir, name, description, finishedAt: Date.now(), isWaiting, own: own?.entries })
    })
  }

  private async _generate(session: SkillDevSession, push: Push): Promise<void> {
    const readSkill = (name: string) => this._deps.skills.readSkillContent(name)
    for (let resumed = 1; ; resumed++) {
      failIfStopped(session)
      session.controller = new AbortController()
      const attempt = { session, cfg: session.cfg, signal: session.controller.signal, push, readSkill }
      try {
        announce(attempt)
        return await this._attempt(attempt, resumed > 1)
      } catch (error) {
        failIfStopped(session)
        if (resumed > MAX_AUTO_RESUME || !isInterruption(error)) throw error
      }
      session.continueDir = session.dir
      push('status', {
        text: `⏳ 请求超时/中断：软件自动续接（第 ${resumed}/${MAX_AUTO_RESUME} 次），基于上次已写出的文件继续完成…`,
      })
    }
  }

  /** What has interrupted the last attempt may be the backend's end. Then its return is waited for. */
  private async _attempt(attempt: Attempt, isResumed: boolean): Promise<void> {
    const { session, signal, push } = attempt
    for (let pauses = 0; ; pauses++) {
      try {
        const cfg = await this._callable(session.cfg, signal)
        session.isInBackend = !cfg
        return await (cfg
          ? runDirect({ ...attempt, cfg }, this._deps.getUserDataDir())
          : runViaBackend(attempt, this._deps))
      } catch (error) {
        const pause = isResumed && kindOf(error) === 'backend away' ? nextPause(pauses) : undefined
        if (!pause) throw error
        push('status', { text: `⏳ 正在等待平台后台恢复，${inSeconds(pause)}…` })
        await wait(pause, undefined, { signal })
      }
    }
  }

  /** Nothing for a model that only an outside backend can call, or while none runs. */
  private async _callable(cfg: ModelConfig, signal: AbortSignal): Promise<ModelConfig | undefined> {
    if (cfg.standalone) return cfg
    const { dsh, backendManager } = this._deps
    return backendManager && takesWork(backendManager) ? dsh?.ownConnection?.(cfg, signal) : undefined
  }

  private _pusherOf({ id }: SkillDevSession): Push {
    return (type, data) => {
      try {
        this._deps.emit('skillDevelopment', {
          sessionId: id,
          event: { type, data, time: Date.now() } as SkillDevNews,
        })
      } catch {
        // The session goes on without a page.
      }
    }
  }
}

/** The skill is there, whether or not its record can be written. */
function attempt(change: () => void): void {
  try {
    change()
  } catch (error) {
    console.error('[skill-dev] note failed:', errorText(error))
  }
}

function failIfStopped({ status }: SkillDevSession): void {
  if (status === 'cancelled') throw new Error(STOPPED)
}

/** Of a busy provider, or one that stayed away, the request has been sent again and again already. */
const INTERRUPTIONS: readonly (FailureKind | undefined)[] = [
  'connection lost',
  'broken off',
  'silence',
  'time limit',
  'timed out',
]

const isInterruption = (error: unknown): boolean => INTERRUPTIONS.includes(kindOf(error))
