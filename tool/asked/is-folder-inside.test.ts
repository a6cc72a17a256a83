import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeAt } from '../../test/support/folder-with.ts'
import { atTerminal } from '../../test/support/quarn.ts'

test('a folder that a partial copy leaves out is none that no save holds', async () => {
  const ann = atTerminal('Ann', {
    VELLORAN_AUTH_ORIGIN: 'http://127.0.0.1:9',
    VELLORAN_HUB_ORIGIN: 'http://127.0.0.1:9',
  })
  for (const path of ['notes/a.txt', 'art/dogs/b.txt']) writeAt(join(ann.home, 'plans', path), path)
  await ann.quarn('init plans')
  await ann.quarn('sparse-checkout plans --mode keep --set notes')
  await ann.quarn('sparse-checkout plans --prune --yes')
  expect(await ann.quarn('diff plans art/dogs')).toBe('')
  expect(await ann.refused('log plans art/dogs')).toBe('art/dogs is a folder: name one of its files\n')
  expect(await ann.refused('restore plans art')).toContain('`quarn sparse-checkout plans add art` takes it in')
})
