import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../../test/support/real-copy.ts'
import { mendBlanked } from './mend-blanked.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

test('of our own files those come back that a power cut damaged, and none that somebody or a merge changed', async () => {
  const copy = realCopy(ann)
  const saved = { '.velloran.json': '{"a":1}', '.quarnignore': 'drafts/\n' }
  copy.save('first', saved)
  const after = async (path: keyof typeof saved, text: string) => {
    copy.write({ [path]: text })
    await mendBlanked(copy.root)
    return copy.text(path)
  }
  for (const text of ['', '\0\0\0', '{"a"']) expect(await after('.velloran.json', text)).toBe(saved['.velloran.json'])
  const marked = '<<<<<<< mine\n{"a":2}\n=======\n{"a":3}\n>>>>>>> theirs\n'
  for (const text of [marked, '{"a":2}']) expect(await after('.velloran.json', text)).toBe(text)
  expect(await after('.quarnignore', '\0\0')).toBe(saved['.quarnignore'])
  for (const text of ['', 'notes/\n']) expect(await after('.quarnignore', text)).toBe(text)
})
