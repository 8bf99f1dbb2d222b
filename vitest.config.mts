import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['app/**/*.test.ts', 'scripts/**/*.test.ts'],
    testTimeout: 20_000,
    hookTimeout: 30_000,
    // A busy machine needs more than the second that is usual.
    expect: { poll: { timeout: 10_000 } },
  },
})
