import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../../test/support/real-copy.ts'
import { NOTHING_MARKER } from '../../../rules/never-share-presets.ts'
import { neverShareVerdict } from './never-share-verdict.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

test('a path is told to be shared or not, and why', async () => {
  const copy = realCopy(ann, 'verdict')
  copy.save('first', { 'old.psd': 'p', 'a.md': 'a' })
  copy.write({ '.quarnignore': '*.psd\n', '.env': 'x', 'new.md': 'n' })
  const words = async (path: string) => (await neverShareVerdict(copy.root, path)).words
  expect(await neverShareVerdict(copy.root, '.env')).toEqual({
    neverShared: true,
    inHistory: false,
    holdsSecrets: false,
    words: 'never shared: the never-share rules keep it out, and no version holds it',
  })
  expect(await words('old.psd')).toContain('shared: saved before this rule')
  expect(await words('a.md')).toBe('shared: a version holds it and every save keeps it')
  expect(await words('new.md')).toBe('shared by the next save: nothing keeps it out')
  copy.write({ '.quarnignore': 'parts/\n', 'parts/a.txt': 'a' })
  for (const path of ['parts', 'elsewhere/parts']) expect(await words(path)).toMatch(/^never shared/)
  copy.write({ '.quarnignore': NOTHING_MARKER })
  expect(await words('.env')).toContain('no file is kept back')
})

test('a file or folder that was left out later is shared no more, and still in earlier saves', async () => {
  const copy = realCopy(ann, 'later')
  copy.save('first', { 'old.psd': 'p', 'old/a.txt': 'a', 'b.txt': 'b' })
  copy.save('left out', { '.quarnignore': '/old*\n', 'old.psd': null, 'old/a.txt': null })
  copy.write({ 'old.psd': 'p', 'old/a.txt': 'a' })
  for (const path of ['old.psd', 'old', 'old/a.txt'])
    expect(await neverShareVerdict(copy.root, path)).toMatchObject({ words: expect.stringMatching(/^shared no more/) })
})
