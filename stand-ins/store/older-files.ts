import { RECORD } from './clash-record.ts'
import type { Store } from './database.ts'
import { compareLists } from './file-lists.ts'
import { needSave, type Save, savesBeyond } from './saves.ts'

/** Files as a line of saves held them for a while, and holds them no more. */
type OlderFiles = {
  has(path: string, hash: string | undefined): boolean
  all(): Iterable<{ path: string; hash: string }>
}

/** Those of the saves that lead from one to another. They are read once somebody asks. */
export function olderFiles(store: Store, to: Save, from: Save): OlderFiles {
  let older: Map<string, { path: string; hash: string }> | undefined
  const keyOf = (path: string, hash: string) => `${hash} ${path}`
  const read = () => {
    const found: typeof older = new Map()
    const since = savesBeyond(store, to.id, [from.id])
    const isSince = new Set(since.map(save => save.id))
    for (const { parents, files } of since)
      for (const parent of parents.filter(id => isSince.has(id)))
        for (const { path, before } of compareLists(store, needSave(store, parent).files, files))
          if (before && path !== RECORD) found.set(keyOf(path, before.hash), { path, hash: before.hash })
    return found
  }
  return {
    has: (path, hash) => hash !== undefined && (older ??= read()).has(keyOf(path, hash)),
    all: () => (older ??= read()).values(),
  }
}
