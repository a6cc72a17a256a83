import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isId } from '../../../src/base/ids.ts'
import { SLASHES_AROUND } from '../../../src/base/texts.ts'
import { branchByName, branches, keepBranch, newMain } from '../../store/branches.ts'
import { atomically } from '../../store/database.ts'
import { newId } from '../../store/hashes.ts'
import { type Copy, closeCopy, DOT, keepHistoryAlone, layCopy, lockCopy, replaceIdFile } from '../copy.ts'
import { Failure } from '../output/failure.ts'
import { positionOf, setPosition } from '../position.ts'
import type { Run } from '../run.ts'
import { talk } from '../vault/vault.ts'
import { vaultOrigin } from '../vault/vault-address.ts'
import { askVault, VaultRefused } from '../vault/vault-client.ts'
import { inCopy } from '../with-copy.ts'

export async function repository(run: Run): Promise<void> {
  const [what, word = ''] = run.call.words
  if (what === 'create' && run.call.values.has('--id')) await register(run, word)
  else if (what === 'create') create(run, word)
  else if (what === 'rekey') await inCopy(run, copy => rekey(copy, word))
  else throw new Failure(`kelm has no verb "repository ${what ?? ''}"`)
}

/** A new repository in the run's folder: branch `main`, and no save yet. */
function create(run: Run, address: string): void {
  if (existsSync(join(run.folder, DOT))) throw new Failure(`a repository already exists in ${run.folder}`)
  const remote = address === '' ? undefined : vaultOrigin(address)
  const id = newId()
  closeCopy(layCopy(run.folder, id, { remote, state: copy => setPosition(copy, newMain(id), undefined) }))
  run.out.line(`Repository ${id}`)
}

/** Has the vault make a project with this id at this address. Nothing is needed of the folder. */
async function register(run: Run, address: string): Promise<void> {
  const repository = run.call.values.get('--id')!.toLowerCase()
  const origin = vaultOrigin(address)
  const name = address.slice(origin.length).replace(SLASHES_AROUND, '')
  if (!isId(repository) || name === '') throw new Failure('a project needs an id and an address')
  await talk(run, origin, async vault => {
    try {
      for await (const _ of askVault(vault, 'create', { repository, address: name.toLowerCase() }));
    } catch (error) {
      if (error instanceof VaultRefused && error.why.kind === 'deleted') {
        throw new Failure('cannot create this repository (this project was deleted from the cloud)')
      }
      throw error
    }
  })
  run.out.line(`Repository ${repository}`)
}

/**
 * Gives the copy another project's id. Its history stays, and no vault is known to have any of it. The store may be
 * somebody else's work, as that of a bundle is: what it says of working files, and of runs that were cut short, goes first.
 */
async function rekey(copy: Copy, id: string): Promise<void> {
  if (!/^[0-9a-f]{32}$/i.test(id)) throw new Failure(`${id} is no id of a repository`)
  const lock = await lockCopy(copy)
  try {
    atomically(copy.store, () => {
      keepHistoryAlone(copy)
      const { branch, save } = positionOf(copy)
      const main = branchByName(copy.store, 'main') ?? branches(copy.store)[0] ?? branch
      for (const one of branches(copy.store)) keepBranch(copy.store, { ...one, remote: undefined })
      setPosition(copy, { ...main, remote: undefined }, save?.id)
    })
    replaceIdFile(copy, id.toLowerCase())
  } finally {
    lock.release()
  }
}
