import { flushed, type Store, sql } from './database.ts'
import { readList } from './file-lists.ts'
import { dropPiece } from './pieces.ts'
import type { Obliterated } from './vault-types.ts'

/** Takes the content of these paths, and of all they ever held, out of the store; saves keep their lists. */
export function obliteratePaths(store: Store, paths: string[]): Obliterated {
  // The bytes themselves must go, from the database and from its journal.
  store.database.pragma('secure_delete = on')
  const done = flushed(store, () => {
    const wanted = new Map<string, { hash: string; context: string; path: string }>()
    const shared = new Set<string>()
    const all = sql<{ files: string }>(store, 'select distinct files from save').all()
    const named = (path: string) => paths.some(one => path === one || path.startsWith(`${one}/`))
    const visited = new Set<string>()
    const visit = (list: string, prefix: string) => {
      if (visited.has(prefix + list)) return
      visited.add(prefix + list)
      const { files, folders } = readList(store, list)
      for (const [name, { hash, id }] of files) {
        if (named(prefix + name)) wanted.set(`${hash}-${id}`, { hash, context: id, path: prefix + name })
        else shared.add(hash)
      }
      for (const [name, folder] of folders) visit(folder.list, `${prefix + name}/`)
    }
    for (const { files } of all) visit(files, '')
    const stayed = new Set<string>()
    const found: Obliterated['found'] = []
    for (const { hash, context, path } of wanted.values()) {
      if (shared.has(hash)) {
        stayed.add(path)
        continue
      }
      dropPiece(store, hash)
      sql(store, 'insert or replace into erased values (?, ?, ?)').run(hash, context, path)
      found.push({ hash, context })
    }
    return { found, stayed: [...stayed].sort() }
  })
  store.database.pragma('wal_checkpoint(truncate)')
  return done
}

/** One piece, whatever still names it: another store has erased it too. */
export function obliteratePiece(store: Store, hash: string, context: string): void {
  store.database.pragma('secure_delete = on')
  flushed(store, () => {
    dropPiece(store, hash)
    sql(store, "insert or replace into erased values (?, ?, '')").run(hash, context)
  })
  store.database.pragma('wal_checkpoint(truncate)')
}
