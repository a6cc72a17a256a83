/*
 * Turns saves of the store, and the differences between the file lists of two of them, into the
 * plain shapes of `vault-types.ts`. Both functions take the store's own values apart and pass on
 * just the fields named there.
 */
import type { Store } from './database.ts'
import { compareLists, EMPTY_LIST, nameChanges } from './file-lists.ts'
import { needSave, type Save } from './saves.ts'
import type { VaultChange, VaultSave } from './vault-types.ts'

/** A save as the cloud's routes speak of it. */
export function vaultSave(save: Save): VaultSave {
  const all = Object.fromEntries(save.metadata)
  // These keys get fields of their own, and `branch` is left out because the save itself gives it;
  // only the rest stays metadata, each value as text.
  const { message = '', timestamp = 0, 'created-by': createdBy, branch: _, ...rest } = all
  return {
    id: save.id,
    number: save.number,
    parents: save.parents,
    branch: save.branch,
    message: String(message),
    createdBy: createdBy === undefined ? undefined : String(createdBy),
    timestamp: Number(timestamp),
    metadata: Object.fromEntries(Object.entries(rest).map(([key, value]) => [key, String(value)])),
  }
}

/** What differs between two saves; `from` undefined compares with an empty project. */
export function vaultChanges(store: Store, from: string | undefined, to: string): VaultChange[] {
  const before = from === undefined ? EMPTY_LIST : needSave(store, from).files
  // A removed path has nothing after the change, so its id is the one from before.
  return nameChanges(compareLists(store, before, needSave(store, to).files)).map(change => ({
    path: change.path,
    action: change.action,
    ...(change.from === undefined ? {} : { from: change.from }),
    id: (change.after ?? change.before)!.id,
  }))
}
