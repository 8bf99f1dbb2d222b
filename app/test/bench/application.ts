/** The whole application on a temporary folder, for as long as a measurement takes. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { type ApplicationOptions, RunningApplication } from '../support/running-application'

export async function benchApplication(options?: ApplicationOptions) {
  const folder = mkdtempSync(join(tmpdir(), 'oltrane-bench-'))
  const application = await RunningApplication.start(folder, options)
  return Object.assign(application, {
    folder,
    async [Symbol.asyncDispose]() {
      await application.stop()
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  })
}

/** Answers its page, which knows the model by then. */
export async function connectModel(application: RunningApplication, baseURL: string): Promise<Page> {
  const connection = { name: 't', provider: 't', model: 'm', baseURL, apiKey: 'k', standalone: true }
  await application.request('modelSave', connection)
  await application.page.reload()
  return application.page
}
