/*
 * Keeps a folder of databases, one for each repository, and wraps every opened one in an object
 * that answers the cloud's questions about branches, saves and files. A database is opened when
 * its repository is first asked for, and the same object is handed out until `close`. The wrapper
 * does not show its store; `storeOf` finds it through a weak map that `openRepository` fills.
 * Reading content and landing accepted pushes pass through `notingDamage`, so that an error is
 * noted against the store before it goes on to the caller.
 */
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { isId } from '../../src/base/ids.ts'
import { SLASHES_AT_END } from '../../src/base/texts.ts'
import { type Branch, branchById, branchByName, branches, keepBranch } from '../store/branches.ts'
import { closeStore, flushed, openStore, type Store } from '../store/database.ts'
import { fileAt, filesBelow, folderAt, readList, sizeOfList } from '../store/file-lists.ts'
import { obliteratePaths } from '../store/obliterate.ts'
import { pieceSize, readPiece } from '../store/pieces.ts'
import { getSave, holds, line, needSave, saveByNumber, savesByPrefix } from '../store/saves.ts'
import { isLost, noteDamage } from './damage.ts'
import { landAccepted, vaultChanges, vaultSave } from './vault-push.ts'
import type { Vault, VaultBranch, VaultFile, VaultFolder, VaultRepository, VaultSave } from './vault-types.ts'

/**
 * The weak keys let a repository be collected once nobody else holds it.
 */
const stores = new WeakMap<VaultRepository, Store>()

/** The database behind a repository, for the transfer alone. */
export function storeOf(repository: VaultRepository): Store {
  // Holds only for objects that `openRepository` made; any other of the same shape would give
  // undefined.
  return stores.get(repository)!
}

/** Opens (or makes) the vault's store below `folder`: one database for each repository. */
export function openVault(folder: string): Vault {
  mkdirSync(folder, { recursive: true })
  const open = new Map<string, VaultRepository>()
  // Other files in the folder are passed over, as the whole name must be 32 lowercase hex digits
  // and `.db`.
  const ids = () => readdirSync(folder).flatMap(name => /^([0-9a-f]{32})\.db$/.exec(name)?.[1] ?? [])
  // The folder is read once; after that only `create` adds ids, so a database put there later
  // stays unknown.
  const known = new Set(ids())
  const repository = (id: string) => {
    if (!known.has(id)) return undefined
    let found = open.get(id)
    if (!found) open.set(id, (found = openRepository(id, join(folder, `${id}.db`))))
    return found
  }
  return {
    repository,
    create(id) {
      // Checked before the id becomes part of a file name. An id that is known already gives the
      // existing repository, which lets the transfer call this for each request.
      if (!isId(id)) throw new Error(`${id} is no id of a repository`)
      known.add(id)
      return repository(id)!
    },
    ids: () => [...known],
    close() {
      for (const one of open.values()) closeStore(storeOf(one))
      // The ids stay known, so asking for a repository after this opens its database again.
      open.clear()
    },
  }
}

function openRepository(id: string, file: string): VaultRepository {
  const store = openStore(file)
  const repository: VaultRepository = {
    id,
    branches: () => branches(store).map(branch => vaultBranch(store, branch)),
    branch(idOrName) {
      const found = branchById(store, idOrName) ?? branchByName(store, idOrName)
      return found && vaultBranch(store, found)
    },
    deleteBranch(branch) {
      const found = branchById(store, branch)
      // Only the mark changes. The branch keeps its `latest`, from which `landPush` can bring it
      // back.
      if (found) flushed(store, () => keepBranch(store, { ...found, gone: true }))
    },
    save: word => findSave(store, word),
    saveByNumber(branch, number) {
      const found = saveByNumber(store, branchById(store, branch)?.latest, number)
      return found && vaultSave(found)
    },
    history(from, limit) {
      const start = 'save' in from ? from.save : branchById(store, from.branch)?.latest
      // The line is cut before the saves are converted, so a long history costs no more than
      // `limit` asks for.
      return [...take(line(store, start), limit)].map(vaultSave)
    },
    holds: (head, save) => holds(store, head, save),
    changes: (from, to) => vaultChanges(store, from, to),
    files: save => allFiles(store, save),
    folder: (save, path) => oneLevel(store, save, path),
    file(save, path) {
      const entry = fileAt(store, needSave(store, save).files, path)
      return entry && { path, ...entry }
    },
    length: entry => pieceSize(store, entry.hash),
    isLost: entry => isLost(store, entry.hash),
    read: (entry, start, end) => notingDamage(store, () => readPiece(store, entry.hash, start, end)),
    size: save => sizeOfList(store, needSave(store, save).files),
    // A link's own `pin` overrides the undefined one; the key is there either way.
    links: save => needSave(store, save).links.map(link => ({ pin: undefined, ...link })),
    land: (push, access) => notingDamage(store, () => landAccepted(store, push, access)),
    obliterate: paths => obliteratePaths(store, paths),
  }
  stores.set(repository, store)
  return repository
}

/**
 * Catches only what is thrown while `work` runs, so `work` must not return a promise that fails
 * later.
 */
function notingDamage<T>(store: Store, work: () => T): T {
  try {
    return work()
  } catch (error) {
    throw noteDamage(store, error)
  }
}

function vaultBranch(store: Store, { id, name, latest, start, gone }: Branch): VaultBranch {
  // A branch without a save has the number 0.
  const number = latest === undefined ? 0 : needSave(store, latest).number
  return { id, name, latest, number, start, deleted: gone }
}

function findSave(store: Store, word: string): VaultSave | undefined {
  const whole = getSave(store, word)
  if (whole) return vaultSave(whole)
  // A whole id was tried above. A beginning needs at least 6 hex digits and must fit one save
  // alone: `3fa9c` is not looked up, and `3fa9c1` finds nothing if two saves begin with it.
  const found = /^[0-9a-f]{6,63}$/.test(word) ? savesByPrefix(store, word) : []
  return found.length === 1 ? vaultSave(found[0]!) : undefined
}

function allFiles(store: Store, save: string): VaultFile[] {
  const files = [...filesBelow(store, needSave(store, save).files)].map(([path, file]) => ({ path, ...file }))
  // Compares code units and not by language, so `B.txt` comes before `a.txt` on every computer.
  return files.sort((a, b) => (a.path < b.path ? -1 : 1))
}

function oneLevel(store: Store, save: string, path: string): VaultFolder | undefined {
  const folder = folderAt(store, needSave(store, save).files, path)
  // A folder that is not there gives undefined, an empty one two empty lists.
  if (!folder) return undefined
  // At the root the prefix stays empty, else `main.ts` would become `/main.ts`; below `src` it
  // becomes `src/main.ts`.
  const prefix = path === '' ? '' : `${path.replace(SLASHES_AT_END, '')}/`
  const list = readList(store, folder.list)
  return {
    folders: [...list.folders].map(([name, { size }]) => ({ path: prefix + name, size })),
    files: [...list.files].map(([name, file]) => ({ path: prefix + name, ...file })),
  }
}

function* take<T>(things: Iterable<T>, most: number): Generator<T> {
  let count = 0
  if (most > 0)
    for (const thing of things) {
      yield thing
      // Counted after the yield, so that with `most` 2 a third thing is never fetched.
      if (++count >= most) return
    }
}
