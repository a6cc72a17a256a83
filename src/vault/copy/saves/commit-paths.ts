import { existsSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import { type Unsavable, unsavableAt, unsavableWhy } from '../../engine/output/unsavable.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { inRoot } from '../../history/file-in-copy.ts'
import { viewVerdict } from '../../history/view-rules-file.ts'
import { lockEssentials } from '../../never-share/lock-block.ts'
import { shareByName } from '../../never-share/still-unshared.ts'
import { isWithin } from '../../rules/path-in-project.ts'
import { holdingCopy, waitForCycleSlot } from '../../turns/holding-copy.ts'
import { exceptHeldOut, heldOutAmong } from '../clashes/beside/held-out-of-saves.ts'
import { releaseKept } from '../clashes/beside/kept-copies.ts'
import { readSwaps } from '../clashes/beside/swaps-record.ts'
import { nothingToSave, type SaveOptions, type SaveResult, saveCycle } from './asked-saves.ts'
import { namedChanges, nameKey } from './commit/named-changes.ts'

/** The save a person asks for: of the changed files that the names select, or of what is staged. */
export async function commitPaths(
  folder: string,
  names: readonly string[] = [],
  message?: string,
  options: Omit<SaveOptions, 'only' | 'leaving'> = {},
): Promise<SaveResult> {
  const root = resolve(folder)
  // A project that was added just now is given its history first.
  if (!hasDot(root)) await waitForCycleSlot(root)
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  if (names.length === 0) return saveCycle(root, message, options)

  const places = names.map(name => inRoot(root, resolve(root, name.trim())))
  if (shareByName(root, places)) await lockEssentials(root)
  const named = await namedChanges(root, names)
  if (!named.ok) return { ok: false, error: named.error }
  if (named.unknown.length > 0) return unknownNames(root, named.unknown, named.unsavable)
  const selected = [...new Set(named.byRoot.get(root))]
  if (selected.length === 0)
    return { ok: false, code: 'not_changed', error: `nothing in ${names.join(', ')} is changed: nothing to save` }

  const released = keptCopiesNamed(root, names)
  const heldOut = await heldOutAmong(
    root,
    selected.filter(path => !released.has(nameKey(path))),
  )
  const paths = exceptHeldOut(selected, heldOut)
  if (paths.length === 0) return nothingToSave(heldOut)

  const result = await saveCycle(root, message, { only: paths, yes: options.yes })
  if (result.ok && result.saved !== false) await holdingCopy(root, async () => ({ released: releaseKept(root, paths) }))
  return heldOut.length > 0 ? { ...result, heldOut } : result
}

/** The answer to names that select no change. */
function unknownNames(root: string, unknown: string[], unheld: Unsavable[]): SaveResult {
  // "." is no name to be mistyped, but all there is.
  if (unknown.every(name => nameKey(name) === ''))
    return { ok: true, saved: false, ...(unheld.length > 0 && { unsavable: unheld }) }
  const paths = unknown.map(name => inRoot(root, resolve(root, name)))
  const [unsavable] = paths.flatMap(path => unsavableAt(root, path) ?? unheld.filter(one => isWithin(path, one.path)))
  const outside = paths.find(path => existsSync(join(root, path)) && !viewVerdict(root, path).inView)
  const why = unsavable
    ? `no save can hold ${unsavable.path}: ${unsavableWhy(unsavable)}`
    : outside !== undefined
      ? `this copy does not keep ${outside}, so its saves leave it out`
      : `not changed, so nothing to save: ${unknown.join(', ')}`
  return { ok: false, code: 'not_changed', unknown, error: `${why} (nothing was saved)` }
}

/** A copy kept with the person's edits is saved like any file once it is named by exactly its own path. */
function keptCopiesNamed(root: string, names: readonly string[]): Set<string> {
  const exact = new Set(names.map(name => nameKey(isAbsolute(name.trim()) ? inRoot(root, name.trim()) : name.trim())))
  const kept = (readSwaps(root).kept ?? []).map(copy => nameKey(copy.path))
  return new Set(kept.filter(path => exact.has(path)))
}
