/*
 * Checks that private entries are listed when a person opens the folder and left out when the
 * listing was unasked.
 */
import { expect, test } from 'vitest'
import { folderWith } from '../../test/support/folder-with.ts'
import { browsingHandlers } from './browsing.ts'

test('what a project keeps to itself is listed for whoever opens its folder, and shown in no picture of it', async () => {
  const files = {
    '.quarn/id': 'x',
    '.quarnignore': 'private/',
    id_rsa: 'key',
    'private/diary': 'd',
    'docs/plan.txt': 'p',
  }
  const root = folderWith('project', files)
  // An empty desktop will do, because `browseDir` touches neither `facts` nor `shell`.
  const { browseDir } = browsingHandlers({} as Parameters<typeof browsingHandlers>[0])
  const namesIn = async (unasked: boolean) => {
    const { entries } = await browseDir(root, 100, { unasked })
    // Names with a leading dot are dropped here, so the expectations say nothing about them.
    return entries.flatMap(({ name }) => (name.startsWith('.') ? [] : [name]))
  }
  expect(await namesIn(false)).toEqual(['docs', 'private', 'id_rsa'])
  // `private` goes because of the ignore file, `id_rsa` although no line there names it.
  expect(await namesIn(true)).toEqual(['docs'])
})
