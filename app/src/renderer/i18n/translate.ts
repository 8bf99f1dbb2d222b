/**
 * The interface language. Texts with a key come from the key tables in both languages. Everything else the page writes
 * in Chinese, and in English mode the phrases that the table knows are replaced when a text enters the page. Only what
 * is shown changes, never what is stored: nothing that the user can edit is touched, nor anything below an element
 * marked `translate="no"`, which is where names, paths, requests and answers stand.
 */

import { CHINESE, getLang, translateText } from '../../shared/english/texts'
import { KEYS } from './keys'

let observer: MutationObserver | undefined

/** What stands in a text since it was translated. Once more, and the names in it would no longer be known as such. */
const shown = new WeakMap<Text, string>()

export function t(key: string): string {
  const texts = KEYS[key]
  return texts ? texts[getLang() === 'en' ? 1 : 0] || texts[0] : key
}

export function applyI18n(root: ParentNode = document): void {
  document.documentElement.lang = getLang() === 'en' ? 'en' : 'zh-CN'
  fillKeyedTexts(root)
  document.title = t('app.title')
}

export function fillKeyedTexts(root: ParentNode): void {
  for (const element of root.querySelectorAll<HTMLElement>('[data-i18n]')) {
    const lines = t(element.dataset.i18n!).split('<br/>')
    element.replaceChildren(...lines.flatMap((line, index) => (index ? [document.createElement('br'), line] : [line])))
  }
  for (const element of root.querySelectorAll<HTMLInputElement>('[data-i18n-ph]')) {
    element.placeholder = t(element.dataset.i18nPh!)
  }
  for (const element of root.querySelectorAll<HTMLElement>('[data-i18n-title]')) {
    element.title = t(element.dataset.i18nTitle!)
    // Those of the toolbar have no other label.
    if (element instanceof HTMLSelectElement) element.ariaLabel = element.title
  }
}

export async function loadEnglish(): Promise<void> {
  if (globalThis.ENGLISH) return
  const script = document.createElement('script')
  const ended = new Promise(resolve => {
    script.onload = resolve
    script.onerror = resolve
  })
  script.src = 'i18n/english.js'
  document.head.append(script)
  await ended
}

export function translateDom(root: Node = document.body): void {
  if (getLang() !== 'en') return
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const texts = root instanceof Text ? [root] : []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  texts.forEach(translateNode)
}

function translateNode(node: Text): void {
  const parent = node.parentElement
  if (!CHINESE.test(node.data) || shown.get(node) === node.data || !parent || belongsToUser(parent)) return
  const translated = translateText(node.data)
  if (translated === node.data) return
  // An option without a value of its own answers its text, which would then be the translated one.
  if (parent instanceof HTMLOptionElement) parent.setAttribute('value', parent.value)
  node.data = translated
  shown.set(node, translated)
}

const belongsToUser = (element: HTMLElement): boolean =>
  !element.translate || element.isContentEditable || element instanceof HTMLTextAreaElement

/** Follows whatever enters the page from now on. */
export function startAutoTranslate(): void {
  if (observer || typeof MutationObserver === 'undefined') return
  observer = new MutationObserver(changes => {
    if (getLang() !== 'en') return
    for (const { type, target, addedNodes } of changes) {
      if (type === 'characterData') translateDom(target)
      else for (const node of addedNodes) translateDom(node)
    }
  })
  observer.observe(document.body, { subtree: true, childList: true, characterData: true })
}
