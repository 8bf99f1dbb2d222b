/** Method, address and headers of an interface, as far as the user has typed them. A model says which they are. */
import { fieldsOf, textOrJson } from '../../../shared/json'
import { HTTP_METHODS, outsideName, type ToolDraft, type ToolParam } from '../../../shared/tools'
import { inWords } from '../../../system/model-replies'

/** Between the folders of a path, and at its placeholders: some write base and path apart. */
const PIECES = /(?=\/)|\{[^{}]*\}/

export function typedRoute(
  { method, url, headers }: Record<string, unknown>,
  hint: string,
  params: readonly ToolParam[],
): ToolDraft['http'] {
  const isWord = (verb: string) => new RegExp(`(?<![a-z])${verb}(?![a-z])`, 'i').test(hint)
  const verb = HTTP_METHODS.find(known => known === inWords(method).toUpperCase() && isWord(known))
  const [, host = '', route = '', query = ''] = /^((?:https?:\/\/)?[^/?\s]*)([^?\s]*)\??(\S*)/i.exec(inWords(url)) ?? []
  const bareHost = host.replace(/^https?:\/\//i, '')
  const hasHost = bareHost !== '' && hint.includes(bareHost)
  const scheme = ['https://', 'http://'].find(each => hint.includes(each + bareHost)) ?? 'http://'
  const isRouteTyped = route.length > 1 ? route.split(PIECES).every(piece => hint.includes(piece)) : hasHost
  const pairs = query.split('&').flatMap(pair => {
    const [key = ''] = pair.split('=')
    const param = params.find(each => outsideName(each) === key)
    // Where the values don't go into the address by themselves, they have a place in it.
    if (param) return verb === undefined || verb === 'GET' || verb === 'DELETE' ? [] : `${key}={${param.name}}`
    return pair && hint.includes(pair) ? pair : []
  })
  const typed = Object.entries(fieldsOf(headers)).flatMap(([name, value]): [string, string][] =>
    [name, textOrJson(value)].every(text => text.trim() !== '' && hint.includes(text))
      ? [[name, textOrJson(value)]]
      : [],
  )
  return {
    ...(verb && { method: verb }),
    ...(hasHost && { baseUrl: scheme + bareHost }),
    ...(typed.length > 0 && { headers: Object.fromEntries(typed) }),
    ...(isRouteTyped && { path: (route || '/') + (pairs.length > 0 ? `?${pairs.join('&')}` : '') }),
  }
}
