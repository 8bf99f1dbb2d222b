/** The triple knowledge bases in the running application: agents use them, and pictures of them leave it. */
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { IpcResult } from '../src/shared/ipc-result'
import { startApplication } from './support/application'
import { callTools, startModelServer } from './support/model-server'

/**
 * Sets up a base, two model connections and an agent for each through the application's requests,
 * and lets a scripted model server make each agent write one triple. The page then shows and
 * exports what they wrote, so the pictures depend on both tasks having finished. `got` unwraps an
 * answer and throws its error message on failure, so a refused request stops the test where it
 * happens and not at some later wait.
 */
async function got<Value>(request: Promise<IpcResult<Value>>): Promise<Value> {
  const answer = await request
  if (!answer.ok) throw new Error(answer.error.message)
  return answer.value
}

test('an agent without a skill writes its base on both kinds of connection, and the graph is exported', async () => {
  const application = await startApplication({ settings: { autoStartBackend: true } })
  const { page } = application
  await got(application.request('appReset', {}))
  const { cli } = await got(application.request('tvList'))
  const kb = await got(application.request('tvCreate', { name: 'A/B 标段' }))
  // A conversation without a tool result gets the tool call, and one with a result gets closing
  // words, so a task writes and then ends. The subject is the model's name, which tells later
  // which connection wrote the triple.
  await using server = await startModelServer(({ body: { model, messages } }) =>
    messages.some(({ role }) => role === 'tool')
      ? ['已写入']
      : callTools([
          'run_script',
          { script: cli, args: ['add', '--kb', kb.id, '--s', model, '--p', '写', '--o', '塔吊'] },
        ]),
  )
  await got(application.request('backendStart'))
  await got(application.request('projectCreate', { name: '项目', baseDir: application.documents }))
  const subjects = async () => (await got(application.request('tvTriples', kb.id))).rows.map(({ sName }) => sName)
  for (const model of ['routed', 'direct']) {
    const connection = { name: model, provider: model, model, apiKey: 'k', baseURL: server.baseURL }
    await got(application.request('modelSave', { ...connection, standalone: model === 'direct' }))
    const modelConfigId = (await got(application.request('modelList'))).configs.find(({ name }) => name === model)!.id
    await got(application.request('agentSave', { name: model, modelConfigId, tvKbIds: [kb.id] }))
    const agentId = (await got(application.request('agentList'))).find(({ name }) => name === model)!.id
    await got(application.request('taskStart', { mode: 'agent', agentIds: [agentId], message: '记下来' }))
    // The start of a task doesn't show that its triple is written, so the base is read again until
    // the subject turns up.
    await expect.poll(subjects).toContain(model)
  }

  await page.click('[data-page=tavrin]')
  await page.click('[data-shows=graph]')
  // The triples are routed–写–塔吊 and direct–写–塔吊. They share their object, which leaves three
  // entities.
  await page.locator('.tv-legend', { hasText: '3 个实体' }).waitFor()
  const [png, pdf] = [join(application.documents, '图.png'), join(application.documents, '图.pdf')]
  for (const file of [png, pdf]) {
    await page.click(`[data-do=${file.slice(-3)}]`)
    await application.choose(file)
    await page.locator('.toast', { hasText: file }).waitFor()
  }
  // A PNG file starts with one byte outside ASCII, followed by these three letters.
  expect(readFileSync(png).subarray(1, 4).toString()).toBe('PNG')
  execFileSync('qpdf', ['--check', pdf])
  // Without an output name, pdftoppm writes a PGM image to its standard output, one byte for each
  // pixel. Its short text header fits into the 20 bytes skipped, and a few pixels lost with it
  // don't matter.
  const shades = execFileSync('pdftoppm', ['-gray', '-r', '96', pdf]).subarray(20)
  expect(shades.filter(shade => shade < 60).length / shades.length).toBeGreaterThan(0.9)
  // Over nine tenths of the page must be dark, so this looks for lighter pixels that show
  // something drawn on it.
  expect(shades.filter(shade => shade > 100 && shade < 220).length).toBeGreaterThan(300)

  await page.click('[data-shows=io]')
  await page.click('[data-panel=io] [data-do=save]')
  await page.click('dialog.browse .accept')
  // The slash in the base's name can't stand in a file name, so "A/B" is saved as "A_B".
  await page.locator('.toast', { hasText: 'Tavrin-A_B 标段.csv' }).waitFor()
})
