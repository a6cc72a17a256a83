import { availableParallelism } from 'node:os'
import { defineConfig } from 'vitest/config'
import LongestFirst from './tasks/longest-first.mjs'
import { whoShares } from './tasks/who-shares.mjs'

const { alone, together } = whoShares(import.meta.dirname, ['src', 'tool', 'stand-ins', 'tasks', 'test'])

const project = (name: string, include: string[], isolate: boolean) => ({
  define: { __VERSION__: JSON.stringify('0.1.0'), __BUILD_STAMP__: JSON.stringify('development') },
  test: {
    name,
    include,
    isolate,
    pool: 'forks' as const,
    // Only for what hangs: a machine at its limit may need many times as long as usual.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 30_000 } },
  },
})

export default defineConfig({
  test: {
    projects: [project('alone', alone, true), project('together', together, false)],
    globalSetup: './test/support/one-temp-folder.ts',
    reporters: ['default', './tasks/closing-line.mjs'],
    // Tests start programs of their own, which need room beside them: with more at once, waits run out.
    maxWorkers: availableParallelism(),
    sequence: { sequencer: LongestFirst },
  },
})
