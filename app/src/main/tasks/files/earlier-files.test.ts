/*
 * Checks, on in-memory folder snapshots and hand-built tasks, which files a round copies before a
 * step, whose each one is, and which recorded results have moved or gone. The helpers build the
 * snapshots and the records of earlier rounds with matching default sizes and times, so a file
 * counts as unchanged unless a test gives it another time. That comparison of record and snapshot
 * decides between an earlier result and one the user has edited. The last test follows tool
 * results into a step's list of saved files.
 */
import { expect, test } from 'vitest'
import type { RoundArtifact } from '../../../shared/tasks'
import { stepEvent } from '../../model-loop/step-events'
import type { LiveStep, LiveTask } from '../records'
import { earlierFiles, filesToKeep, missingResults, noteSavedFile } from './earlier-files'
import type { FoundFile } from './folder-walk'

const MB = 2 ** 20
const FOLDER = '/out/task'

const fileOf = (name: string, mtimeMs = 1000, size = 10): FoundFile => ({ path: `${FOLDER}/${name}`, size, mtimeMs })
const folderOf = (...files: FoundFile[]) => new Map(files.map(file => [file.path, file]))
/**
 * The spread comes last, so a size that a file brings along replaces the default of 10.
 */
const recorded = (...files: Omit<FoundFile, 'size'>[]): RoundArtifact[] =>
  files.map(file => ({ name: '', size: 10, ...file }))

/**
 * By default the folder differs from its root and no team is set, so everything in it is the
 * task's own. The empty entry for round 1 matters: without it round 2 would take its predecessor
 * for killed and call nothing edited.
 */
const taskOf = (given: Partial<LiveTask> = {}) =>
  ({
    round: 2,
    roundMsgs: [],
    attachments: [],
    mainFile: null,
    steps: [],
    projectDir: FOLDER,
    projectRoot: '/out',
    artifactsByRound: { 1: [] },
    ...given,
  }) as unknown as LiveTask

/**
 * Without `now`, the step begins with just what the round found, so no file is new.
 */
const keptOf = async (task: LiveTask, before: FoundFile[], now = before) => {
  const files = await filesToKeep({ task, outDir: FOLDER, before: folderOf(...before) }, folderOf(...now))
  return files.map(({ path, origin }) => [path.slice(FOLDER.length + 1), origin])
}

test('the newest result is kept however large it is, and of the others as many as can be copied soon', async () => {
  const files = [fileOf('c.md', 1), fileOf('b.xlsx', 2, 300 * MB), fileOf('a.docx', 3, 300 * MB)]
  const newest = fileOf('视频脚本.pptx', 4, 900 * MB)
  // The newest counts nothing towards the 500 MB. Then a.docx brings the sum to 300 MB, b.xlsx
  // would make it 600 MB and is passed over, and the small c.md still fits.
  expect((await keptOf(taskOf(), [...files, newest])).map(([name]) => name)).toEqual([
    '视频脚本.pptx',
    'a.docx',
    'c.md',
  ])
})

// Each file is found with time 1000, so a record with time 500 means a change. In round 3 with no
// entry for round 2, that same difference counts as the killed round's work.
test.each<[string, string, Partial<LiveTask>, string | undefined]>([
  ['as its round has left it', '报告.md', { artifactsByRound: { 1: recorded(fileOf('报告.md')) } }, 'earlier'],
  ['changed since', '报告.md', { artifactsByRound: { 1: recorded(fileOf('报告.md', 500)) } }, 'edited'],
  [
    'of an old record without a time',
    '报告.md',
    { artifactsByRound: { 1: [{ ...fileOf('报告.md'), name: '', mtimeMs: undefined }] } } as Partial<LiveTask>,
    'earlier',
  ],
  [
    'changed since, or by a round that was killed',
    '报告.md',
    { round: 3, artifactsByRound: { 1: recorded(fileOf('报告.md', 500)) } },
    'earlier',
  ],
  ['that is only a script', '做图.py', { artifactsByRound: { 1: recorded(fileOf('做图.py')) } }, undefined],
  [
    'that is a script of the user’s by now',
    '做图.py',
    { artifactsByRound: { 1: recorded(fileOf('做图.py', 500)) } },
    'edited',
  ],
  ['of another task in a shared folder', '报告.md', { teamId: 't' }, undefined],
  [
    'that a killed round has saved in a shared folder',
    '报告.md',
    { projectRoot: FOLDER, steps: [{ savedFiles: [`${FOLDER}/报告.md`] }] as LiveStep[] },
    'earlier',
  ],
])('whose a file is that a round finds: one %s', async (_what, name, task, origin) => {
  expect(await keptOf(taskOf(task), [fileOf(name)])).toEqual(origin ? [[name, origin]] : [])
})

test('a file of the round itself is new, and what the user gave stays the user’s', async () => {
  const given = {
    attachments: [
      { name: '', path: '/desk/合同.docx' },
      { name: '', path: `${FOLDER}/报告.md` },
    ],
  }
  // The empty `before` makes the report new. Its attachment entry lies inside the output folder
  // and is dropped from the given files.
  const kept = await filesToKeep(
    { task: taskOf(given), outDir: FOLDER, before: folderOf() },
    folderOf(fileOf('报告.md')),
  )
  expect(kept).toEqual([
    { path: `${FOLDER}/报告.md`, origin: 'new' },
    { path: '/desk/合同.docx', origin: 'given' },
  ])
})

test('a new task has no earlier files, whatever lies in its folder', () => {
  const folder = folderOf(fileOf('报告.md'))
  expect([earlierFiles(taskOf({ round: 1 }), folder), earlierFiles(taskOf(), folder)]).toEqual([
    [],
    [`${FOLDER}/报告.md`],
  ])
})

test('results that were moved are found again by their size and time; scripts and files elsewhere aren’t missed', () => {
  const files = [
    fileOf('报告.md'),
    fileOf('附录.md', 2000),
    fileOf('做图.py', 3000),
    { ...fileOf(''), path: '/desk/a.md' },
  ]
  // The moved report keeps size 10 and time 1000, which identifies it; time 9 matches no record.
  const folder = folderOf(fileOf('定稿/报告.md'), fileOf('别的.md', 9))
  expect(missingResults(taskOf({ artifactsByRound: { 1: recorded(...files) } }), folder)).toEqual([
    { path: `${FOLDER}/报告.md`, nowAt: `${FOLDER}/定稿/报告.md` },
    { path: `${FOLDER}/附录.md`, nowAt: '' },
  ])
})

test('a step knows the files that it has saved, each once, and none that it has only read', () => {
  const step = {} as LiveStep
  const results = [
    { path: '/a.md', bytes: 1 },
    { path: '/b.md', bytes: 2 },
    { path: '/a.md', bytes: 3 },
    { path: '/c.md' },
  ]
  for (const result of results) noteSavedFile(step, stepEvent('tool/result', result))
  // A failed call adds nothing, though it names a size.
  noteSavedFile(step, stepEvent('tool/result', { path: '/d.md', bytes: 4, success: false }))
  expect(step.savedFiles).toEqual(['/a.md', '/b.md'])
})
