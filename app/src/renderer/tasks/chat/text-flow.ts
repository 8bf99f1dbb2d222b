/**
 * Models and networks deliver text in bursts, and the pieces of a long answer come only once a second. Each burst is
 * spread over the time until the next one is likely to come, so that the text flows.
 */

const [SHORTEST_MS, LONGEST_MS] = [100, 1100]
/** Nothing more comes, and whoever waits for the end shall have it. */
const REST_MS = 300
const FRAME_MS = 1000 / 60

/** Answers how much of a growing text to show by now. */
export function textFlow(start: number): (text: string, isGrowing: boolean) => number {
  let place = start
  let length = start
  let grewAt = 0
  let paintedAt = 0
  let speed = 0
  return (text, isGrowing) => {
    const now = performance.now()
    if (place === length) paintedAt = now - FRAME_MS
    if (text.length !== length) {
      speed = (text.length - place) / Math.min(Math.max(now - grewAt, SHORTEST_MS), LONGEST_MS)
      length = text.length
      grewAt = now
    }
    if (!isGrowing) speed = Math.max(speed, (length - place) / REST_MS)
    place += speed * (now - paintedAt)
    paintedAt = now
    let shown = Math.ceil(place)
    if (/[\ud800-\udbff]/.test(text.charAt(shown - 1))) shown++
    // A hidden window gets hardly any frames.
    if (shown >= length || document.hidden) shown = place = length
    return shown
  }
}
