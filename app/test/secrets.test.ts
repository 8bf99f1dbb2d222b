/** A secret in every field that takes one, each of them used against a peer that refuses it and quotes it. */
import { execFileSync } from 'node:child_process'
import { readdirSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { profilePatchFile } from '../src/main/connections/external/profile'
import { killTree } from '../src/system/process-trees'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { scriptedPlugin, serve } from './support/external'
import { fixed, toolNode } from './support/flows'
import { freePort } from './support/free-port'
import { callTools, startModelServer } from './support/model-server'
import { PATIENCE_MS } from './support/patience.mts'
import { processesOn } from './support/processes'
import { scratchDir } from './support/scratch'
import { secret, secretsBelow, secretsIn } from './support/secrets'
import { ARCHIVER, smallApplication } from './support/small-application'
import { teamInput } from './support/team-models'

/**
 * Six times the usual patience, given to vitest as the time limit of the whole test and not of one
 * step: the polls inside have limits of their own.
 */
const LONG = { timeout: 6 * PATIENCE_MS }

// Fills field after field with a secret named after that field, puts the settings to use against a
// peer that refuses and quotes them, then looks for the names in what could have kept them: task
// records, requests to the model, command lines and files on disk. A name that turns up outside
// the expected lists fails the test, and so does an expected name that is missing.
test.runIf(process.platform === 'linux')(
  'secrets stand in the clear only where the format demands it',
  LONG,
  async () => {
    // Grows through the whole test and is compared near the end with the list of secrets that must
    // have arrived. A message is added before its answer goes out, so a caller that has its
    // refusal is already recorded.
    let heard = ''
    // Node gives header names in lower case, so X-Key is matched by the plain pattern too. The
    // word Bearer is cut off so that the key is quoted bare. Quoted are the path, the query and
    // these headers; a body isn't, and a password in an address would at most arrive as Basic
    // authorization, which is base64 and not in the clear.
    const peer = await serve(({ url, headers }, response) => {
      const quoted = Object.entries(headers).filter(([name]) => /auth|key/.test(name))
      const message = `refused: ${url} ${quoted.map(([, value]) => String(value).replace('Bearer ', ''))}`
      heard += message
      response.writeHead(401).end(JSON.stringify({ error: { message } }))
    })
    // The answer depends on the conversation sent along, not on a counter: without a tool result
    // the model calls three tools, one of them a tool of the local plugin; with one it ends the
    // task.
    await using provider = await startModelServer(({ body }) =>
      body.messages.some(({ role }) => role === 'tool')
        ? ['完成']
        : callTools(['call_http_api', { method: 'GET', path: '/a' }], ['tool_price', {}], ['mcp_local_given', {}]),
    )
    const withPassword = (field: string) => peer.replace('//', `//user:${secret(field)}@`)
    const packedApplication = smallApplication()
    const application = await startApplication({
      settings: { autoStartBackend: true, kbRemoteSearchUrl: withPassword('searchAddress') },
      env: { OLTRANE_APP_DIR: packedApplication },
    })
    const { userDataDir, documents, home, page } = application
    // Bound because it is called without its object from here on.
    const request: typeof application.request = application.request.bind(application)
    const named = <Item extends { name: string }>(items: Item[], name: string) =>
      items.find(item => item.name === name)!
    const bearer = (field: string) => ({ Authorization: `Bearer ${secret(field)}` })
    answered(await request('projectCreate', { baseDir: documents, name: '项目' }))

    // This address has a password just for the two checks below, whose results nobody looks at.
    // The next change of settings replaces it with the bare peer, so the old address must not
    // linger in a file either.
    answered(await request('settingsSet', { cloudServerUrl: withPassword('cloudAddress') }))
    await Promise.all([request('appUpdateCheck'), request('noticeCheck')])
    const vectors = { vectorMode: 'openai', vectorBaseURL: peer, vectorModel: 'm', vectorApiKey: secret('vectorKey') }
    answered(await request('settingsSet', { ...vectors, cloudServerUrl: peer, remoteToken: secret('remoteToken') }))
    answered(await request('remoteStart'))
    const library = scratchDir()
    writeFileSync(join(library, '规范.md'), '塔吊与脚手架的间距不得小于两米。'.repeat(9))
    answered(await request('kbCreate', { name: '规范', root: library }))
    // This and the search make the application send vectorKey to the peer. Both may fail, so their
    // results are dropped; what counts is that the key is heard.
    await request('kbVectorTest')
    await request(
      'kbSearch',
      '塔吊',
      answered(await request('kbGet')).kbs.map(({ id }) => id),
    )

    const talker = join(scratchDir(), 'talker.cjs')
    // A plugin that gives its secrets away by itself: it prints the key from its environment and
    // its whole command line as an error, and ends at once with code 1.
    writeFileSync(talker, `console.error('bad key', process.env.API_KEY, process.argv.join(' ')); process.exit(1)`)
    const local = scriptedPlugin('local').plugin
    // Between them the four carry secrets in arguments, environment, query, header and password.
    // The first two share the names pluginArgument and pluginEnv, so one entry in the expected
    // lists stands for both.
    const plugins = [
      { ...local, args: [...local.args, '--token', secret('pluginArgument')], env: { API_KEY: secret('pluginEnv') } },
      {
        ...local,
        name: 'talker',
        args: [talker, `--key=${secret('pluginArgument')}`],
        env: { API_KEY: secret('pluginEnv') },
      },
      { name: 'distant', url: `${peer}/mcp?key=${secret('pluginAddress')}`, headers: bearer('pluginHeader') },
      { name: 'locked', url: withPassword('pluginPassword') },
    ]
    // Saving has to succeed. The result of the trial is ignored, since most of these plugins are
    // made to fail it.
    for (const plugin of plugins) {
      answered(await request('externalSavePlugin', plugin))
      await request('externalTestPlugin', plugin)
    }
    answered(await request('externalSaveHttp', { name: '图库', baseUrl: peer, headers: bearer('serviceHeader') }))
    const port = await freePort()
    const service = join(scratchDir(), 'service.cjs')
    writeFileSync(service, `require('http').createServer((_, answer) => answer.end()).listen(${port}, '127.0.0.1')`)
    const startCommand = `"${process.execPath}" "${service}" --token ${secret('serviceCommand')}`
    const external = answered(
      await request('externalSaveHttp', { name: '自启', baseUrl: `127.0.0.1:${port}`, startCommand }),
    )
    // Registered before the service is started, so it is ended even if a later expectation fails.
    // The path of the script in the command line tells it from the other processes.
    onTestFinished(() => {
      for (const { pid, commandLine } of processesOn(userDataDir)) if (commandLine.includes(service)) killTree(pid)
    })
    answered(await request('externalHttpStart', named(external.httpServices, '自启').id))
    answered(await request('backendStart'))
    answered(await request('externalApplyPlugins'))

    // Address and header belong to the tool and are expected in its tool.json. The value for
    // api_key below is given for one trial, so it may reach the peer but must not be found on
    // disk.
    const http = { baseUrl: peer, path: `/price?key=${secret('toolAddress')}`, headers: bearer('toolHeader') }
    const tool = answered(
      await request('toolSave', {
        name: 'price',
        desc: '查价',
        runtime: 'http',
        http,
        params: [{ name: 'api_key' }, { name: 'token' }],
      }),
    )
    await request('toolTest', { id: tool.id, params: { api_key: secret('toolParameter') } })
    // The peer quotes neither passwords nor bodies, so the secrets of this tool are missing from
    // the list of what it heard. They are expected in the tool.json instead, together with the
    // default value of the parameter.
    const posting = {
      baseUrl: withPassword('toolPassword'),
      method: 'POST' as const,
      bodyTemplate: `{"key":"${secret('toolBody')}"}`,
    }
    const params = [{ name: 'api_key', default: secret('toolDefault') }]
    const poster = answered(
      await request('toolSave', { name: 'post', desc: '下单', runtime: 'http', http: posting, params }),
    )
    await request('toolTest', { id: poster.id })
    await request('toolCheckUrls')

    // The same node serves the flow and the tools of the skill, with one value fixed in the node
    // and one taken from the input. The fixed flowValue goes along into the exported skill;
    // flowInput exists for one run; skillNodeValue must not be found in the clear anywhere.
    const call = (field: string) =>
      toolNode('a', tool.id, { inputs: [fixed('api_key', secret(field)), { param: 'token', from: 'input' }] })
    const flow = answered(await request('flowSave', { name: '询价', nodes: [call('flowValue')] }))
    await request('flowTest', { id: flow.id, inputs: { token: secret('flowInput') } })
    const { skillName } = answered(await request('flowExportSkill', { id: flow.id, skillName: 'ask' }))
    answered(await request('skillToolsSave', { skillName, nodes: [call('skillNodeValue')] }))

    // Both rounds use the same secrets. Key, header and address reach the peer, but mediaSecret
    // isn't in the list of what it heard: it must not be sent in the clear.
    for (const provider of ['kling', 'custom']) {
      const keys = { apiKey: secret('mediaKey'), secretKey: secret('mediaSecret') }
      const tpl = {
        extraHeaders: { 'X-Key': secret('mediaHeader') },
        createUrl: `${peer}/make?key=${secret('mediaAddress')}`,
      }
      const connection = { name: provider, provider, model: 'm', baseURL: peer, ...keys, tpl }
      const { configs } = answered(await request('videoModelSave', connection))
      await request('videoModelTest', connection)
      await request('videoModelSubmit', { modelConfigId: named(configs, provider).id, prompt: '夜景' })
    }

    const pluginIds = [named(external.httpServices, '图库'), ...external.plugins].map(({ id }) => id)
    // The first connection leads to the model server, so its task can call the tools and finish.
    // The others lead to the peer, whose refusal quotes what it was sent and makes the task fail.
    // The name also makes the key: routed gets routedKey.
    const connections = [
      ['working', provider.baseURL, 'done'],
      ['standalone', peer, 'failed'],
      ['routed', peer, 'failed'],
      ['locked', withPassword('modelPassword'), 'failed'],
    ] as const
    for (const [name, baseURL, status] of connections) {
      const connection = {
        name,
        provider: name,
        model: 'm',
        baseURL,
        apiKey: secret(`${name}Key`),
        standalone: name !== 'routed',
      }
      const modelConfigId = named(answered(await request('modelSave', connection)).configs, name).id
      await request('modelTest', connection)
      answered(await request('agentSave', { name, modelConfigId, pluginIds, toolIds: [tool.id] }))
      const agentIds = [named(answered(await request('agentList')), name).id]
      const { id } = answered(await request('taskStart', { mode: 'agent', agentIds, message: '都用一遍' }))
      await expect.poll(() => request('taskGet', id)).toMatchObject({ value: { status } })
      // Looked at once the task has ended, when the error with the quoted key is part of its
      // record.
      expect(secretsIn(JSON.stringify(await request('taskGet', id)))).toEqual([])
    }
    const results = provider.requests.flatMap(({ body }) => body.messages.filter(({ role }) => role === 'tool'))
    // Shows that the three results did get to the model, in the order of the calls: two refusals
    // by the peer and the arguments of the local plugin. Without this, the search for secrets
    // below would also pass if nothing had been sent.
    expect(results.map(({ content }) => content.match(/refused|--token/)?.[0])).toEqual([
      'refused',
      'refused',
      '--token',
    ])
    expect(secretsIn(JSON.stringify(provider.requests.map(({ body }) => body)))).toEqual([])

    const agent = named(answered(await request('agentList')), 'standalone')
    const robot = (field: string) => ({ type: 'wecom', webhookUrl: `${peer}/send?key=${secret(field)}` })
    const input = teamInput(agent.modelConfigId, [agent.id])
    const team = answered(await request('teamSave', input))
    const pm = { teamId: team.id, ...input.pm, notify: robot('teamRobot') }
    answered(await request('teamUpdatePm', pm))
    // The address of the robot must come back as it was entered, not masked or shortened.
    expect(answered(await request('teamGet', team.id)).notify).toEqual(pm.notify)
    const pmTeams = [{ teamId: team.id }]
    const group = answered(
      await request('managerSave', { name: '总部', manager: input.pm, pmTeams, notify: robot('groupRobot') }),
    )
    await request('notifyTest', robot('teamRobot'))
    // The trial above covers teamRobot alone. The peer hears groupRobot when the group itself
    // sends a message about its work.
    await request('teamSubmit', { teamId: team.id, text: '写标书' })
    await request('managerSubmit', { managerId: group.id, text: '写标书' })
    const channel = { name: '手机', targetType: 'team', targetId: team.id }
    const feishu = {
      appId: 'a',
      appSecret: secret('appSecret'),
      verifyToken: secret('verifyToken'),
      encryptKey: secret('encryptKey'),
    }
    const wecom = { corpId: 'c', agentId: '1', token: secret('wecomToken'), encodingAesKey: secret('wecomKey') }
    answered(await request('bridgeSave', { ...channel, type: 'feishu', feishu }))
    answered(await request('bridgeSave', { ...channel, type: 'wecom', wecom }))

    // What the peer must have heard, which proves that these fields were really used. The order
    // counts in the comparison and is alphabetical. It is polled because messages of teams and
    // groups can arrive after their request has been answered.
    const used =
      'flowInput flowValue groupRobot mediaAddress mediaHeader mediaKey pluginAddress pluginHeader remoteToken routedKey serviceHeader standaloneKey teamRobot toolAddress toolHeader toolParameter vectorKey'
    await expect.poll(() => secretsIn(heard)).toEqual(used.split(' '))

    answered(await request('agentPromoteSystem', { id: agent.id, newName: '系统助手' }))
    answered(await request('teamPromoteSystem', { id: team.id, newName: '系统组' }))
    const selection = { agentIds: [agent.id], teamIds: [team.id] }
    const packed = answered(await request('appExportPackage', { outDir: documents, name: '包', selection }))
    expect(packed).toMatchObject({ agents: 1, teams: 1 })
    const order = { outDir: documents, name: '平台', selection }
    const { file, ...enclosed } = answered(await request('appBuildPackage', order))
    expect(enclosed).toMatchObject({ agents: 1, teams: 1 })
    // Unpacked so that the contents lie there as plain files: a secret inside a compressed archive
    // wouldn't be found by a search for its text.
    execFileSync(join(packedApplication, ARCHIVER), ['x', '-t7z', `-o${join(documents, 'unpacked')}`, file])
    expect(readdirSync(join(documents, 'unpacked/resources/system-package'))).toHaveLength(2)
    // Not awaited yet: the request is answered after a file has been chosen, so waiting for it
    // here would block the next line.
    const exported = request('agentExport', named(answered(await request('agentList')), 'working').id)
    await application.choose(join(documents, '助手.agent.json'))
    expect(answered(await exported).canceled).toBe(false)

    // A browser likes to remember what its forms have held.
    await page.reload()
    await page.click('[data-page=external]')
    const form = page.locator('#external-plugins')
    await form.locator('[name=transport]').selectOption('streamable-http')
    // Typed into whatever has the focus, so this relies on the form leaving it in the address
    // field once the transport is chosen.
    await page.keyboard.type(`${peer}/mcp?key=${secret('typed')}`)
    await page.keyboard.press('Enter')
    await page.locator('.toast', { hasText: '插件已保存' }).waitFor()
    await page.click('.dialog-head [data-close]')
    for (const dialog of ['models', 'videomodels', 'settings']) {
      await page.click(`[data-page=${dialog}]`)
      await page.click('.dialog-head [data-close]')
    }

    // A command line that the user has written is run as it stands.
    const commandLines = processesOn(userDataDir).map(({ commandLine }) => commandLine)
    // Splits the processes in two: the programs started with arguments from the user, where
    // secrets are expected, and the rest, where none may be seen.
    const isUsersOwn = (line: string) => [local.args[0]!, talker, service].some(program => line.includes(program))
    expect(secretsIn(commandLines.filter(isUsersOwn).join())).toEqual(['pluginArgument', 'serviceCommand'])
    expect(secretsIn(commandLines.filter(line => !isUsersOwn(line)).join())).toEqual([])

    const root = dirname(userDataDir)
    const manifest = join(userDataDir, 'tools', tool.id, 'tool.json')
    const profile = profilePatchFile(join(home, '.dsh'))
    const flowSkill = [join(userDataDir, 'flow-skills', skillName), join(home, '.dsh/skills', skillName)].flatMap(
      folder => ['SKILL.md', 'flow.json'].map(name => [relative(root, join(folder, name)), ['flowValue']]),
    )
    // Maps each file to the names found in it. The flow skill gives four entries, two files in
    // each of two folders. The comparison is exact, so a further file or name fails as well as a
    // missing one.
    const demanded = {
      ...Object.fromEntries(flowSkill),
      [relative(root, join(userDataDir, 'tools', poster.id, 'tool.json'))]: ['toolBody', 'toolDefault', 'toolPassword'],
      [relative(root, manifest)]: ['toolAddress', 'toolHeader'],
      [relative(root, profile)]: ['pluginAddress', 'pluginArgument', 'pluginEnv', 'pluginHeader', 'pluginPassword'],
    }
    expect(secretsBelow(root)).toEqual(demanded)
    await application.stop()
    // Searched a second time because stopping can write files too.
    expect(secretsBelow(root)).toEqual(demanded)
    // The mask keeps the rights of group and others: 0o600 gives 0, while 0o644 would give 0o044
    // and fail.
    expect([manifest, profile].map(file => statSync(file).mode & 0o077)).toEqual([0, 0])
  },
)
