/*
 * Opens the page in English and walks through the skills dialog: a refused switch, recommended
 * rules enabled first singly and then together, and the forms of two further dialogs. The test
 * itself answers `skillList` and `skillToggle`, while the enabled rules are read back from the
 * settings service at the end. The steps build on each other, so their order matters. Most
 * expectations poll, because the page redraws after asynchronous answers.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { chineseLeft } from '../../../../test/support/chinese-left'
import { openPage } from '../../../../test/support/page-window'
import { scratchDir } from '../../../../test/support/scratch'
import { writeFiles } from '../../../../test/support/skills'

/**
 * Must show up as text and not as an image, and its long unbroken run must not make the dialog
 * scroll sideways.
 */
const HOSTILE = `<img src=x>${'长'.repeat(10_000)}`

test('in English: a refused switch goes back, and recommended rules are enabled', async () => {
  const script = join(writeFiles(scratchDir(), { 'a.py': '' }), 'a.py')
  const localRules = ['甲', '乙'].map(pattern => ({ name: pattern, pattern, script, origin: 'manifest' }))
  const skill = {
    id: '1',
    name: 'demo',
    description: HOSTILE,
    remark: '<b>',
    source: 'user',
    enabled: true,
    localRules,
  }
  const { page, toast, services } = await openPage({
    lang: 'en',
    answers: {
      // The second skill is protected and disabled, so its row has neither the delete button nor
      // the one for local commands.
      skillList: () => [skill, { ...skill, id: '2', name: 'kept', protected: true, enabled: false }],
      skillToggle: () => Promise.reject(new Error('技能不存在')),
    },
  })
  await page.click('[data-page=skills]')
  const row = page.locator('.skill').first()
  await row.locator('.switch').press('Space')
  await expect.poll(toast).toBe('The skill does not exist')
  await expect.poll(() => row.locator('.switch').isChecked()).toBe(true)
  await expect.poll(() => page.locator('.skill').last().locator('button').allInnerTexts()).toEqual(['🔧 Tool nodes'])
  await expect.poll(() => page.locator('.dialog :is(img, b)').count()).toBe(0)
  await expect.poll(() => page.$eval('.dialog-body', body => body.scrollWidth - body.clientWidth)).toBe(0)
  await expect.poll(() => chineseLeft(page)).toEqual([])

  await row.locator('[data-do=local]').click()
  // The rules have no timeout, so the card shows the default of 900 seconds.
  await expect.poll(() => page.innerText('.dialog .card')).toContain('900')
  await expect.poll(() => chineseLeft(page)).toEqual([])
  // Counts from zero, so this ticks the second rule and leaves the first.
  await page.check('.dialog input >> nth=1')
  await page.click('[data-do=ticked]')
  await expect.poll(() => row.locator('.chip').innerText()).toContain('1/2')
  await row.locator('[data-do=local]').click()
  await page.click('.dialog [data-do=all]')
  await expect.poll(() => row.locator('.chip').innerText()).toMatch(/^✅.*2\/2/)
  // The second rule was sent twice, first alone and then with `all`, and still there are just two
  // saved rules.
  expect(services.settings.getRaw().localCommands.map(({ sourceSkill }) => sourceSkill)).toEqual(['demo', 'demo'])

  for (const dialog of ['promote', 'develop']) {
    await page.click(`[data-do=${dialog}]`)
    await page.locator('.dialog form').waitFor()
    await expect.poll(() => chineseLeft(page)).toEqual([])
    await page.click('[data-close]')
  }
})
