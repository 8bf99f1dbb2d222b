import type { Page } from 'playwright-core'

export async function openTools(page: Page): Promise<void> {
  await page.evaluate('openToolsModal()')
  await page.locator('.tool-list').waitFor()
}
