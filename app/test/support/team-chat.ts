/** A team's chat in the window. */

import type { Page } from 'playwright-core'
import { answered } from './answered'
import type { RunningApplication } from './running-application'
import { agentInput, TEAM_CONNECTION, teamInput } from './team-models'

/** Teams of 甲, 乙, 丙 and 丁, on the models at this address. Answers their ids. */
export async function foundTeams(application: RunningApplication, baseURL: string, policy = {}, count = 1) {
  await application.request('modelSave', { ...TEAM_CONNECTION, baseURL })
  const modelId = answered(await application.request('modelList')).configs[0]!.id
  for (const name of '甲乙丙丁') await application.request('agentSave', agentInput(name, modelId))
  const agentIds = answered(await application.request('agentList')).map(({ id }) => id)
  const ids: string[] = []
  while (ids.length < count)
    ids.push(answered(await application.request('teamSave', teamInput(modelId, agentIds, policy))).id)
  return ids
}

/** Of the first team, from the main page. */
export async function enterTeamChat(page: Page): Promise<void> {
  await page.click('[data-page=teams]')
  await page.locator('.dialog [data-do=enter]').first().click()
  await page.locator('#team-view .side-row').first().waitFor()
}
