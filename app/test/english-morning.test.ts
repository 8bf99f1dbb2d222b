/** A colleague who reads no Chinese works with models that speak Chinese unless they are told otherwise. */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import { expect, test } from 'vitest'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { chineseLeft } from './support/chinese-left'
import { callTools, type ModelRequest, type Reply, startModelServer } from './support/model-server'
import { PATIENCE_MS } from './support/patience.mts'
import { smallApplication } from './support/small-application'
import { json, TEAM_CONNECTION } from './support/team-models'
import { startRobot } from './support/teams'
import { paragraphsOf, withDocx } from './support/word'

/**
 * The ranges cover Chinese punctuation, the common ideographs and the full-width forms, so a
 * single full-width colon between English words is found too.
 */
const CHINESE = /[\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]/
/**
 * The repetition leaves a blank at the end, which is why the expected paragraph further down is
 * trimmed.
 */
const CHAPTER = 'Every scaffold is checked before work begins, and again after each storm. '.repeat(3)

/**
 * The reply is chosen by phrases found in all messages of the request together, so the order of
 * the checks matters. Requests that match none of them get the plain summary at the end.
 */
function answer({ body }: ModelRequest): Reply {
  const text = body.messages.map(({ content }) => content).join('\n')
  // English words are given only if the prompt carries the instruction about the user's language.
  // A prompt that lacks it yields a Chinese sentence, which then turns up in a file, a name or a
  // message that the test examines.
  const english = (words: string) =>
    text.includes("in the language of the user's own request") ? words : '我用中文回答'
  // This has to come first: the phrases of the original prompt are still in the conversation after
  // a tool has run, and without this check the same call would be made again and again.
  if (body.messages.at(-1)!.role === 'tool') return [english('All done.')]
  if (text.includes('你是任务预审员')) return json({ ok: true })
  if (text.includes('【契约正文】')) return json({ ok: true, summary: english('The outline covers everything.') })
  if (text.includes('【最终文档文件】'))
    return json({ verdict: 'delivered', summary: english('The plan is complete.') })
  if (text.includes('关于 dependsOn'))
    return json({
      plan: english('Chapters'),
      report: english('Each writes a chapter.'),
      assignments: ['Ann', 'Ben'].map(memberId => ({
        memberId,
        task: english('Write a chapter'),
        deliverables: [`${memberId}.md`],
      })),
    })
  // The name is taken from the prompt up to the end of its line, and stays undefined if there is
  // none. Ann thus writes Ann.md, the very deliverable that the plan assigned to her.
  const [, member] = /【你的角色】(.+)/.exec(text) ?? []
  if (member) return callTools(['save_file', { path: `${member}.md`, content: `# ${member}\n${english(CHAPTER)}` }])
  if (text.includes('工具开发者'))
    return json({
      name: english('Count lines'),
      desc: english('Counts the lines of a text.'),
      params: [],
      code: 'module.exports = { run: async () => ({ ok: true }) }',
    })
  if (text.includes('工具编排规划器'))
    return json({
      name: english('Greeting'),
      nodes: [{ key: 'a', kind: 'vars', label: english('Greet'), set: [{ name: 'greeting', value: 'Hello' }] }],
      edges: [],
      entry: 'a',
    })
  // The skill has to be written into the folder that the prompt names, so the path is read from
  // there rather than assumed.
  const [, folder] = /技能包输出目录（绝对路径）：(.+)/.exec(text) ?? []
  if (folder)
    return callTools([
      'save_file',
      {
        path: join(folder, 'SKILL.md'),
        content: `---\nname: site-notes\ndescription: ${english('Turns notes into minutes')}\n---\n${english('# Steps')}`,
      },
    ])
  // The draft goes to the file named in the prompt. Its last line is a note about a picture, which
  // has to come through into the Word document as a paragraph.
  const [, draft] = /草稿文件：(.+)/.exec(text) ?? []
  if (draft)
    return callTools([
      'save_file',
      { path: draft, content: `# Safety plan\n${english(CHAPTER)}\n\nInsert picture here: a scaffold` },
    ])
  return [english('Here is the summary.')]
}

/**
 * Paths are taken relative to the folder, so only names below it are judged. Folders are listed as
 * well as files.
 */
const filesBelow = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true }).map(({ parentPath, name }) =>
    relative(folder, join(parentPath, name)),
  )

