import { existsSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import { unheldAt, unheldWhy } from '../../engine/output/unsavable.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { viewVerdict } from '../../history/view-rules-file.ts'
import { lockEssentials } from '../../never-share/lock-block.ts'
import { shareOpened } from '../../never-share/opened-by-others.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { waitForCycleSlot } from '../../turns/runtime.ts'
import { heldOutOfSaves } from '../clashes/beside/held-out-of-saves.ts'
import { releaseKept } from '../clashes/beside/kept-copies.ts'
import { readSwaps } from '../clashes/beside/swaps-record.ts'
import { nothingToSave, type SaveResult, saveCycle } from './asked-saves.ts'
import { namedChanges, nameKey } from './commit/named-changes.ts'
import { inRoot } from './commit/staging-file.ts'
import { heldOutWhy } from './commit/why-held-out.ts'

/** The save a person asks for: of the changed files that the names select, or of what is staged. */
export async function commitPaths(
  folder: string,
  names: readonly string[] = [],
  message?: string,
  options: { all?: boolean; yes?: boolean } = {},
): Promise<SaveResult> {
  const root = resolve(folder)
  // A project that was added just now is given its history first.
  if (!hasDot(root)) await waitForCycleSlot(root)
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  if (names.length === 0) return saveCycle(root, message, options)

  const places = names.map(name => inRoot(root, resolve(root, name.trim())))
  if (shareOpened(root, places)) await lockEssentials(root)
  const named = await namedChanges(root, names)
  if (!named.ok) return { ok: false, error: named.error }
  const { unknown } = named
  if (unknown.length > 0) {
    const paths = unknown.map(name => inRoot(root, resolve(root, name)))
    const unheld = paths.flatMap(path => unheldAt(root, path) ?? named.unheld.filter(one => one.path === path))
    const outside = paths.find(path => existsSync(join(root, path)) && !viewVerdict(root, path).inView)
    const why = unheld[0]
      ? `no save can hold ${unheld[0].path}: ${unheldWhy(unheld[0])}`
      : outside !== undefined
        ? `this copy does not keep ${outside}, so its saves leave it out`
        : `not changed, so nothing to save: ${unknown.join(', ')}`
    const error = `${why} (nothing was saved)`
    return { ok: false, code: 'not_changed', unknown, error }
  }
  const selected = [...new Set(named.byRoot.get(root))]
  if (selected.length === 0)
    return { ok: false, code: 'not_changed', error: `nothing in ${names.join(', ')} is changed: nothing to save` }

  const held = new Set((await heldOutOfSaves(root)).map(nameKey))
  const released = keptCopiesNamed(root, names)
  const staysOut = (path: string) => held.has(nameKey(path)) && !released.has(nameKey(path))
  const heldOut = await heldOutWhy(root, selected.filter(staysOut))
  const paths = selected.filter(path => !staysOut(path))
  if (paths.length === 0) return nothingToSave(heldOut)

  const result = await saveCycle(root, message, { only: paths, yes: options.yes })
  if (result.ok && result.saved !== false) await holdingCopy(root, async () => ({ released: releaseKept(root, paths) }))
  return heldOut.length > 0 ? { ...result, heldOut } : result
}

/** A copy kept with the person's edits is saved like any file once it is named by exactly its own path. */
function keptCopiesNamed(root: string, names: readonly string[]): Set<string> {
  const exact = new Set(names.map(name => nameKey(isAbsolute(name.trim()) ? inRoot(root, name.trim()) : name.trim())))
  const kept = (readSwaps(root).kept ?? []).map(copy => nameKey(copy.path))
  return new Set(kept.filter(path => exact.has(path)))
}
