import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { mainBranchId } from '../../store/branches.ts'
import { atomically } from '../../store/database.ts'
import { closeCopy, DOT, layCopy } from '../copy.ts'
import { Failure } from '../failure.ts'
import { setPosition } from '../position.ts'
import type { Run } from '../run.ts'
import { vaultOrigin } from '../vault-address.ts'

export async function repository(run: Run): Promise<void> {
  const [what, word = ''] = run.call.words
  if (what === 'create') return create(run, word)
  throw new Failure(`kelm has no verb "repository ${what ?? ''}"`)
}

/** A new repository in the run's folder: branch `main`, and no save yet. */
function create(run: Run, address: string): void {
  if (existsSync(join(run.folder, DOT, 'id'))) throw new Failure(`a repository already exists in ${run.folder}`)
  mkdirSync(join(run.folder, DOT), { recursive: true })
  const id = randomBytes(16).toString('hex')
  const copy = layCopy(run.folder, id, address === '' ? undefined : vaultOrigin(address))
  const main = {
    id: mainBranchId(id),
    name: 'main',
    latest: undefined,
    start: undefined,
    gone: false,
    remote: undefined,
  }
  atomically(copy.store, () => setPosition(copy, main, undefined))
  closeCopy(copy)
  run.out.line(`Repository ${id}`)
}
