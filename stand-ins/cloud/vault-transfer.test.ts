/*
 * Tests pushes through the real transfer handler, with the engine's client on one side and a vault
 * in a temporary folder on the other. `vaultAlone` builds both and lets everybody in as one
 * account, with `main` as the only name it refuses. A push takes two requests, `offer` and then
 * `land`, and the tests depend on what the vault remembers between them.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { likeTheCloud } from '../../test/support/like-the-cloud.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { askVault, connect, disconnect } from '../kelm/vault/vault-client.ts'
import { openStore } from '../store/database.ts'
import { recordFrames } from '../store/exchange.ts'
import { EMPTY_LIST } from '../store/file-lists.ts'
import type { Offer } from '../store/frames.ts'
import { newId } from '../store/hashes.ts'
import { makeSave } from '../store/saves.ts'
import { openVault } from './vault-repository.ts'
import { handleVaultTransfer } from './vault-transfer.ts'

test('a push that was allowed on one branch does not land on another', async () => {
  const { vault, said, push } = await vaultAlone()
  expect(await said('offer', push('mine'))).toMatchObject([{ behind: 1 }])
  // This push has another branch than the one offered, so the remembered judgement does not fit
  // and the vault judges again.
  expect(await said('land', push('main'))).toEqual([{ outcome: 'refused', message: 'main is protected' }])
  expect(await said('offer', push('mine', 'main'))).toMatchObject([{ outcome: 'refused' }])
  // The first offer left its save in the store, but no branch was made for it.
  expect(vault.branches()).toEqual([])
})

test('a branch that was deleted comes back with the push of somebody who has nothing new on it', async () => {
  const { vault, said, push } = await vaultAlone()
  // Made once, because each call of `push` would draw a new branch id.
  const mine = push('mine')
  const sent = async () => {
    await said('offer', mine)
    return said('land', mine)
  }
  expect([await sent(), await sent()]).toMatchObject([[{ outcome: 'pushed' }], [{ outcome: 'nothing' }]])
  vault.deleteBranch(mine.branch.id)
  // The branch holds the save but is gone, so it does not end as `nothing`; its head equals the
  // pushed save, hence `pushed` and not `merged`.
  expect(await sent()).toMatchObject([{ outcome: 'pushed' }])
  expect(vault.branches()).toMatchObject([{ name: 'mine', latest: mine.head, deleted: false }])
})

/** A vault without the cloud around it, where nobody pushes to main; `push` offers the one save there is. */
async function vaultAlone() {
  const repository = newId()
  const vault = openVault(tempFolder('vault'))
  const { server, host } = await likeTheCloud((request, response) => {
    void handleVaultTransfer(request, response, vault, {
      enter: () => ({ ok: true, repository, account: 'bob' }),
      judge: ({ branchName }) =>
        branchName === 'main' ? { take: false, message: 'main is protected' } : { take: true },
      moved: () => undefined,
      accepted: () => undefined,
    })
  })
  server.unref()
  const line = connect(`velloran://${host}`, undefined, undefined)
  onTestFinished(() => {
    disconnect(line)
    vault.close()
  })
  const store = openStore(join(tempFolder('store'), 'store.db'))
  // The save has no files, so no content is missing and `land` can be sent without frames.
  const { id: head } = makeSave(store, { parents: [], branch: newId(), files: EMPTY_LIST, links: [], metadata: [] })
  const push = (name: string, id = newId()): Offer => {
    const branch = { id, name, start: undefined }
    return { branch, head, mayMerge: true, unchecked: false, bringBack: [] }
  }
  const said = async (what: string, offer: Offer) => {
    const answers = askVault(line, what, { repository, offer }, what === 'offer' ? recordFrames(store, [head], []) : [])
    const all = []
    for await (const { bytes } of answers) all.push(JSON.parse(bytes.toString()))
    return all
  }
  // Creating it here lets a test look at the branches; the handler gets the same object for this
  // id.
  return { vault: vault.create(repository), said, push }
}
