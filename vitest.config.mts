import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['app/**/*.test.ts', 'scripts/**/*.test.ts'],
    testTimeout: 20_000,
    hookTimeout: 30_000,
    // A busy machine needs its time, and text that streams into the page flows for a moment.
    expect: { poll: { timeout: 10_000 } },
  },
})
