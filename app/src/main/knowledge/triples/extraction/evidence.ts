/** Where a text says what a model has found in it: the sentence for the reviewer, and the words between the two ends. */

export interface Evidence {
  /** Empty where the text says nothing like it. */
  sentence: string
  /** Where the object comes first, it stands as "…" in what leads to the subject. */
  between: string
  /** The words from there to the subject. Nothing where that comes first. */
  behindObject?: string
  /** The rest of the sentence. */
  after: string
  /** All words in which it may be said, without the two ends and in the form of `bare`. */
  around: string
}

const MOST_CHARS = 400
const LEAST_LIKENESS = 0.6

export const bare = (text: string): string => text.replace(/[\s《》〈〉「」【】"'“”‘’]/g, '').toLowerCase()

/** For many facts of one text. */
export function evidenceIn(text: string, fileName: string): (subject: string, object: string) => Evidence {
  // Full lines of a PDF end where the paper does.
  const whole = /\.pdf$/i.test(fileName)
    ? text.replace(/(?<=.{15}[\p{Script=Han}，、])\n(?=\p{Script=Han})/gu, '')
    : text
  const sentences = whole.split(/(?<=[。！？])|\n/).filter(sentence => sentence.trim())
  const plain = sentences.map(bare)
  return (subject, object) => {
    const [s, o] = [bare(subject), bare(object)]
    // In a list, the heading above names the subject.
    for (const length of [1, 2, 3]) {
      const found = plain.flatMap((_, index) => {
        const run = plain.slice(index, index + length).join('')
        const distance = run.includes(s) && run.includes(o) ? distanceIn(run, s, o) : undefined
        const sentence = sentences.slice(index, index + length).join(' ')
        return distance ? [{ ...distance, sentence, around: run.replaceAll(s, '…').replaceAll(o, '…') }] : []
      })
      const [nearest] = found.sort((a, b) => a.length - b.length)
      if (nearest) return { ...nearest, sentence: shown(nearest.sentence, object) }
    }
    const likeness = plain.map(sentence => (likenessOf(s, sentence) + likenessOf(o, sentence)) / 2)
    const best = Math.max(...likeness)
    const sentence = best < LEAST_LIKENESS ? '' : sentences[likeness.indexOf(best)]!
    return { sentence: shown(sentence, object), between: '', after: '', around: plain.join('') }
  }
}

function distanceIn(run: string, s: string, o: string) {
  let nearest = { length: Number.POSITIVE_INFINITY, between: '', after: '' }
  for (let place = run.indexOf(o); place >= 0; place = run.indexOf(o, place + 1)) {
    const end = place + o.length
    const start = place < s.length ? -1 : run.lastIndexOf(s, place - s.length)
    const behind = start < 0 ? run.indexOf(s, end) : -1
    const found =
      behind < 0
        ? { between: start < 0 ? '' : run.slice(start + s.length, place), after: run.slice(end) }
        : {
            between: `${run.slice(0, place)}…${run.slice(end, behind)}`,
            behindObject: run.slice(end, behind),
            after: run.slice(behind + s.length),
          }
    const length = start < 0 ? run.length : found.between.length
    if (length < nearest.length) nearest = { length, ...found }
  }
  return nearest
}

/** How many pairs of neighbouring signs of a name the sentence has too. */
function likenessOf(name: string, sentence: string): number {
  const pairs = Array.from({ length: Math.max(1, name.length - 1) }, (_, index) => name.slice(index, index + 2))
  return pairs.filter(pair => sentence.includes(pair)).length / pairs.length
}

function shown(sentence: string, object: string): string {
  const text = sentence.replace(/\s+/g, ' ').trim()
  if (text.length <= MOST_CHARS) return text
  const start = Math.max(0, Math.min(text.indexOf(object) - MOST_CHARS / 2, text.length - MOST_CHARS))
  return `${start > 0 ? '…' : ''}${text.slice(start, start + MOST_CHARS)}${start + MOST_CHARS < text.length ? '…' : ''}`
}
