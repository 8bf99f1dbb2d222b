/**
 * The interface language. Texts with a key come from the key tables in both languages. Everything else the page writes
 * in Chinese, and in English mode the phrases that the table knows are replaced when a text enters the page. Only what
 * is shown changes, never what is stored: nothing that the user can edit is touched, nor anything below an element
 * marked `translate="no"`, which is where names, paths, requests and answers stand.
 */

import { withGrammar } from './grammar'
import { KEYS } from './keys'
import type { Phrase } from './phrase'

export type Lang = 'zh' | 'en'

/** With their punctuation, which may stand alone between two values. */
const CHINESE = /[\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]/

let lang: Lang = 'zh'
let observer: MutationObserver | undefined

export const getLang = (): Lang => lang

export function setLang(wanted: string): void {
  lang = wanted === 'en' ? 'en' : 'zh'
}

export function t(key: string): string {
  const texts = KEYS[key]
  return texts ? texts[lang === 'en' ? 1 : 0] || texts[0] : key
}

export function applyI18n(root: ParentNode = document): void {
  document.documentElement.lang = lang === 'en' ? 'en' : 'zh-CN'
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

/** What English mode knows, which stands in a script of its own. Nothing in Chinese mode. */
export const english = (): typeof globalThis.ENGLISH => (lang === 'en' ? globalThis.ENGLISH : undefined)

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

export function translateText(text: string): string {
  const known = english()
  if (!known || !text) return text
  const { phrases, words } = known
  if (Object.hasOwn(words, text)) return words[text]!
  // A message may name a file, which keeps its name.
  return text
    .split(PATH)
    .map((part, index) => (index % 2 || !CHINESE.test(part) ? part : withGrammar(phrases.reduce(replace, part))))
    .join('')
}

const PATH =
  /((?<=^|[\s：「"（])(?:[a-z]:[\\/]|\\\\|\/)(?=[^\s/])(?:(?!（请|（而非|（如需还原| 等）|）[。；])[^\n，；。」"])*)/i

/** Short words stand inside longer ones as well, which may be anything: 共 is no total in 公共. */
const SHORT = /^[\u4e00-\u9fff]{1,4}$/

function replace(text: string, [chinese, english]: Phrase): string {
  if (!text.includes(chinese)) return text
  const wanted = SHORT.test(chinese)
    ? new RegExp(`(?<![\\u4e00-\\u9fff])${chinese}(?![\\u4e00-\\u9fff])`, 'g')
    : chinese
  return text.replaceAll(wanted, () => english)
}

export function translateDom(root: Node = document.body): void {
  if (lang !== 'en') return
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const texts = root instanceof Text ? [root] : []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  texts.forEach(translateNode)
}

function translateNode(node: Text): void {
  const parent = node.parentElement
  if (!CHINESE.test(node.data) || !parent || belongsToUser(parent)) return
  const translated = translateText(node.data)
  if (translated === node.data) return
  // An option without a value of its own answers its text, which would then be the translated one.
  if (parent instanceof HTMLOptionElement) parent.setAttribute('value', parent.value)
  node.data = translated
}

const belongsToUser = (element: HTMLElement): boolean =>
  !element.translate || element.isContentEditable || element instanceof HTMLTextAreaElement

/** Follows whatever enters the page from now on. Its own changes come back once and find nothing more to replace. */
export function startAutoTranslate(): void {
  if (observer || typeof MutationObserver === 'undefined') return
  observer = new MutationObserver(changes => {
    if (lang !== 'en') return
    for (const { type, target, addedNodes } of changes) {
      if (type === 'characterData') translateDom(target)
      else for (const node of addedNodes) translateDom(node)
    }
  })
  observer.observe(document.body, { subtree: true, childList: true, characterData: true })
}
