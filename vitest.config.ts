import { defineConfig } from 'vitest/config'

export default defineConfig({
  define: { __VERSION__: JSON.stringify('0.1.0'), __BUILD_STAMP__: JSON.stringify('development') },
  test: {
    include: [
      'src/**/*.test.ts',
      'tool/**/*.test.ts',
      'stand-ins/**/*.test.ts',
      'tasks/**/*.test.ts',
      'test/**/*.test.ts',
    ],
    globalSetup: './test/support/one-temp-folder.ts',
    reporters: ['default', './tasks/closing-line.mjs'],
    // Only for what hangs: a machine at its limit may need many times as long as usual.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 30_000 } },
    pool: 'forks',
  },
})
