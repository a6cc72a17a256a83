import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { type Branch, keepBranch, mainBranchId } from '../../store/branches.ts'
import { atomically } from '../../store/database.ts'
import { needSave, type Save, saveByNumber } from '../../store/saves.ts'
import type { Learnt } from '../../store/vault-asks.ts'
import { askVault } from '../../store/vault-client.ts'
import { type Copy, closeCopy, DOT, layCopy } from '../copy.ts'
import { Failure } from '../failure.ts'
import { fillLinks } from '../links.ts'
import { moveCopy } from '../move-copy.ts'
import { setPosition } from '../position.ts'
import { changing } from '../run.ts'
import type { Run } from '../run-context.ts'
import { answerIn, keepRecords, talk } from '../vault.ts'
import { vaultOrigin } from '../vault-address.ts'

/** A new copy of a project that the vault has. Cut short, it leaves a copy that `sync @LATEST --reset` completes. */
export async function clone(run: Run): Promise<void> {
  const { origin, where, folder, view, branch, revision } = wantedCopy(run)
  await talk(run, origin, async vault => {
    const wanted = revision === undefined ? { branches: [branch] } : { branches: 'all' as const, saves: [revision] }
    const answers = askVault(vault, 'learn', { ...where, ...wanted })
    const found = answerIn<Learnt>(await answers.next())
    mkdirSync(join(folder, DOT), { recursive: true })
    if (view !== undefined) writeFileSync(join(folder, DOT, 'view'), view)
    const copy = layCopy(folder, found.repository, origin)
    try {
      // From here on the copy can be completed by another run, whatever ends this one.
      const main = found.branches.find(one => one.name === branch) ?? newMain(found)
      atomically(copy.store, () => setPosition(copy, { ...main, latest: undefined, remote: undefined }, undefined))
      await keepRecords(copy, answers)
      const { on, save } = placeOf(copy, found, branch, revision)
      run.out.line(`Remote latest revision is ${on.remote ?? '0'.repeat(64)}`)
      atomically(copy.store, () => keepBranch(copy.store, on))
      if (run.call.flags.has('--bare')) return
      await changing(run, copy, () => moveCopy(copy, on, save, 'clean'))
      await fillLinks(run, copy)
    } finally {
      closeCopy(copy)
    }
  })
}

/** What the call asks for, refused before anything is made. */
function wantedCopy({ call, folder: here }: Run) {
  const [address = '', destination = ''] = call.words
  const origin = vaultOrigin(address)
  const name = address
    .slice(origin.length)
    .replace(/^\/+|\/+$/g, '')
    .toLowerCase()
  if (name === '' || destination === '') throw new Failure('clone needs an address and a destination')
  const folder = resolve(here, destination)
  if (existsSync(join(folder, DOT))) throw new Failure(`there is a copy in ${folder} already`)
  if (existsSync(folder) && readdirSync(folder).length > 0) throw new Failure(`${folder} is not empty`)
  const viewFile = call.values.get('--view')
  return {
    origin,
    where: /^[0-9a-f]{32}$/.test(name) ? { repository: name } : { address: name },
    folder,
    view: viewFile === undefined ? undefined : readFileSync(resolve(here, viewFile), 'utf8'),
    branch: call.values.get('--branch') ?? 'main',
    revision: call.values.get('--revision'),
  }
}

function newMain({ repository }: Learnt): Branch {
  return {
    id: mainBranchId(repository),
    name: 'main',
    latest: undefined,
    start: undefined,
    gone: false,
    remote: undefined,
  }
}

/** The branch and the save that the copy is to stand on. */
function placeOf(
  copy: Copy,
  found: Learnt,
  name: string,
  revision: string | undefined,
): { on: Branch; save: Save | undefined } {
  const all = found.branches.map(one => ({ ...one, remote: one.latest }))
  if (revision === undefined) {
    const on = all.find(one => one.name === name) ?? (name === 'main' ? newMain(found) : undefined)
    if (!on) throw new Failure(`the vault has no branch named ${name}`)
    return { on, save: on.latest === undefined ? undefined : needSave(copy.store, on.latest) }
  }
  const id =
    found.saves[0] ??
    saveByNumber(copy.store, all.find(one => one.name === name)?.latest, Number(revision.replace('@', '')))?.id
  if (id === undefined) throw new Failure(`the vault has no save ${revision}`)
  const save = needSave(copy.store, id)
  const on = all.find(one => one.latest === id) ?? all.find(one => one.id === save.branch) ?? newMain(found)
  return { on: { ...on, latest: id }, save }
}
