/** A machine with skill folders of its own, for tests of everything that works on skills. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { SkillsService } from '../../src/main/skills'
import type { SkillHealthReport, SkillUploadWarning } from '../../src/shared/skills'
import { memoryCommon } from './memory-common'
import { scratchDir } from './scratch'

/**
 * Both values go in as they are, without quoting, so a name with a colon or a line break changes
 * the front matter itself. With 'pdf' alone the description is "Does pdf".
 */
export const skillText = (name: string, description = `Does ${name}`): string =>
  `---\nname: ${name}\ndescription: ${description}\n---\n`

/**
 * The keys of `files` are paths below `dir`. Answering `dir` lets a caller create and fill a
 * folder in one expression.
 */
export function writeFiles(dir: string, files: Record<string, string>): string {
  for (const [path, content] of Object.entries(files)) {
    // Writing a file doesn't create its folder; `recursive` also keeps a second file in the same
    // folder from failing.
    mkdirSync(dirname(join(dir, path)), { recursive: true })
    writeFileSync(join(dir, path), content)
  }
  return dir
}

export function skillMachine({ protectedSkills = [] as string[], singleUser = true } = {}) {
  const root = scratchDir()
  const common = memoryCommon()
  const settings = { dshHome: join(root, 'backend') }
  const warnings: SkillUploadWarning[] = []
  const reports: SkillHealthReport[] = []
  // Each call builds another service on the same records, folders and event lists, so a test can
  // see what a restart finds.
  const start = () =>
    new SkillsService({
      ...common,
      // Looked up at each write, so a `storeWrite` that a test replaces on `common` later still
      // takes effect.
      storeWrite: (...write) => common.storeWrite(...write),
      getScope: () => common.scope,
      // The same object each time: a changed `dshHome` reaches the service, whereas `enabled`
      // below keeps the path computed at the start.
      getSettings: () => settings,
      getUserDataDir: () => join(root, 'user'),
      getAppPath: () => join(root, 'app'),
      emit: (event, payload) => {
        if (event === 'skillWarning') warnings.push(payload as SkillUploadWarning)
        if (event === 'skillReport') reports.push(payload as SkillHealthReport)
      },
      protectedSkills: new Set(protectedSkills),
      singleUser,
    })
  const skills = start()
  return {
    root,
    common,
    settings,
    warnings,
    reports,
    start,
    skills,
    enabled: join(settings.dshHome, 'skills'),
    disabled: join(root, 'user', 'skills-disabled'),
    shipped: join(root, 'app', 'skills'),
    backups: join(root, 'user', 'skills-backup'),
    stage: join(root, 'user', 'skills-upload-stage'),
    // Asks the first service, not one from a later `start()`. An unknown name gives undefined,
    // despite the type.
    named: (name: string) => skills.list().find(skill => skill.name === name)!,
  }
}
