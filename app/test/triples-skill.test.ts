/** Agents' tool for triple knowledge bases lies in a skill's folder, which the user can switch, delete and move. */
import { execFileSync } from 'node:child_process'
import { cpSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { SKILL_NAME } from '../src/main/knowledge/triples'
import { createServices, type Services } from '../src/main/services'
import { scratchDir } from './support/scratch'

// Each test builds the services in this process over a scratch folder, creates a base, changes the
// skill and then runs the tool as a child process. The tool's `ok: true` is the measure
// throughout: whatever happens to the skill, a bound base must stay within reach. `start` puts the
// backend's home below the same folder through the environment, which the child inherits, and this
// hook restores the environment after each test.
afterEach(() => void vi.unstubAllEnvs())

function start(userDataDir: string): Services {
  vi.stubEnv('QUOR_VANE_DSH_HOME', join(userDataDir, 'backend'))
  return createServices({
    userDataDir,
    log: () => {},
    emit: () => {},
    secretProtector: () => ({ seal: text => Buffer.from(text), unseal: sealed => sealed.toString() }),
  })
}

const skillOf = ({ skills }: Services) => skills.list().find(({ name }) => name === SKILL_NAME)!

/** Runs the tool that a step's instruction would name. */
function askAsAgent({ tavrin }: Services, id: string): unknown {
  // The base is bound anew before the path is asked for, so each call after a change goes through
  // binding again. If the tool exits with an error, execFileSync throws before anything is parsed.
  tavrin.boundKbs([id])
  return JSON.parse(execFileSync(process.execPath, [tavrin.cliPath(), 'stats', '--kb', id], { encoding: 'utf8' }))
}

test('the skill stays disabled over a start and can be enabled again, and bound agents keep their tool', async () => {
  const userDataDir = scratchDir()
  const first = start(userDataDir)
  const { id } = await first.tavrin.create({ name: '工地' })
  first.skills.toggle(skillOf(first).id)
  expect(askAsAgent(first, id)).toMatchObject({ ok: true })

  const second = start(userDataDir)
  expect(askAsAgent(second, id)).toMatchObject({ ok: true })
  // Checked after the tool has run, so it also shows that binding a base doesn't switch the skill
  // on again.
  expect(skillOf(second).enabled).toBe(false)
  second.skills.toggle(skillOf(second).id)
  expect(skillOf(second).enabled).toBe(true)
  expect(askAsAgent(second, id)).toMatchObject({ ok: true })
})

test.each<[string, (services: Services) => unknown]>([
  ['the skill is deleted', services => services.skills.remove(skillOf(services).id)],
  ['the backend gets another home', ({ settings }) => settings.set({ dshHome: scratchDir() })],
  [
    'a package brings the skill from another machine',
    ({ skills, tavrin }) => {
      const dir = scratchDir()
      cpSync(tavrin.skillDir(), dir, { recursive: true })
      // The copy now names a root that doesn't hold the base, as a skill from elsewhere would.
      writeFileSync(join(dir, 'root.json'), JSON.stringify({ root: scratchDir() }))
      skills.importSystemSkills([{ name: SKILL_NAME, dir }])
    },
  ],
])('bound agents still have their tool when %s', async (_what, change) => {
  const services = start(scratchDir())
  const { id } = await services.tavrin.create({ name: '工地' })
  // The result isn't awaited, so a change must have done its work by the time it returns.
  change(services)
  expect(askAsAgent(services, id)).toMatchObject({ ok: true })
})
