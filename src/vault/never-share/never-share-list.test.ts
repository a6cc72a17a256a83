import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { duringFlush } from '../../../test/support/meanwhile.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { ignoreText, writeNeverShare } from './never-share-list.ts'

vi.mock('../../base/flush-to-disk.ts', { spy: true })

test('who is killed while they write the list leaves nothing beside it', () => {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  let left: string[] = []
  duringFlush(root, () => (left = readdirSync(root)))
  writeNeverShare(root, 'build/\n')
  expect([left, ignoreText(root)]).toEqual([['.quarn'], 'build/\n'])
})
