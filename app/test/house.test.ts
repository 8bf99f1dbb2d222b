/**
 * The house is as it is described. Imports run one way only: the order of the main process stands at the top of
 * ARCHITECTURE.md, those of the teams' and the task runner's folders at the top of their `index.ts`, and all are read from
 * there.
 */
import { globSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { expect, test } from 'vitest'

/**
 * Every path is resolved from here, so a file outside src, such as the drawing in ARCHITECTURE.md,
 * is reached with `../../`.
 */
const SOURCE = join(import.meta.dirname, '../src')

/** Each folder's line in the file's drawing, counted from the top. */
function floors(file: string): Map<string, number> {
  // The drawing has to be the first fenced block of the file. Without a fence there is no second
  // part, and the next line throws instead of handing back an empty map.
  const drawing = readFileSync(join(SOURCE, file), 'utf8').split('```')[1]!
  // Words that stand three or more spaces to the right of the folders are cut off before the names
  // are matched. A line like `a/ b/   what they do` yields a and b. A line without folders still
  // counts as a floor, which changes no order.
  const lines = drawing.split('\n').map(line => line.split('   ')[0]!.match(/[a-z-]+(?=\/)/g) ?? [])
  // Folders drawn side by side get the same number. As the tests ask for a strictly greater one,
  // such neighbours may not import each other.
  return new Map(lines.flatMap((folders, floor) => folders.map(folder => [folder, floor] as const)))
}

/** Every import between the source's own files, as the folders that lead to both. */
const imports = globSync('**/*.ts', { cwd: SOURCE })
  .filter(file => !file.endsWith('.test.ts'))
  .flatMap(file =>
    [...readFileSync(join(SOURCE, file), 'utf8').matchAll(/(?:from |import\()'(\.[^']*)'/g)].map(([, path = '']) => ({
      from: file.split(sep),
      to: relative(SOURCE, join(SOURCE, dirname(file), path)).split(sep),
    })),
  )

/**
 * Offenders are compared as text with an empty list, so a failure prints which file imports what.
 */
const named = (found: typeof imports) => found.map(({ from, to }) => `${from.join('/')} → ${to.join('/')}`)

test('whatever file ARCHITECTURE.md, README.md or a comment names is there', () => {
  const root = join(SOURCE, '../..')
  const files = globSync(['app/src/**/*.{ts,css,py}', 'app/test/*.ts', 'scripts/**/*.mjs'], { cwd: root })
  // The slash in front of both sides makes a name match whole path segments: `b/kit.ts` is found
  // by `kit.ts`, but `b/toolkit.ts` is not.
  const isThere = (name: string) => files.some(file => `/${file.replaceAll(sep, '/')}`.endsWith(`/${name}`))
  const gone = ['ARCHITECTURE.md', 'README.md', ...files].flatMap(file => {
    const text = readFileSync(join(root, file), 'utf8')
    // Markdown counts as a whole. In code only lines that begin as a comment are kept, so a name
    // in a string or behind a statement is not checked.
    const told = file.endsWith('.md') ? text : (text.match(/^\s*(?:\/\*|\*|\/\/).*$/gm) ?? []).join('\n')
    const named = told.matchAll(/`(?!NAME)([\w./-]+\.(?:ts|css|py|mjs))`/g)
    return Array.from(named, ([, name = '']) => name).flatMap(name => (isThere(name) ? [] : `${file}: ${name}`))
  })
  // An empty result of the glob would let the check below pass without having looked at anything.
  // The other lower bounds in these tests serve the same end.
  expect(files.length).toBeGreaterThan(500)
  expect(gone).toEqual([])
})

