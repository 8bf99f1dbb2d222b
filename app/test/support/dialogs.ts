import type { Page } from 'playwright-core'

/** Closes every dialog as a user does, and gives up what was typed. */
export async function leaveDialogs(page: Page): Promise<void> {
  while ((await page.locator('#modal-root > .mask').count()) > 0) {
    await page.locator('#modal-root > .mask').first().locator('[data-close]').first().click()
    const question = page.locator('.mask.above .main')
    if (await question.isVisible()) await question.click()
  }
}
