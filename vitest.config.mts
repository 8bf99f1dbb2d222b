/*
 * Sorts the test files by their source text into two Vitest projects, so that those which start a
 * browser run after the others, under a worker limit of their own.
 */
import { globSync, readFileSync } from 'node:fs'
import { availableParallelism, totalmem } from 'node:os'
import { defineConfig } from 'vitest/config'
import { PATIENCE_MS } from './app/test/support/patience.mts'

/**
 * Vitest reads these paths as glob patterns, where a backslash escapes, so Windows separators must
 * go.
 */
const files = globSync('app/**/*.test.ts').map(file => file.replaceAll('\\', '/'))
const STARTS_BROWSER = /support\/(page-window|application|running-application)'|import \{.*chromium.*\} from/
const inBrowser = files.filter(file => STARTS_BROWSER.test(readFileSync(file, 'utf8')))

/**
 * With 8 cores and 16e9 bytes of memory, min(3.2, 8) gives 3 browser workers, against 6 for the
 * node project.
 */
const cores = availableParallelism()
/** A browser keeps more than two cores busy, and takes its share of memory. */
const browsers = Math.max(1, Math.floor(Math.min(cores / 2.5, totalmem() / 2e9)))

/**
 * A poll gives up after one PATIENCE_MS, well before its test's limit of four, so its own message
 * can appear.
 */
const project = (name: string, include: string[], maxWorkers: number, groupOrder: number) => ({
  test: {
    name,
    include,
    maxWorkers,
    sequence: { groupOrder },
    setupFiles: 'app/test/support/before-each-file.ts',
    testTimeout: 4 * PATIENCE_MS,
    hookTimeout: 2 * PATIENCE_MS,
    expect: { poll: { timeout: PATIENCE_MS } },
  },
})

export default defineConfig({
  test: {
    projects: [
      project(
        'node',
        files.filter(file => !inBrowser.includes(file)),
        Math.max(1, cores - 2),
        0,
      ),
      project('browser', inBrowser, browsers, 1),
    ],
    globalSetup: 'app/test/support/before-all.ts',
  },
})
