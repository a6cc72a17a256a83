import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { heldBackOf } from '../../never-share/held-back.ts'
import { commitVersion } from './commit.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

const KEY = '-----BEGIN PRIVATE KEY-----\n'

test('no key is saved that was staged before it went, changed, or hid behind an odd name', async () => {
  const copy = realCopy(ann, 'keys')
  copy.write({ 'a.md': 'a', 'gone.key': KEY, 'now-public.pem': KEY, 'odd\nUntracked files:\nname': 'x', 'z.pem': KEY })
  copy.kelm('stage', '.', '--scan')
  copy.write({ 'gone.key': null, 'now-public.pem': 'CERTIFICATE' })
  expect(await commitVersion(copy.root, 'all of it', { offline: true })).toMatchObject({ ok: true })
  const saved = ['a.md', 'gone.key', 'now-public.pem', 'z.pem'].map(copy.saved)
  expect(saved).toEqual(['a', null, 'CERTIFICATE', null])
  expect(heldBackOf(copy.root)).toEqual({ keys: ['z.pem'], unread: [] })
})
