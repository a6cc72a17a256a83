import { branches } from './branches.ts'
import { fact, flushed, type Store, setFact, sql } from './database.ts'
import { type FileEntry, fileAt, filesBelow, readList } from './file-lists.ts'
import { dropPieces, hasPiece } from './pieces.ts'
import { needSave } from './saves.ts'

export type Obliterated = {
  /** The content removed, in the form in which copies remove the same. */
  found: { hash: string; context: string }[]
  /** Other files with the same content, for which it stays. */
  stayed: string[]
}

/**
 * Takes the content of these paths, and of all they ever held, out of the store; saves keep their lists. Content that other
 * files have too stays, until they are erased as well. `isThere` tells whether a file that was erased is back.
 */
export function obliteratePaths(store: Store, paths: string[], isThere = newestTest(store)): Obliterated {
  // The bytes themselves must go, from the database and from its journal.
  store.database.pragma('secure_delete = on')
  const done = flushed(store, () => {
    const wanted = new Map<string, { hash: string; context: string; path: string }>()
    /** Files that were erased before, by their content that stayed. */
    const before = JSON.parse(fact(store, 'erased-but-shared') ?? '{}') as Record<string, string>
    const isErased = (address: string) => before[address] !== undefined && !isThere(before[address])
    const elsewhere = new Map<string, Set<string>>()
    const named = (path: string) => paths.some(one => path === one || path.startsWith(`${one}/`))
    const files = filesNamed(store, named)
    for (const [path, { hash, id }] of everyFile(store)) {
      if (files.has(id) || named(path)) wanted.set(`${hash}-${id}`, { hash, context: id, path })
      else if (!isErased(`${hash}-${id}`)) elsewhere.set(hash, (elsewhere.get(hash) ?? new Set()).add(path))
    }
    const stayed = new Set<string>()
    const found: Obliterated['found'] = []
    for (const { hash, context, path } of wanted.values()) {
      const others = elsewhere.get(hash)
      if (others) {
        for (const other of others) stayed.add(other)
        before[`${hash}-${context}`] = path
        continue
      }
      sql(store, 'insert or replace into erased values (?, ?, ?)').run(hash, context, path)
      found.push({ hash, context })
    }
    dropPieces(
      store,
      found.map(({ hash }) => hash),
    )
    if (stayed.size > 0) setFact(store, 'erased-but-shared', JSON.stringify(before))
    return { found, stayed: [...stayed].sort() }
  })
  store.database.pragma('wal_checkpoint(truncate)')
  return done
}

/** Whether some branch's newest save has a file at a path. */
function newestTest(store: Store): (path: string) => boolean {
  return path =>
    branches(store).some(({ latest }) => latest !== undefined && fileAt(store, needSave(store, latest).files, path))
}

/**
 * The files that ever lay at the paths named, so that they go from the places they were moved from too. One that has moved
 * on and lives elsewhere now is another matter: nobody named it.
 */
function filesNamed(store: Store, named: (path: string) => boolean): Set<string> {
  const found = new Set<string>()
  for (const [path, { id }] of everyFile(store)) if (named(path)) found.add(id)
  for (const { latest } of branches(store)) {
    if (latest === undefined) continue
    for (const [path, { id }] of filesBelow(store, needSave(store, latest).files)) if (!named(path)) found.delete(id)
  }
  return found
}

/** Those of these hashes that some save names. */
export function namedBySaves(store: Store, hashes: string[]): string[] {
  const left = new Set(hashes)
  const found: string[] = []
  if (left.size > 0) for (const [, { hash }] of everyFile(store)) if (left.delete(hash)) found.push(hash)
  return found
}

/** Every file of every save; a folder that many saves share is gone through once. */
function* everyFile(store: Store): Generator<[path: string, file: FileEntry]> {
  const visited = new Set<string>()
  function* below(list: string, prefix: string): Generator<[path: string, file: FileEntry]> {
    if (visited.has(prefix + list)) return
    visited.add(prefix + list)
    const { files, folders } = readList(store, list)
    for (const [name, file] of files) yield [prefix + name, file]
    for (const [name, folder] of folders) yield* below(folder.list, `${prefix + name}/`)
  }
  for (const { files } of sql<{ files: string }>(store, 'select distinct files from save').all())
    yield* below(files, '')
}

/** One piece, whatever still names it: another store has erased it too. Answers whether it was here. */
export function obliteratePiece(store: Store, hash: string, context: string): boolean {
  const wasHere = hasPiece(store, hash)
  store.database.pragma('secure_delete = on')
  flushed(store, () => {
    dropPieces(store, [hash])
    sql(store, "insert or replace into erased values (?, ?, '')").run(hash, context)
  })
  store.database.pragma('wal_checkpoint(truncate)')
  return wasHere
}
