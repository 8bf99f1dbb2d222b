/** One file that installs the platform: the self-extractor, its configuration, and an archive of the application. */
import { createReadStream, createWriteStream, existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { PackageCounts, PackageProgress } from '../../../shared/distribution'
import type { Settings } from '../../../shared/settings'
import { getEdition, getLang } from '../../../system/edition'
import { bilingual } from '../../../system/user-language'
import { trimmed } from '../../../system/util'
import { forTheUser } from '../../../system/whole-files'
import { isPicture, pictureAddress } from '../../settings/pictures'
import {
  APP_EXE_NAME,
  applicationFolder,
  copyPatiently,
  isDiskFull,
  listApplication,
  runTool,
} from './application-folder'
import {
  README_NAMES,
  readmeContent,
  readmeName,
  setupBatContent,
  setupPs1Content,
  setupShContent,
  sfxConfig,
} from './setup-scripts'

/**
 * The code that must be in every copy, as a path under `resources`. copyApplication looks for it
 * when the copying is done.
 */
const CODE_ARCHIVE = 'app/build/main/index.js'

type Brand = Pick<Settings, 'appTitle' | 'appBrand'>

/**
 * What one build needs. PackageService fills it in, and its `signal` fires when the application
 * quits.
 */
interface Build {
  outDir: string
  name: string
  brand: Brand
  /** Into this folder. */
  writeSystemPackage(folder: string): Promise<PackageCounts>
  onProgress(progress: PackageProgress): void
  signal: AbortSignal
}

/**
 * Checks first, then works in a temporary folder, and gives the result its real name as the last
 * step that can spoil it. A failed check therefore leaves nothing to tidy up.
 */
export async function buildInstaller(build: Build) {
  const { outDir, name, onProgress, signal } = build
  // In a checkout this lays the folder out first, which is why the tools are looked for only
  // afterwards.
  const source = await applicationFolder(signal)
  const archiver = join(source, 'resources', 'tools', `7za-${process.arch === 'arm64' ? 'arm64' : 'x64'}.exe`)
  const sfxStub = join(source, 'resources', 'tools', '7zSD.sfx')
  const file = join(outDir, `${name}.exe`)
  if (!existsSync(archiver)) throw new Error(`缺少打包工具：${archiver}`)
  if (!existsSync(sfxStub)) throw new Error(`缺少自解压模块：${sfxStub}`)
  if (!existsSync(join(source, APP_EXE_NAME))) throw new Error('未找到本程序主程序文件')
  // The rename at the end could replace a file of this name, so an existing one is refused here.
  if (existsSync(file)) throw new Error(`输出文件已存在：${file}（请更换名称或先删除）`)

  // mkdtemp adds six random characters, so the last ten of the path are the folder's own name:
  // `pkg-a1B2c3` gives `pkg-a1B2c3.part` below.
  const work = await mkdtemp(join(tmpdir(), 'pkg-'))
  const [staging, archive] = [join(work, 'staging'), join(work, 'archive.7z')]
  // Under its own name, a cut installer would look finished and stand in the way of the next try.
  const unfinished = join(outDir, `${work.slice(-10)}.part`)
  try {
    await copyApplication(source, staging, build)
    // After the copying, because it replaces some of the files that were copied.
    const counts = await addOwnFiles(staging, build)
    onProgress({ phase: 'compress', message: '正在压缩打包…', percent: 85 })
    await runTool(archiver, ['a', '-t7z', '-mx=5', archive, join(staging, '*')], '7za', signal)
    onProgress({ phase: 'finalize', message: '正在生成安装包…', percent: 95 })
    // The order is fixed: extractor, configuration, archive. The extractor looks for the other two
    // behind itself.
    await writeFile(unfinished, [await readFile(sfxStub), sfxConfig(name)])
    // Appends, since a plain write stream would empty the file first. Streaming keeps a large
    // archive out of memory.
    await pipeline(createReadStream(archive), createWriteStream(unfinished, { flags: 'a' }), { signal })
    // Both names are in the same folder, so this is one step and no half-written `.exe` can be
    // seen.
    await rename(unfinished, file)
    onProgress({ phase: 'done', message: '封装完成', percent: 100 })
    return { ok: true as const, file, size: (await stat(file)).size, name, ...counts }
  } catch (error) {
    // A full disk shows up as a code from the file system, or as one that runTool derives from the
    // archiver's words.
    throw isDiskFull(error) ? forTheUser(error) : error
  } finally {
    // After a success the `.part` is gone already, which `force` allows. A removal that fails
    // neither stops the other nor hides the build's own result or error.
    await Promise.allSettled([work, unfinished].map(path => rm(path, { recursive: true, force: true, maxRetries: 3 })))
  }
}

/**
 * Copying takes the first 80 percent. With 6 files, the first one done reports round(80 / 6) = 13.
 */
async function copyApplication(source: string, staging: string, { onProgress, signal }: Build): Promise<void> {
  const { folders, files } = await listApplication(source)
  const tell = (done: number) =>
    onProgress({
      phase: 'copy',
      message: `正在复制程序文件… ${done}/${files.length}`,
      percent: Math.round((done * 80) / (files.length || 1)),
    })
  tell(0)
  // Made separately, since copying files alone would lose the empty folders.
  for (const folder of folders) await mkdir(join(staging, folder), { recursive: true })
  for (const [index, path] of files.entries()) {
    await copyPatiently(join(source, path), join(staging, path), signal)
    tell(index + 1)
  }
  const advice = '请关闭正在运行的软件后重试。'
  if (!existsSync(join(staging, APP_EXE_NAME)))
    throw new Error(`封装失败：主程序未复制成功（${APP_EXE_NAME}）。${advice}`)
  // A folder that can't be listed counts as empty, so its files would be missing without any
  // error. These two checks catch that for what the application can't start without.
  if (!existsSync(join(staging, 'resources', CODE_ARCHIVE)))
    throw new Error(`封装失败：resources/${CODE_ARCHIVE} 未复制成功。${advice}`)
}

async function addOwnFiles(staging: string, { name, brand, writeSystemPackage }: Build): Promise<PackageCounts> {
  const packageFolder = join(staging, 'resources', 'system-package')
  // The copied application may carry a package of its own, whose files would otherwise mix with
  // the new ones.
  await rm(packageFolder, { recursive: true, force: true })
  const counts = await writeSystemPackage(packageFolder)
  // This copy may have come from an installer in the other language.
  for (const name of README_NAMES) await rm(join(staging, name), { force: true })
  // The language may come from the environment, which doesn't travel. Without this file an application is Chinese.
  const edition = bilingual(
    {},
    { 'resources/edition.json': JSON.stringify({ edition: getEdition(), lang: getLang() }) },
  )
  const texts = {
    ...edition,
    'resources/brand.json': JSON.stringify(await brandSnapshot(brand), null, 2),
    'setup.bat': setupBatContent(),
    'setup.ps1': setupPs1Content(name, APP_EXE_NAME),
    ...(process.platform !== 'win32' && { 'setup.sh': setupShContent(name, APP_EXE_NAME) }),
    [readmeName()]: readmeContent(name, counts),
  }
  // Overwrites what was copied under the same path, such as an earlier `edition.json`.
  for (const [path, text] of Object.entries(texts)) await writeFile(join(staging, path), text)
  return counts
}

/** A logo's file stays on this machine, so the picture itself travels. */
async function brandSnapshot(settings: Brand): Promise<Brand> {
  const appTitle = trimmed(settings.appTitle) || 'Oltrane'
  // Only a value with a slash or backslash that also passes isPicture is treated as a file.
  // Anything else is kept as it is, and a picture that can't be read becomes an empty logo instead
  // of failing the build.
  const logo = trimmed(settings.appBrand)
  const isFile = /[\\/]/.test(logo) && isPicture(logo)
  return { appTitle, appBrand: isFile ? await pictureAddress(logo).catch(() => '') : logo }
}
