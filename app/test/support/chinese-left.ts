import type { Page } from 'playwright-core'

/** What a user who reads no Chinese stumbles over: all but the user's own data. */
export const chineseLeft = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const chinese = /[\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]/
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
    // Tooltips elsewhere hold names and paths of the user.
    const left = [...document.querySelectorAll<HTMLElement>('#process-panel [title]')]
      .filter(({ title }) => chinese.test(title))
      .map(({ title }) => title)
    while (texts.nextNode()) {
      const { data, parentElement } = texts.currentNode as Text
      if (chinese.test(data) && parentElement!.translate) left.push(data)
    }
    return left
  })
