import type { Page } from 'playwright-core'

/**
 * Toasts go by themselves: whoever waited for one to be missing would always succeed. So they are read at once, after
 * something else has been waited for that comes later.
 */
export const toastsNow = (page: Page, kind = ''): Promise<string[]> => page.locator(`.toast${kind}`).allInnerTexts()
