/*
 * Puts folder names, disguised by case, trailing dots, invisible characters or short forms,
 * through both name checks and expects tool, own or neither.
 */
import { expect, test } from 'vitest'
import { isOwnName, isToolName } from './guarded-folders.ts'

// Rows with `undefined` are near misses: `gitlab~1` passes the quick test by its `~`, but the full
// pattern allows nothing between `git` and `~`.
test.each([
  ['.git', 'tool'],
  ['.GIT', 'tool'],
  ['.git.', 'tool'],
  ['.git . ', 'tool'],
  ['.g\u200Cit', 'tool'],
  ['\uFEFF.git', 'tool'],
  ['.git::$INDEX_ALLOCATION', 'tool'],
  ['GIT~1', 'tool'],
  ['git~2.', 'tool'],
  ['.Hg', 'tool'],
  ['.quarn', 'own'],
  ['.quarn.', 'own'],
  ['QUARN~1', 'own'],
  ['.\u200Dkelm ', 'own'],
  ['.gitignore', undefined],
  ['.git.txt', undefined],
  [' .git', undefined],
  ['git~', undefined],
  ['git', undefined],
  ['.quarnignore', undefined],
  ['gitlab~1', undefined],
  ['\u00e9t\u00e9.txt', undefined],
])('%j is a guarded folder: %s', (name, kind) => {
  expect(isOwnName(name) ? 'own' : isToolName(name) ? 'tool' : undefined).toBe(kind)
})
