/** How the steps of a drawing call what other steps give them, and what the user fills in. */
import { withTexts } from '../../../shared/json'
import { textsIn } from '../../../system/model-replies'
import { headOf, namesIn, withNames } from '../templates'
import type { Drawing } from './drawing'
import { namesGiven, type Step } from './written-steps'

export function inOwnNames({ steps: drawn, about, flow }: Drawing) {
  const inputs = about.inputs === undefined ? undefined : textsIn(about.inputs)
  const isInput = (name: string) => inputs?.some(input => input === name || input === headOf(name))
  const steps = flow ? drawn : withNamedResults(drawn, isInput)
  const { nameOf, known } = namesGiven(steps, flow)
  const isKnown = (name: string) => known.has(headOf(name)) || isInput(name) === true
  const ownName = (given: string, user: Step) => {
    // Some say whose value it is: "inputs.周次".
    const name = isKnown(given) ? given : given.replace(/^(?:inputs|vars)\./, '')
    if (isKnown(name)) return name
    const [head, own] = [headOf(name), nameOf(headOf(name))]
    const rest = name.slice(head.length)
    const answer = steps.find(step => step !== user && step.kind === 'llm' && isNamed(step, head))
    if (answer) return nameOf(answer.outputVar, 'aiText') + (answer.format === 'json' ? rest : '')
    // A step keeps "总金额元" for "总金额（元）", by which the others still call it.
    return known.has(own) ? own + rest : name
  }
  // What the user fills in is for some step, also where its model has left out the braces.
  const unused = inputs?.filter(name => !namesIn(steps).some(used => used.endsWith(name))) ?? []
  const inBraces = (text: string) =>
    text.replace(SINGLE_BRACES, (whole, name: string) => (isKnown(name) ? `{{${name}}}` : whole))
  const read = steps.map((step): Step => {
    const args = withTexts(step.args, text => (unused.includes(text) ? `{{${text}}}` : text))
    // What a repair has left alone stays as the user has written it.
    const written = flow ? step : withTexts({ ...step, args }, inBraces)
    return withTexts(written, text => withNames(text, name => ownName(name, step)))
  })

  /** Where nobody has said what the user fills in, only the names of steps count as a slip. */
  const unknownIn = ({ cond: _cond, unclear: _unclear, ...step }: Step): string[] => {
    const isSlip = (name: string) => inputs !== undefined || steps.some(each => isNamed(each, headOf(name)))
    return flow ? [] : [...new Set(namesIn(step).filter(name => !isKnown(name) && isSlip(name)))]
  }
  return { steps: read, known, isInput, nameOf, unknownIn }
}

const SINGLE_BRACES = /(?<!\{)\$?\{([^{}"':,\n]{1,40})\}(?!\})/g

const isNamed = ({ key, label }: Step, name: string): boolean => name !== '' && (key === name || label === name)

/** On other platforms a step's result is called by the step's name, and some put it into a field. */
function withNamedResults(steps: readonly Step[], isInput: (name: string) => boolean | undefined): Step[] {
  const { known } = namesGiven(steps, undefined)
  const isResult = (name: string) =>
    !known.has(headOf(name)) && !isInput(name) && !/^[^.]+\.(?:output|result)s?\b/.test(name)
  const names = namesIn(steps).filter(isResult).map(headOf)
  return steps.map(step => {
    const own = namesIn(step).map(headOf)
    const name = names.find(head => step.kind === 'tool' && isNamed(step, head) && !own.includes(head))
    return name ? { ...step, store: [...(step.store ?? []), { name, path: '' }] } : step
  })
}
