/*
 * Makes a new copy of a vault's project in a folder that has no copy yet. The request is checked
 * before anything is laid or asked. One vault connection then carries the rest: the first answer
 * to `learn` names the repository and its branches, and the answers after it go into the new store
 * as records. From those the branch and the save to stand on are chosen, and only then are files
 * fetched and the copy moved to that save. The copy is closed whether this succeeds or throws.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { isId } from '../../../src/base/ids.ts'
import { SLASHES_AROUND } from '../../../src/base/texts.ts'
import { type Branch, dropBranch, keepBranch, newMain } from '../../store/branches.ts'
import { atomically } from '../../store/database.ts'
import { takeRecords } from '../../store/exchange.ts'
import type { Learnt } from '../../store/frames.ts'
import { isOwnName } from '../../store/guarded-folders.ts'
import { NO_SAVE, type Save } from '../../store/saves.ts'
import { contentRules } from '../content-rules.ts'
import { type Copy, closeCopy, DOT, layCopy } from '../copy.ts'
import { writersOf } from '../disk/ready-files.ts'
import { findSave } from '../find-save.ts'
import { tellLeftOut } from '../left-out.ts'
import { fillLinks } from '../links.ts'
import { latestSave, moveCopy } from '../move-copy.ts'
import { Failure } from '../output/failure.ts'
import { tellProgress } from '../output/tell-progress.ts'
import { positionOf, setPosition } from '../position.ts'
import type { Run } from '../run.ts'
import { answerIn, bringContent, talk } from '../vault/vault.ts'
import { vaultOrigin } from '../vault/vault-address.ts'
import { askVault, type Connection } from '../vault/vault-client.ts'
import { changing } from '../with-copy.ts'

/** A new copy of a project that the vault has. Cut short, it leaves a copy that `sync @LATEST --reset` completes. */
export async function clone(run: Run): Promise<void> {
  const { origin, where, folder, view, branch, revision } = wantedCopy(run)
  await talk(run, origin, async vault => {
    // A revision may lie on any branch, so all branches are asked for then, and `placeOf` picks
    // the right one later.
    const wanted = revision === undefined ? { branches: [branch] } : { branches: 'all' as const, saves: [revision] }
    const answers = askVault(vault, 'learn', { ...where, ...wanted })
    // Takes just the first answer. The same iterator goes on to `takeRecords`, which must find the
    // remaining answers unread.
    const found = answerIn<Learnt>(await answers.next())
    const theirs = found.branches.find(one => one.name === branch)
    run.out.line(`Remote latest revision is ${theirs?.latest ?? NO_SAVE}`)
    // Only `main` may be absent at the vault: a project without saves is cloned on a fresh `main`
    // made by `newMain`.
    if (!theirs && branch !== 'main') throw new Failure(`the vault has no branch named ${branch}`)
    // No record is here yet, so the branch starts without `latest` and `remote`. `placeOf` fills
    // both in after `takeRecords`.
    const first = { ...(theirs ?? newMain(found.repository)), latest: undefined, remote: undefined }
    const state = (copy: Copy) => setPosition(copy, first, undefined)
    const copy = layCopy(folder, found.repository, { remote: origin, view, state })
    try {
      await takeRecords(copy.store, answers)
      const { on, save } = placeOf(copy, found, { ...first, remote: theirs?.latest }, revision)
      // A bare copy ends here with records and a position but no files; the `finally` below still
      // closes it.
      if (run.call.flags.has('--bare')) return
      if (view === undefined && save) await bringFiles(run, copy, vault, save)
      await changing(run, copy, () => moveCopy(copy, on, save, 'clean', tellProgress(run.out)))
      // A never-share list out of view must be here for runs without the vault.
      await changing(run, copy, () => contentRules(copy))
      await fillLinks(run, copy)
      tellLeftOut(run.out, copy)
    } finally {
      closeCopy(copy)
    }
  })
}

/** All that a whole copy needs, before it is planned what to do with it. */
async function bringFiles(run: Run, copy: Copy, vault: Connection, { files }: Save): Promise<void> {
  // There may be no writers, and then the content is still fetched, but nothing is made ready.
  const writers = await writersOf(copy, files)
  try {
    // The threads have written damaged content, too.
    const isWhole = await bringContent(run, copy, vault, files, writers?.write)
    // `ready` is waited for even when content was damaged, but its result is handed to the copy
    // only if all of it came whole.
    const ready = await writers?.ready()
    if (ready && isWhole) copy.ready = ready
  } finally {
    writers?.end()
  }
}

/** What the call asks for, refused before anything is made. */
function wantedCopy({ call, folder: here }: Run) {
  const [address = '', destination = ''] = call.words
  const origin = vaultOrigin(address)
  // Cutting by length relies on the origin being the literal beginning of the address. An address
  // that is nothing but its origin leaves an empty name, which is refused below.
  const name = address.slice(origin.length).replace(SLASHES_AROUND, '').toLowerCase()
  if (name === '' || destination === '') throw new Failure('clone needs an address and a destination')
  const folder = resolve(here, destination)
  if (existsSync(join(folder, DOT))) throw new Failure(`there is a copy in ${folder} already`)
  // A folder that exists is accepted if it is empty or if `isOwnName` holds for each entry in it.
  if (existsSync(folder) && !readdirSync(folder).every(isOwnName)) throw new Failure(`${folder} is not empty`)
  const viewFile = call.values.get('--view')
  return {
    origin,
    where: isId(name) ? { repository: name } : { address: name },
    folder,
    view: viewFile === undefined ? undefined : readFileSync(resolve(here, viewFile), 'utf8'),
    branch: call.values.get('--branch') ?? 'main',
    revision: call.values.get('--revision'),
  }
}

/** The branch and the save that the copy is to stand on, once all records are here. */
function placeOf(
  copy: Copy,
  { branches }: Learnt,
  first: Branch,
  revision: string | undefined,
): { on: Branch; save: Save | undefined } {
  const { store } = copy
  return atomically(store, () => {
    // The records are in the store now, so the branch may have its `latest`: the one that the
    // vault told.
    keepBranch(store, { ...first, latest: first.remote })
    if (revision === undefined) {
      const on = positionOf(copy).branch
      return { on, save: latestSave(copy, on) }
    }
    const save = findSave(copy, revision)
    // A branch that ends in this save goes before the one it was made on. If save 7 was made on
    // `main`, which is at 9 now, and `dev` still ends in 7, the copy stands on `dev`.
    const theirs = branches.find(one => one.latest === save.id) ?? branches.find(one => one.id === save.branch)
    // `latest` stays at the save asked for while `remote` keeps the vault's newest: save 5 of 9
    // gives `latest` 5 and `remote` 9.
    const on = { ...(theirs ?? first), latest: save.id, remote: theirs?.latest ?? first.remote }
    // `on` may have the same id as `first`, so the drop has to come before the position is set.
    dropBranch(store, first.id)
    setPosition(copy, on, undefined)
    return { on, save }
  })
}
