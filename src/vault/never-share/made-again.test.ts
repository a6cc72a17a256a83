import { expect, test } from 'vitest'
import { folderWith } from '../../../test/support/folder-with.ts'
import { ignorePresets } from '../rules/never-share-presets.ts'
import { madeAgainTest } from './made-again.ts'

const drawings = ignorePresets().find(({ patterns }) => patterns.includes('*.bak'))!.patterns

test.each([
  ['backups that the person listed themself', ['*.bak', 'dist/'], 'plan.bak', false],
  ['backups of the programs whose preset was taken', drawings, 'plan.bak', true],
  ['build output', ['*.bak', 'dist/'], 'dist/app.js', true],
  ['a secret', drawings, '.env', false],
])('%s', (_, lines, path, isMade) => {
  const root = folderWith('plans', { '.quarnignore': lines.join('\n') })
  expect(madeAgainTest(root)(path, false)).toBe(isMade)
})
