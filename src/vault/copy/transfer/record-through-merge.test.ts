/*
 * Plays two people on one shared project, to check that the superposition record outlives merges.
 * Ann adds a version to an open clash and sends it while Bob saves an unrelated file and then
 * syncs; after each round Bob's record must list the versions written so far.
 */
import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { sharedProject } from '../../../../test/support/shared-project.ts'
import { startVault } from '../../start.ts'
import { type OtherVersion, readSuperposed, writeSuperposed } from '../clashes/beside/superposition-record.ts'
import { syncNow } from '../moves/pull.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { pushNow } from './push-now.ts'

const cloud = await startCloud()

beforeAll(() => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

test('a version that others added to an open clash stays when it comes together with saves of our own', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Notes', { 'a.txt': 'start\n' }, 'Ann', 'Bob')
  const versions: OtherVersion[] = []
  for (const [by, digit] of [
    ['carol', '1'],
    ['dan', '2'],
  ] as const) {
    const at = `.velloran/versions/a~${by}.txt`
    versions.push({ by, save: digit.repeat(64), at })
    ann!.write(at, `${by}'s\n`)
    // The list grows: the first round writes carol's version alone, the second carol's and dan's.
    writeSuperposed(ann!.root, { v: 1, paths: { 'a.txt': { kept: { by: 'ann', save: '3'.repeat(64) }, versions } } })
    await ann!.does(root => saveNow(root, by))
    expect(await ann!.does(pushNow)).toMatchObject({ outcome: 'sent' })
    // Without a save of his own Bob's sync would only follow the vault, and nothing would be
    // merged.
    bob!.write('b.txt', `${by}\n`)
    await bob!.does(root => saveNow(root, by))
    expect(await bob!.does(syncNow)).toMatchObject({ ok: true, changed: true })
    expect(readSuperposed(bob!.root).paths['a.txt']?.versions).toEqual(versions)
  }
})
