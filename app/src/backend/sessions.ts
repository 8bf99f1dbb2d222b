/** All sessions, and what they share. */

import { join } from 'node:path'
import { createToolContext, type ToolContext } from '../main/model-loop/built-in'
import { uuid } from '../system/util'
import { Plugins } from './plugins'
import { Refusal } from './refusal'
import { type SendEvent, Session } from './session'
import type { BackendSettings } from './settings'
import { listSkills, skillReader, skillsText } from './skills'
import { readSettings, type Surroundings } from './surroundings'

/** Sessions that nobody disposes of are forgotten from the oldest on. */
const MAX_SESSIONS = 200

/**
 * The map keeps sessions in the order they were made, which is what makes forgetting from the
 * oldest on possible. They share one tool context, one set of plugins and one context cache;
 * identity and folder are a session's own.
 */
export class Sessions {
  private readonly _sessions = new Map<string, Session>()
  private readonly _tools: ToolContext
  private readonly _plugins: Plugins
  private readonly _ctxCache = new Map<string, number>()

  constructor(
    private readonly _surroundings: Surroundings,
    private readonly _settings: BackendSettings,
    private readonly _send: SendEvent,
  ) {
    const { userDataDir, home, log } = _surroundings
    const skills = { dshSkillsDir: () => join(home, 'skills') }
    const getSettings = () => readSettings(_surroundings)
    this._tools = createToolContext({ getSettings, getUserDataDir: () => userDataDir, skills }, log)
    this._plugins = new Plugins(_surroundings)
  }

  create(cwd?: string): Session {
    const id = uuid()
    const session = new Session(id, cwd ?? '', {
      tools: this._tools,
      ctxCache: this._ctxCache,
      // Evaluated when the session calls it, so the plugins are asked anew for that session's
      // folder, or for an empty one when none was given.
      functions: async () => [skillReader(this._surroundings.home), ...(await this._plugins.functions(cwd ?? ''))],
      settings: () => readSettings(this._surroundings),
      connectionTo: model => this._connectionTo(model),
      instruction: folder => this._instruction(folder),
      send: this._send,
    })
    // Sessions at work are spared, so the map may outgrow the limit when too few are idle. With
    // 200 held, 200 + 1 - 200 makes one idle session go; with 199 none does.
    const idle = [...this._sessions.values()].filter(({ isIdle }) => isIdle)
    for (const old of idle.slice(0, Math.max(0, this._sessions.size + 1 - MAX_SESSIONS))) this.dispose(old.id)
    this._sessions.set(id, session)
    return session
  }

  get(id: string): Session {
    const session = this._sessions.get(id)
    if (!session) throw new Refusal('unknown-session', `会话不存在：${id}`)
    return session
  }

  dispose(id: string): void {
    // Cancelled before it is dropped, since afterwards no lookup by id would reach it. An unknown
    // id does nothing.
    this._sessions.get(id)?.cancel()
    this._sessions.delete(id)
  }

  stop(): Promise<void> {
    for (const session of this._sessions.values()) session.cancel()
    return this._plugins.stop()
  }

  private _connectionTo(model = this._settings.defaultModel()) {
    if (!model) throw new Refusal('no-model', '后台还没有可用的模型，请在【大模型设置】中添加并激活一个')
    return this._settings.connectionTo(model)
  }

  /**
   * Without a folder the sentence about saving files and running scripts is left out. The skills
   * are listed again on each call.
   */
  private _instruction(cwd: string): string {
    return [
      '你是在用户本机上工作的助手，按用户消息中的要求完成任务。只有任务确实需要时才调用工具。',
      `${cwd && `需要保存文件时用 save_file，只能写入本次会话的工作目录：${cwd}。执行脚本用 run_script，它的 script 只能是已存在的脚本文件的绝对路径；命令或代码要先用 save_file 存成脚本。`}不要声称做了没有真正做过的事。`,
      skillsText(listSkills(this._surroundings.home)),
    ]
      .filter(Boolean)
      .join('\n\n')
  }
}
