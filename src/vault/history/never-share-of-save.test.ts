/*
 * Takes a real copy through a save and a branch switch while its view holds only docs, so the
 * never-share list has to come from the save instead of a sync.
 */
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../test/support/real-copy.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { startReading } from '../start-reading.ts'
import { renewNeverShare } from './never-share-of-save.ts'
import { setViewRules } from './view-rules-file.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })
startReading()

test('a copy whose view leaves the never-share list out heeds it all the same, and keeps rules of its own', async () => {
  const copy = realCopy(ann)
  copy.save('first', { '.quarnignore': '*.secret\n*.old\n', 'docs/a.txt': 'a' })
  copy.kelm('branch', 'create', 'later')
  copy.kelm('branch', 'switch', 'later')
  copy.save('second', { '.quarnignore': '*.secret\n*.new\n' })
  copy.kelm('branch', 'switch', 'main')
  setViewRules(copy.root, ['**', '!/docs/'])
  copy.write({ '.quarnignore': null, 'docs/x.secret': 'x', 'docs/b.txt': 'b' })
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true })
  expect([copy.saved('docs/b.txt'), copy.saved('docs/x.secret')]).toEqual(['b', null])

  // '*.secret' and '*.old' were brought from main's save, so only '*.mine' counts as written here.
  // It is appended to the list of 'later', while '*.old' goes away with the branch that was left.
  copy.write({ '.quarnignore': '*.secret\n*.old\n*.mine\n' })
  copy.kelm('branch', 'switch', 'later')
  expect(await renewNeverShare(copy.root, true)).toBeNull()
  expect(copy.text('.quarnignore')).toBe('*.secret\n*.new\n*.mine\n')
})
