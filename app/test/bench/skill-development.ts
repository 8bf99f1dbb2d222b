/** The page with 500 skills, and while a session streams 200 pieces a second into a log of 100,000 characters. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { startModelServer } from '../support/model-server'
import { benchApplication, connectModel } from './application'
import { EVERY_MS, figuresWhileTyping, pieces, send } from './chat-streaming'
import { type Figure, median } from './figures'

/**
 * The page gets this number as an argument, because a function run by `evaluate` can't see the
 * variables of this module.
 */
const SKILLS = 500
const OPENINGS = 5

/**
 * Measures the opening of the skill list first, while no session is streaming, and only then
 * switches the mode and sends the message whose answer fills the log.
 */
export async function measureSkillDevelopment(): Promise<Figure[]> {
  await using server = await startModelServer(() => ({ pieces: pieces(true), everyMs: EVERY_MS }))
  await using application = await benchApplication()
  // The skills must be in place before the list is first opened, since the measurement waits for
  // an entry for each of them.
  for (let number = 0; number < SKILLS; number++) {
    const skill = join(application.home, '.dsh', 'skills', `skill-${number}`)
    mkdirSync(skill, { recursive: true })
    const description = '按招标文件的要求检查投标文件的格式，并生成一份报告。'.repeat(3)
    writeFileSync(join(skill, 'SKILL.md'), `---\nname: skill-${number}\ndescription: ${description}\n---\n`)
  }
  const page = await connectModel(application, server.baseURL)
  const blocks: number[] = []
  // The openings run in turn on one page. Their median keeps a single disturbed opening from
  // deciding the figure.
  while (blocks.length < OPENINGS) blocks.push(await longestBlockOfOpening(page))
  await page.click('[data-mode=skdev]')
  await send(page, '长文')
  return [
    {
      what: `longest block while the dialog opens with ${SKILLS} skills`,
      value: median(blocks),
      unit: 'ms',
      atMost: 50,
    },
    ...(await figuresWhileTyping(page, 'a skill is written')),
  ]
}

/** The longest time in which no timer comes round, from the press until the list has been painted. */
const longestBlockOfOpening = (page: Page): Promise<number> =>
  page.evaluate(async skills => {
    let longest = 0
    // Infinity keeps the loop going until the list is there; from then on it has a deadline, 300
    // ms later, so that work following the list is caught too.
    let paintedAt = Number.POSITIVE_INFINITY
    document.querySelector<HTMLElement>('[data-page=skills]')!.click()
    for (let last = performance.now(); last < paintedAt + 300; last = performance.now()) {
      await new Promise(resolve => setTimeout(resolve))
      // An idle page comes back from the timer within a few milliseconds. If a task of 80 ms runs
      // in between, this gap is at least 80.
      longest = Math.max(longest, performance.now() - last)
      // The child at index 499 exists once 500 entries do. The minimum keeps the first sighting,
      // so later rounds can't push the deadline back.
      if (document.querySelector('.skills')?.children[skills - 1]) paintedAt = Math.min(paintedAt, performance.now())
    }
    // Closes the dialog again, so that the next round opens it anew.
    document.querySelector<HTMLElement>('[data-close]')!.click()
    return longest
  }, SKILLS)