// The limit for the whole test has to exceed that of its single waits, the longest of which may
// take four times the usual patience.
test('a morning in English', { timeout: 8 * PATIENCE_MS }, async () => {
  await using provider = await startModelServer(answer)
  const application = await startApplication({ env: { QUOR_VANE_LANG: 'en', OLTRANE_APP_DIR: smallApplication() } })
  const { page, documents, home } = application
  await application.request('modelSave', { ...TEAM_CONNECTION, baseURL: provider.baseURL })
  const modelConfigId = answered(await application.request('modelList')).configs[0]!.id
  const taskOf = async (id: string) => answered(await application.request('taskGet', id))
  // Any status but running ends the wait, so a failed task shows at once in the next assertion
  // instead of using up the time.
  const ended = async (id: string) => {
    await expect.poll(async () => (await taskOf(id)).status, { timeout: PATIENCE_MS }).not.toBe('running')
    return taskOf(id)
  }
  await expect.poll(() => page.getAttribute('html', 'lang')).toBe('en')

  const task = answered(
    await application.request('taskStart', { mode: 'manual', modelConfigId, message: 'Sum up my notes' }),
  )
  expect((await ended(task.id)).finalText).toBe('Here is the summary.')
  await application.request('exportDocx', task.id)

  for (const name of ['Ann', 'Ben'])
    await application.request('agentSave', {
      name,
      description: 'Writes chapters',
      modelConfigId,
      skillIds: ['writing'],
    })
  // The ids are used by position below: the first agent becomes the analyst of the team and the
  // second its writer.
  const agentIds = answered(await application.request('agentList')).map(({ id }) => id)

  const { id } = answered(
    await application.request('taskStart', {
      mode: 'multi',
      agentIds,
      message: 'Write a safety plan',
      mainFile: { mode: 'generate', name: 'Safety plan.docx' },
    }),
  )
  await expect
    .poll(
      async () => {
        // Each round of the poll confirms whatever step is waiting and then reads the status.
        // Without the confirmation a task that stops between its steps would stay running until
        // the time is up.
        await application.request('taskConfirmStep', { taskId: id, action: 'continue' })
        return (await taskOf(id)).status
      },
      { timeout: 2 * PATIENCE_MS },
    )
    .not.toBe('running')
  const plan = join((await taskOf(id)).projectDir, 'Safety plan.docx')
  // The heading loses its number sign and the chapter its trailing blank. The exact list also
  // rules out any added paragraph, such as a note in Chinese.
  expect(paragraphsOf(plan)).toEqual(['Safety plan', CHAPTER.trim(), 'Insert picture here: a scaffold'])
  // The default font of the document's styles is read from the file itself, as it does not show in
  // the paragraphs.
  expect(withDocx(plan, "show(d.styles.element.xpath('w:docDefaults//w:rFonts/@w:ascii'))")).toEqual(['Calibri'])

  const team = answered(
    await application.request('teamCreateFromPreset', {
      presetKey: 'general',
      pm: { name: 'Manager', modelConfigId, skillIds: ['writing'] },
      roleAgentMap: { analyst: agentIds[0]!, writer: agentIds[1]! },
    }),
  )
  const { name, description, pm, members, memory } = team
  // These texts come from the preset and not from the model, so Chinese here would be the
  // application's own.
  expect(JSON.stringify([name, description, pm.roleRules, members, memory])).not.toMatch(CHINESE)
  const robot = await startRobot()
  // The manager's other fields are sent along unchanged, and the address of the robot is set
  // before the work is submitted, so that it hears of the round from its start.
  await application.request('teamUpdatePm', { ...team.pm, teamId: team.id, notify: { webhookUrl: robot.address } })
  await application.request('teamSubmit', { teamId: team.id, text: 'Write a scaffold plan as a Word document' })
  const round = async () => answered(await application.request('teamGet', team.id))
  await expect
    .poll(
      async () => {
        // The plan is accepted anew at each poll, because it is not known when it will be ready.
        // The history may still be empty then, hence the optional access.
        await application.request('teamConfirmPlan', { teamId: team.id, accept: true })
        return (await round()).history[0]?.status
      },
      { timeout: 4 * PATIENCE_MS },
    )
    .toBe('done')
  const delivered = (await round()).history[0]!.finalFile!
  expect(basename(delivered)).toBe('General team - Final delivery.docx')
  expect(paragraphsOf(delivered).join('\n')).not.toMatch(CHINESE)
  const heard = () => robot.received.map(({ text }) => text!.content).join('\n')
  // The message about the delivery is awaited before the language is judged. Otherwise the check
  // could pass on an empty list of messages.
  await expect.poll(heard, { timeout: PATIENCE_MS }).toContain('General team - Final delivery.docx')
  expect(heard()).not.toMatch(CHINESE)

  const tool = answered(
    await application.request('toolAiDraft', { modelId: modelConfigId, hint: 'Count lines', runtime: 'node' }),
  )
  // The draft is saved just as the model's answer made it, with only the kind added. The cast is
  // for the type checker and changes nothing at run time.
  await application.request('toolSave', { ...tool, kind: 'custom' } as never)
  const flow = answered(await application.request('flowPlan', { modelId: modelConfigId, text: 'Greet me' }))
  const { id: flowId } = answered(await application.request('flowSave', flow as never))
  // The exported text mixes the flow's own words with fixed ones around them, and both have to be
  // free of Chinese.
  expect(answered(await application.request('flowExportSkill', { id: flowId })).md).not.toMatch(CHINESE)
  expect([flow.name, flow.nodes.map(({ label }) => label)]).toEqual(['Greeting', ['Greet']])
  expect([tool.name, tool.desc]).toEqual(['Count lines', 'Counts the lines of a text.'])

  await application.request('skillDevStart', { modelId: modelConfigId, requirement: 'Turn my notes into minutes' })
  // The newest entry is the last one, and there may be none yet while the poll is already asking.
  const skill = async () => answered(await application.request('skillDevList')).at(-1)
  await expect.poll(async () => (await skill())?.status, { timeout: PATIENCE_MS }).toBe('done')
  // The description is English only if the prompt for developing skills carried the language
  // instruction too.
  expect(readFileSync(join((await skill())!.dir, 'SKILL.md'), 'utf8')).toContain(
    'description: Turns notes into minutes',
  )

  const order = { outDir: documents, name: 'Site office', selection: {} }
  expect(existsSync(answered(await application.request('appBuildPackage', order)).file)).toBe(true)

  // Comparing the filtered list with an empty one makes a failure print the paths at fault.
  expect(filesBelow(home).filter(path => CHINESE.test(path))).toEqual([])
  await expect.poll(() => chineseLeft(page)).toEqual([])
})
