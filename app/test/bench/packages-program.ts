/** Packs the application folder that it is given, as an installed copy packs its own, and exports a skill. */
import { join } from 'node:path'
import { runProcess } from '../../src/system/processes'
import { skillText, writeFiles } from '../support/skills'
import type { Figure } from './figures'
import { benchServices, timeAndBlock, timeOf } from './measuring'

async function measure(application: string): Promise<Figure[]> {
  // Set before the services are created, so that they find it whenever they read the environment.
  process.env.OLTRANE_APP_DIR = application
  await using services = await benchServices()
  const { packageService, skills, folder: outDir } = services
  // Memory is compared with the level after the services have started, so their own footprint
  // isn't taken for growth. Sampling stops before the bare archiver runs.
  const before = process.memoryUsage.rss()
  let most = before
  const watch = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss())
  }, 50)
  const build = await timeAndBlock(() => packageService.buildPackage({ outDir, name: '平台' }))
  clearInterval(watch)
  const archiver = join(application, `resources/tools/7za-${process.arch}.exe`)
  // The same folder goes through the bundled archiver alone, so the ratio shows what the
  // application's build adds. Both archives land in the temporary folder, which is removed when
  // the services are disposed of.
  const bare = await timeOf(() =>
    runProcess(archiver, ['a', '-t7z', '-mx=5', join(outDir, 'bare.7z'), join(application, '*')]),
  )

  // Spreads 2,000 files over 20 folders: index 1234 becomes `part-14/1234.txt`. Each holds 1,000
  // characters of three bytes in UTF-8, about 6 MB in all.
  const files = Object.fromEntries(
    Array.from({ length: 2000 }, (_, index) => [`part-${index % 20}/${index}.txt`, '字'.repeat(1000)]),
  )
  writeFiles(join(skills.dshSkillsDir(), 'many'), { ...files, 'SKILL.md': skillText('many') })
  const exported = await timeAndBlock(() =>
    packageService.exportSystemPackage({ outDir, name: '包', selection: { skillNames: ['many'] } }),
  )
  return [
    { what: 'a build, against the bare archiver', value: build.time / bare, unit: '×', atMost: 1.2 },
    { what: 'its longest block of the event loop', value: build.block, unit: 'ms', atMost: 50 },
    { what: 'growth of the process', value: (most - before) / 1e6, unit: 'MB', atMost: 30 },
    { what: 'longest block while 2,000 files are exported', value: exported.block, unit: 'ms', atMost: 50 },
  ]
}

// The parent parses the whole standard output as JSON, so nothing else may be printed there. The
// explicit exit doesn't wait for handles that are still open.
void measure(process.argv[2]!).then(figures => {
  console.log(JSON.stringify(figures))
  process.exit()
})
