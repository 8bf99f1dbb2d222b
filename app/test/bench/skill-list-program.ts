/** Lists many skills, over and over, in a process of its own. */
import { mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { bareServices } from '../support/bare-services'

export interface SkillListFigures {
  skills: number
  /** In milliseconds, like the next one: the first list reads every skill. */
  firstList: number
  /** The median of lists in which nothing has changed. */
  unchangedList: number
  /** How many files those lists wrote. */
  written: number
}

const SKILLS = 500
const LISTS = 101

/** Skills lie in the backend's home, which is a folder in this one. */
const home = homedir()
const { skills } = bareServices(join(home, 'data'))

for (let number = 1; number <= SKILLS; number++) {
  const folder = join(skills.dshSkillsDir(), `skill-${number}`)
  mkdirSync(folder, { recursive: true })
  const text = 'What to do, step by step.\n'.repeat(400)
  writeFileSync(join(folder, 'SKILL.md'), `---\nname: skill-${number}\ndescription: Does ${number}\n---\n${text}`)
}

const timeOf = (work: () => unknown): number => {
  const start = performance.now()
  work()
  return performance.now() - start
}

/** When each file was written; one that is replaced has another number. */
const files = (): string[] =>
  (readdirSync(home, { recursive: true }) as string[]).map(path => {
    const { ino, mtimeMs } = statSync(join(home, path))
    return `${path} ${ino} ${mtimeMs}`
  })

const firstList = timeOf(() => skills.list())
const before = new Set(files())
const times = Array.from({ length: LISTS }, () => timeOf(() => skills.list())).sort((a, b) => a - b)
const figures: SkillListFigures = {
  skills: skills.list().length,
  firstList,
  unchangedList: times[LISTS >> 1] ?? Number.NaN,
  written: files().filter(file => !before.has(file)).length,
}
console.log(JSON.stringify(figures))
// Services listen to the agent backend until somebody ends them.
process.exit()