test('whoever reads the page in a test waits for what is expected there', () => {
  // Matches a value that is read from the page once and compared at once, as in `expect(await
  // row.innerText())`. `expect.poll(() => row.innerText())` does not match, because the bracket
  // must follow `expect` or `expect.soft` directly. The await and the reading call have to stand
  // on one line.
  const reads =
    /expect(?:\.soft)?\(\s*[[(]*await [^\n]*\.(?:innerText|textContent|all\w+s|count|is[A-Z][a-z]+|getAttribute|inputValue|\$eval|boundingBox)\(/g
  const files = globSync(['src/**/*.test.ts', 'test/*.test.ts'], { cwd: join(SOURCE, '..') })
  const hasty = files.flatMap(file =>
    Array.from(readFileSync(join(SOURCE, '..', file), 'utf8').matchAll(reads), ([read]) => `${file}: ${read}`),
  )
  expect(files.length).toBeGreaterThan(100)
  expect(hasty).toEqual([])
})

test('a subject of the main process imports only those below it', () => {
  const floorOf = floors('../../ARCHITECTURE.md')
  // Files that lie directly in main/ have a path of two parts and are left out as importers, so
  // they are free to import any subject.
  const between = imports.filter(({ from, to }) => from[0] === 'main' && from.length > 2 && to[0] === 'main')
  const wrong = between.filter(({ from: [, from = ''], to: [, to = ''] }) => {
    // Who may import the services is decided by this list alone; the drawing is not asked.
    if (to === 'services') return !['requests', 'application'].includes(from)
    // Floors count downwards, so an import is right when the importer's number is the smaller one.
    // A folder that the drawing lacks gives undefined, and any comparison with that is false. The
    // negated form therefore reports it, where `>=` would let it through.
    return from !== to && !(floorOf.get(from)! < floorOf.get(to)!)
  })
  expect(between.length).toBeGreaterThan(100)
  expect(named(wrong)).toEqual([])
})

test('a folder of the teams imports only those below it, and all stand on the files beside them', () => {
  const floorOf = floors('main/teams/index.ts')
  const within = imports.filter(({ from, to }) => [from, to].every(path => path.join('/').startsWith('main/teams')))
  // An import of the folder itself has no third part and is taken as one of its index.
  const wrong = within.filter(({ from: [, , from = ''], to: [, , to = 'index', inside] }) => {
    if (from === 'index.ts' || from === to) return false
    // A target without a deeper path that is not a drawn folder is a file directly in teams/, open
    // to every folder.
    const isBesideThem = !inside && !floorOf.has(to)
    // Nobody inside may import the index, since the index may import everything. A file beside the
    // folders has no floor as an importer, so it can reach the other files there but none of the
    // folders.
    return to === 'index' || !(isBesideThem || floorOf.get(from)! < floorOf.get(to)!)
  })
  expect(within.length).toBeGreaterThan(100)
  expect(named(wrong)).toEqual([])
})

test('a folder of the task runner imports only those below it', () => {
  const floorOf = floors('main/tasks/index.ts')
  // Files that lie directly in tasks/ are in no drawn folder, so imports from or to them are not
  // judged.
  const isDrawn = ([, subject, folder = '']: string[]) => subject === 'tasks' && floorOf.has(folder)
  const within = imports.filter(({ from, to }) => isDrawn(from) && isDrawn(to) && from[2] !== to[2])
  expect(within.length).toBeGreaterThan(30)
  expect(named(within.filter(({ from, to }) => !(floorOf.get(from[2]!)! < floorOf.get(to[2]!)!)))).toEqual([])
})

// The first three patterns are turned round: `^(?!shared)` matches each target that does not begin
// with shared, which includes paths that leave the source with `..`. The last two list what is
// forbidden and allow the rest.
test.each([
  ['shared', /^(?!shared)/],
  ['system', /^(?!system|shared)/],
  ['drawing', /^(?!drawing|shared)/],
  ['shell', /^(main|backend)/],
  ['backend', /^main\/(tasks|flows|teams|distribution|application|requests|services)/],
])('%s/ keeps away from %s', (folder, forbidden) => {
  expect(named(imports.filter(({ from, to }) => from[0] === folder && forbidden.test(to.join('/'))))).toEqual([])
})
