/*
 * Opens the tools through the skills dialog and waits for their list.
 */
import type { Page } from 'playwright-core'

export async function openTools(page: Page): Promise<void> {
  await page.click('[data-page=skills]')
  await page.click('.dialog [data-do=tools]')
  await page.locator('.tool-list').waitFor()
}
