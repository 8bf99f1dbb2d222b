/**
 * `npm test`: installs what is missing, builds, checks types, lint and format, and runs every test. What follows `--`
 * goes to the test runner, such as a file's or folder's name; then only those tests run, without the checks.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pinnedNode, ROOT, setUp } from './set-up.mjs'

setUp({ forTests: true })
// Every test file has a process of its own, and each would compile the same libraries anew.
process.env.NODE_COMPILE_CACHE ??= join(ROOT, 'node_modules/.cache/compiled')

const wanted = process.argv.slice(2)

const run = (program, ...args) =>
  spawnSync(pinnedNode(), [join(ROOT, 'node_modules', program), ...args], { cwd: ROOT, stdio: 'inherit' }).status === 0

const checksPass =
  wanted.length > 0 ||
  [
    run('typescript/bin/tsc', '-b'),
    run('@biomejs/biome/bin/biome', 'check', '--error-on-warnings'),
    run('../scripts/expressions.mjs'),
  ].every(Boolean)

const folder = mkdtempSync(join(tmpdir(), 'oltrane-results-'))
const results = join(folder, 'results.json')
const testsPass = run(
  'vitest/vitest.mjs',
  'run',
  '--reporter=default',
  '--reporter=json',
  `--outputFile.json=${results}`,
  ...wanted,
)
const { passed, failed, skipped } = count(results)
rmSync(folder, { recursive: true })

if (!checksPass) console.log('\nTypes, lint or format need mending; see above.')
console.log(`\n${passed} passed, ${failed} failed${skipped ? `, ${skipped} skipped` : ''}`)
process.exit(checksPass && testsPass ? 0 : 1)

/** A failed check counts as a failure, and so does a run that went wrong outside its tests. */
function count(file) {
  let report
  try {
    report = JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return { passed: 0, failed: 1, skipped: 0 }
  }
  const brokenFiles = report.testResults.filter(
    ({ status, assertionResults }) => status === 'failed' && !assertionResults.some(test => test.status === 'failed'),
  ).length
  const failedTests = report.numFailedTests + brokenFiles
  return {
    passed: report.numPassedTests,
    failed: Math.max(failedTests, testsPass ? 0 : 1) + (checksPass ? 0 : 1),
    skipped: report.numPendingTests + report.numTodoTests,
  }
}
