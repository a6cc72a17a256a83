import { availableParallelism } from 'node:os'
import { defineConfig } from 'vitest/config'
import LongestFirst from './tasks/longest-first.mjs'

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
    // Tests wait for programs of theirs more than they work.
    maxWorkers: Math.max(1, Math.floor(availableParallelism() * 1.75)),
    sequence: { sequencer: LongestFirst },
  },
})
