/** The real application, packed, installed and at work. It takes a minute or two. */
import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { callTools, startModelServer } from './support/model-server'
import { PATIENCE_MS } from './support/patience.mts'
import { scratchDir } from './support/scratch'
import { skillText, writeFiles } from './support/skills'
import { TEAM_CONNECTION } from './support/team-models'
import { writeDocx } from './support/word'

const LOGO = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

// A first application, the maker, packs an agent with its skill. The resulting installer runs in
// an empty home, and a second application is started from what it has put there. That copy runs a
// task, and then an installer built later is run over it. The maker stays up throughout, because
// both installations rely on it.
test.runIf(process.platform === 'linux')(
  'one file installs a copy with its title, logo and items, which runs a task',
  { timeout: 20 * PATIENCE_MS },
  async () => {
    const maker = await startApplication({
      settings: { appTitle: '张三的平台', appBrand: `data:image/png;base64,${LOGO}` },
    })
    const outDir = maker.documents
    // The manifest refers to the skill by its id, and the skill's files lie in a folder of that
    // name beside it.
    const packed = writeFiles(join(outDir, 'in'), {
      'm.json': JSON.stringify({
        type: 'oltrane-platform-package',
        systemSkills: ['count'],
        agents: [{ id: 'a', name: '甲', modelConfigId: 'm', skillIds: ['count'] }],
      }),
      'skills/count/SKILL.md': skillText('count'),
      'skills/count/count.py': 'print(6 * 7)',
    })
    answered(await maker.request('appImportPackage', { manifestPath: join(packed, 'm.json') }))
    // The maker is asked to run no task, so nothing has to listen at this address. The key saved
    // with the connection is the one that must be absent from the package further down.
    answered(await maker.request('modelSave', { ...TEAM_CONNECTION, baseURL: 'http://127.0.0.1:9/v1' }))
    const { file } = answered(
      await maker.request('appBuildPackage', { outDir, name: '平台', selection: { agentIds: ['a'] } }),
    )

    // On the maker's data folder, so that the copy which it starts ends at once.
    const home = scratchDir()
    // The installer gets these variables and no others, so it installs below the scratch home and
    // finds just the system's own programs.
    const env = { HOME: home, PATH: '/usr/bin:/bin', QUOR_VANE_USER_DATA: maker.userDataDir }
    expect(spawnSync('sh', [file, '--headless'], { env }).status).toBe(0)
    const installed = join(home, '.local/share/Programs/平台')
    // The started copy reports in the maker's log, as both use one data folder. It may do so after
    // the installer has returned, hence the poll.
    await expect.poll(() => maker.log()).toContain('already running')
    expect(maker.log()).toContain(`app path=${installed}/resources/app`)
    const files = readdirSync(installed, { recursive: true, encoding: 'utf8' })
    expect(files).toContain('resources/torlin/embed_service.py')
    expect(files.filter(path => /\.(map|enc|log)$/.test(path))).toEqual([])
    const notices = readFileSync(join(installed, 'resources/app/build/THIRD-PARTY-NOTICES.txt'), 'utf8')
    // Each library needs a line that begins with its name and version, such as `yaml 1.2.3 (`. The
    // m flag lets `^` match at every line.
    for (const library of ['yauzl', 'pend', 'yaml']) expect(notices).toMatch(new RegExp(`^${library} [\\d.]+ \\(`, 'm'))
    expect(
      notices.match(/Permission (is hereby granted|to use, copy)|Apache License|Redistribution/g)!.length,
    ).toBeGreaterThan(14)
    // The maker's model key must not travel with the package.
    expect(readFileSync(join(installed, 'resources/system-package/封装清单.json'), 'utf8')).not.toContain(
      TEAM_CONNECTION.apiKey,
    )

    const copy = await startApplication({ launcher: join(installed, 'oltrane') })
    await copy.page.getByText('张三的平台').first().waitFor()
    // The logo is compared by the end of the address, so the form of the `data:` prefix does not
    // matter.
    await copy.page.waitForSelector(`img[src$="${LOGO}"]`)
    const script = join(copy.home, '.dsh/skills/count/count.py')
    // The first answer has the agent call its script and the second ends the task, which makes
    // exactly two requests.
    await using models = await startModelServer([callTools(['run_script', { script }]), ['算完了']])
    const { activeId } = answered(await copy.request('modelSave', { ...TEAM_CONNECTION, baseURL: models.baseURL }))
    const [agent] = answered(await copy.request('agentList'))
    // The agent is moved to the model just saved. The last check looks for this id again, after
    // the second installation.
    answered(await copy.request('agentSave', { ...agent, modelConfigId: activeId! }))
    answered(await copy.request('projectCreate', { baseDir: copy.documents, name: '输出' }))
    // The document spells the product in characters while the script prints digits. The two checks
    // on the requests can thus tell the knowledge base from the script.
    const root = writeFiles(join(copy.documents, '规范'), { '算法.md': '算一下乘法的口诀是六七四十二' })
    answered(await copy.request('kbCreate', { name: '规范', root }))
    const kbIds = answered(await copy.request('kbGet')).kbs.map(({ id }) => id)
    const attachments = [{ name: '附.docx', path: writeDocx(join(copy.documents, '附.docx'), ['附件里的话']) }]
    answered(
      await copy.request('taskStart', {
        mode: 'single',
        agentIds: ['a'],
        message: '算一下乘法',
        attachments,
        kbEnabled: true,
        kbIds,
      }),
    )
    await expect.poll(() => models.requests.length).toBe(2)
    // Both lookaheads start at the beginning, so the two texts may come in either order. JSON
    // keeps line breaks escaped, and so `.` reaches across the whole body.
    expect(JSON.stringify(models.requests[0]!.body)).toMatch(/^(?=.*附件里的话)(?=.*六七四十二)/)
    // The last message of the second request carries what the script printed: 6 * 7 is 42.
    expect(models.requests[1]!.body.messages.at(-1)!.content).toContain('42')
    expect(answered(await copy.request('backendStart')).status).toBe('running')

    // A corrected installer, run over the first one.
    writeFiles(join(maker.home, '.dsh/skills/count'), { 'count.py': 'print(6 * 8)' })
    const { modelConfigId } = answered(await maker.request('agentList'))[0]!
    // The new agent is expected at the end of the returned list. It is promoted before the package
    // is built with it.
    const added = answered(await maker.request('agentSave', { name: '乙', modelConfigId })).at(-1)!
    answered(await maker.request('agentPromoteSystem', { id: added.id, newName: '乙' }))
    const selection = { agentIds: ['a', added.id] }
    const corrected = answered(
      await maker.request('appBuildPackage', { outDir: scratchDir(), name: '平台', selection }),
    )
    // The copy is down while its files are replaced. The installer runs with the same home, so it
    // meets the first installation, and the copy it starts again finds the maker running.
    await copy.stop()
    expect(spawnSync('sh', [corrected.file, '--headless'], { env }).status).toBe(0)
    await copy.start()
    // The path is the one in the user's home that the first task ran, so the new version must have
    // reached it by the end of the start.
    expect(readFileSync(script, 'utf8')).toBe('print(6 * 8)')
    // The model that the user has chosen stays.
    expect(answered(await copy.request('agentList'))).toMatchObject([
      { name: '甲', modelConfigId: activeId },
      { name: '乙' },
    ])
  },
)
