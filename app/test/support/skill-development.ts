/** Skill development on a machine of the test's own, with one model. */
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { SkillDevService } from '../../src/main/skills/development'
import type { Backend } from '../../src/main/skills/development/backend-loop'
import type { ModelConfig } from '../../src/shared/connections/chat-models'
import type { SkillDevData, SkillDevEvent, SkillDevNews, SkillDevParams } from '../../src/shared/skills/development'
import { skillMachine } from './skills'

/**
 * Only the id `m` finds a model. Fields given in `model` replace the defaults one by one, so a new
 * `name` alone keeps provider `p`.
 */
export function skillDevelopment(model: Partial<ModelConfig>, backend: Backend = {}) {
  const machine = skillMachine()
  const events: SkillDevNews[] = []
  // Spread first, so that the entries below win over the same names in `backend`.
  const service = new SkillDevService({
    ...backend,
    models: { get: id => (id === 'm' ? ({ name: '甲', provider: 'p', model: 'm', ...model } as ModelConfig) : null) },
    skills: machine.skills,
    getUserDataDir: () => join(machine.root, 'user'),
    emit: (_name, payload) => events.push((payload as SkillDevEvent).event),
  })
  onTestFinished(() => service.dispose())
  const told = <Type extends keyof SkillDevData>(wanted: Type) =>
    events.flatMap(({ type, data }) => (type === wanted ? [data as SkillDevData[Type]] : []))
  const start = (params: SkillDevParams = {}) => {
    // Emptied in place, because the caller holds this same array. An end left from an earlier run
    // would also make `ended` count two.
    events.length = 0
    return service.start({ modelId: 'm', requirement: '数一数', name: 'demo', ...params })
  }
  /** The data of the last event, whichever kind it is. */
  const ended = () =>
    vi.waitFor(() => {
      const ends = [...told('done'), ...told('error')]
      // Fails and is tried again while there is no end yet; with two ends it keeps failing until
      // the wait runs out.
      expect(ends).toHaveLength(1)
      return ends[0]!
    })
  return {
    ...machine,
    service,
    events,
    dir: join(machine.root, 'user', 'skill-dev', 'demo'),
    told,
    start,
    ended,
    // The wait begins once `start` has resolved; if it rejects, that error comes through at once.
    finish: (params?: SkillDevParams) => start(params).then(ended),
  }
}
