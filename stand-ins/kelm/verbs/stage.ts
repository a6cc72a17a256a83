import { atomically, sql } from '../../store/database.ts'
import { hasPiece, keepFile } from '../../store/pieces.ts'
import { contentRules } from '../content-rules.ts'
import type { Copy } from '../copy.ts'
import { Failure } from '../failure.ts'
import { namedPaths } from '../named-paths.ts'
import { linksNow, workingFiles } from '../position.ts'
import { changeCopy, type Run } from '../run.ts'
import { inView, keepScan, scan } from '../scan.ts'
import { stageFile, stageSummary, unstageFile } from '../staged.ts'

/** Notes paths that are known to have changed; the next `stage .` looks at these alone. */
export async function dirty(run: Run): Promise<void> {
  await changeCopy(run, copy => {
    const paths = namedPaths(run, copy)
    atomically(copy.store, () => {
      for (const path of paths) noteChanged(copy, path)
    })
  })
}

/** Takes what the folder holds now at these paths into the next save. */
export async function stage(run: Run): Promise<void> {
  await changeCopy(run, copy => {
    const named = namedPaths(run, copy)
    const whole = named.includes('')
    const known = whole && !run.call.flags.has('--scan') ? changedPaths(copy) : []
    stagePaths(run, copy, known.length > 0 ? known : whole ? [''] : named, !whole)
    run.out.line(stageSummary(copy))
  })
}

function stagePaths(run: Run, copy: Copy, paths: string[], byName: boolean): void {
  const { store } = copy
  const links = linksNow(copy).map(link => link.path)
  const rules = contentRules(copy, links)
  const files = workingFiles(copy)
  let told = Date.now()
  let read = 0
  let load = 0
  store.database.exec('begin immediate')
  try {
    const found = scan(copy, rules, files, paths, {
      mustRead: hash => !hasPiece(store, hash),
      read: (path, size) => {
        const kept = keepFile(store, path, size)
        read++
        load += kept.size
        // What was read so far is kept even when this run is killed, and the journal stays small.
        if (load > 256 * 1024 * 1024) {
          store.database.exec('commit; begin immediate')
          load = 0
        }
        if (Date.now() - told > 1000) {
          run.out.progress(`Reading ${read} files`)
          told = Date.now()
        }
        return kept
      },
    })
    if (byName && found.unreadable.length > 0)
      throw new Failure(`${found.unreadable[0]} can't be read: nothing was changed`)
    keepScan(copy, found)
    const clashing = new Set(
      sql<{ path: string }>(store, 'select path from clash')
        .all()
        .map(row => row.path),
    )
    const stagedIds = new Map<string, { hash: string | null; id: string | null }>()
    for (const path of paths) {
      for (const row of stagedBelow(copy, path)) {
        stagedIds.set(row.path, row)
        if (!clashing.has(row.path) && inView(rules, row.path)) unstageFile(copy, row.path)
      }
    }
    for (const { path, before, after } of found.changes) {
      if (clashing.has(path)) continue
      const row = stagedIds.get(path)
      const id = before?.id ?? (after && row?.hash === after.hash ? (row.id ?? undefined) : undefined)
      stageFile(copy, path, after, id)
      noteChanged(copy, path)
    }
    store.database.exec('commit')
    for (const path of found.unreadable) run.out.line(`left as it was, since it can't be read: ${path}`)
  } finally {
    if (store.database.inTransaction) store.database.exec('rollback')
  }
}

function stagedBelow(copy: Copy, path: string): { path: string; hash: string | null; id: string | null }[] {
  const all = 'select path, hash, id from staged'
  if (path === '') return sql<{ path: string; hash: string | null; id: string | null }>(copy.store, all).all()
  return sql<{ path: string; hash: string | null; id: string | null }>(
    copy.store,
    `${all} where path = ? or (path >= ? and path < ?)`,
  ).all(path, `${path}/`, `${path}0`)
}

function changedPaths(copy: Copy): string[] {
  return sql<{ path: string }>(copy.store, 'select path from changed')
    .all()
    .map(row => row.path)
}

function noteChanged(copy: Copy, path: string): void {
  sql(copy.store, 'insert or ignore into changed values (?)').run(path)
}
