/** How a window feels while somebody types into it. */
import type { Page } from 'playwright-core'
import { median } from './figures'

/** The middle one counts, because whatever else the machine does disturbs some of them. */
const SPELLS = 5
const KEYS = 25

export async function typeAndWatch(page: Page, field: string): Promise<(figure: keyof Spell) => number> {
  await watchFrames(page)
  // Once and before: Playwright looks for the field among all elements, which would hold up a page that has many.
  await page.focus(field)
  const spells: Spell[] = []
  while (spells.length < SPELLS) spells.push(await typeAWhile(page))
  return figure => median(spells.map(spell => spell[figure]))
}

interface Spell {
  framesPerSecond: number
  longestFrame: number
  /** From pressing a key until its letter is painted. */
  longestKeyWait: number
}

interface Timings {
  frames: number[]
  keys: number[]
}

async function watchFrames(page: Page): Promise<void> {
  await page.evaluate(() => {
    const timings: Timings = { frames: [], keys: [] }
    Object.assign(window, { timings })
    const noteFrame = (time: number) => {
      timings.frames.push(time)
      requestAnimationFrame(noteFrame)
    }
    requestAnimationFrame(noteFrame)
    new PerformanceObserver(list => {
      for (const { name, duration } of list.getEntries()) if (name === 'keydown') timings.keys.push(duration)
    }).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit)
  })
}

async function typeAWhile(page: Page): Promise<Spell> {
  const take = () =>
    page.evaluate(() => {
      const { frames, keys } = (window as unknown as { timings: Timings }).timings
      return { frames: frames.splice(0), keys: keys.splice(0) }
    })
  await take()
  await page.keyboard.type('a'.repeat(KEYS), { delay: 80 })
  const { frames, keys } = await take()
  const lengths = frames.slice(1).map((time, index) => time - frames[index]!)
  return {
    framesPerSecond: (1000 * lengths.length) / (frames.at(-1)! - frames[0]!),
    longestFrame: Math.max(...lengths),
    longestKeyWait: Math.max(0, ...keys),
  }
}
