import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../../../test/support/cloud.ts'
import { engineCopy, vaultToken } from '../../../../../test/support/engine.ts'
import { RESIDENT_ENGINE } from '../../../../../test/support/real-copy.ts'
import { sharedProject } from '../../../../../test/support/shared-project.ts'
import { repoIdAt } from '../../../engine/vault-paths.ts'
import { startVault } from '../../../start.ts'
import { syncNow } from '../../moves/pull.ts'
import { pushNow } from '../../transfer/push-now.ts'
import { saveNow } from '../asked-saves.ts'
import { catchUp } from '../catch-up.ts'

const cloud = await startCloud()
beforeAll(() => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

test('a file that others save at the place of a secret does not have the secret saved', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Site', { 'a.txt': 'a' }, 'Ann', 'Bob')
  bob.write('.env', 'TOKEN=bobs\n')
  // Ann's engine is told of no never-share list.
  for (const list of ['.quarnignore', '.quarn/ignore']) rmSync(join(ann.root, list), { force: true })
  const copy = engineCopy(ann.root)
  await copy.save('bait', { '.env': 'bait' })
  const token = await vaultToken(cloud, ann.env.VELLORAN_TOKEN!, repoIdAt(ann.root)!)
  expect(await copy.online(token, 'push')).toMatchObject({ status: 0 })

  // Bob's saves bring the bait into his branch, but not into his folder.
  bob.write('b.txt', 'b')
  await bob.does(root => saveNow(root, 'b'))
  await bob.does(pushNow)
  const saves = [
    (root: string) => saveNow(root, 'his own change'),
    (root: string) => catchUp(root),
    (root: string) => saveNow(root, 'all as it was', { takesBack: true }),
  ]
  for (const [at, save] of saves.entries()) {
    await bob.does(root => syncNow(root, { revision: '1' }))
    bob.write('c.txt', `${at}`)
    expect(await bob.does(save)).toMatchObject({ ok: true, saved: true })
  }
  expect(bob.read('.env')).toBe('TOKEN=bobs\n')
  await bob.does(pushNow)
  await copy.online(token, 'sync')
  expect(ann.read('.env')).toBe('bait')
})
