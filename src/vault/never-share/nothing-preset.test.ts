import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { RESIDENT_ENGINE } from '../../../test/support/real-copy.ts'
import { type SharedCopy, sharedProject } from '../../../test/support/shared-project.ts'
import { syncNow } from '../copy/moves/pull.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { pushNow } from '../copy/transfer/push-now.ts'
import { NOTHING_MARKER } from '../rules/never-share-presets.ts'
import { startVault } from '../start.ts'
import { lockEssentials } from './lock-block.ts'

const cloud = await startCloud()
beforeAll(() => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

test('nobody can have the keys on other computers sent by changing what the project shares', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Site', { 'a.txt': 'a' }, 'Ann', 'Bob')
  const save = async (copy: SharedCopy) => {
    expect(await copy.does(root => saveNow(root, 'edits'))).toMatchObject({ saved: true })
    expect(await copy.does(pushNow)).toMatchObject({ ok: true })
  }
  const pull = async (copy: SharedCopy) => expect(await copy.does(root => syncNow(root))).toMatchObject({ ok: true })
  bob.write('.env', 'TOKEN=1\n')
  bob.write('id_rsa', '-----BEGIN OPENSSH PRIVATE KEY-----\n')
  ann.write('.quarnignore', `${NOTHING_MARKER}\n`)
  await save(ann)
  await pull(bob)
  bob.write('a.txt', 'b')
  await save(bob)
  await pull(ann)
  expect(['a.txt', '.env', 'id_rsa'].map(ann.read)).toEqual(['b', null, null])

  // Bob may want the same: he takes the line out and writes it himself.
  rmSync(join(bob.root, '.quarnignore'))
  await lockEssentials(bob.root)
  bob.write('.quarnignore', `${NOTHING_MARKER}\n`)
  bob.write('a.txt', 'c')
  await save(bob)
  await pull(ann)
  expect(ann.read('.env')).toBe('TOKEN=1\n')
})
