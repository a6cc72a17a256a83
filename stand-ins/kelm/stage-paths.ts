import { atomically, type Store } from '../store/database.ts'
import { hasPiece, keepFile, openIntake } from '../store/pieces.ts'
import { type OpenClash, openClashes, settleClash } from './clashes.ts'
import { type ContentRules, contentRules, inView } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { fileOnDisk } from './disk/disk-files.ts'
import { executableAt } from './disk/file-mode.ts'
import { type DiskChange, isChanged, keepScan, type Reader, scan, type Unsavable } from './disk/scan.ts'
import { Failure } from './output/failure.ts'
import { workingFiles } from './position.ts'
import { lastPiece, noteKnownPieces } from './restored-ids.ts'
import { forgetChanged, noteChanged, stagedRows, stageFile, unstageFile } from './staged.ts'

/**
 * Stages what the disk holds at these paths, `''` being the whole project. Answers what no save can take; when a file that
 * can't be read was asked for by its own name, nothing is staged.
 */
export function stagePaths(copy: Copy, paths: string[], byName: boolean, tell: (text: string) => void): Unsavable[] {
  const { store } = copy
  const rules = contentRules(copy)
  const last = lastPiece(store)
  const intake = openIntake(store)
  const found = scan(copy, rules, workingFiles(copy), paths, keepingReader(store, intake.keep, tell))
  intake.end()
  const refused = byName
    ? found.unsavable.find(({ path, why }) => (why === 'unreadable' || why === 'name') && paths.includes(path))
    : undefined
  if (refused) throw new Failure(`${refused.path} can't be read: nothing was changed`)
  atomically(store, () => {
    keepScan(copy, found)
    const clashes = new Map(openClashes(store).map(clash => [clash.path, clash]))
    const changes = new Map(found.changes.map(change => [change.path, change]))
    const before = new Map(paths.flatMap(path => stagedRows(copy, path)).map(row => [row.path, row]))
    if (changes.size > 0) noteKnownPieces(store, last)
    for (const path of paths) forgetChanged(copy, path)
    for (const [path, { hash }] of before) {
      if (changes.has(path) || clashes.has(path) || !inView(rules, path) || isBelowLink(rules, path)) continue
      // A waiting merge brought it, and this disk cannot hold it.
      if (hash !== null && rules.leftOut.has(path)) continue
      unstageFile(copy, path)
    }
    for (const change of changes.values()) {
      if (!clashes.has(change.path)) stageChange(copy, change, before.get(change.path))
    }
    for (const path of byName ? paths : []) {
      const clash = clashes.get(path)
      if (clash?.lifted) stageSettled(copy, clash)
    }
  })
  return found.unsavable
}

/** What a folder held before a link took its place was staged as deleted then, and is not looked at again. */
function isBelowLink({ notOurs }: ContentRules, path: string): boolean {
  return path.split('/').some((_, at, names) => notOurs.has(names.slice(0, at).join('/')))
}

/** Keeps content as it is read; a run that was killed goes on where it stopped. */
function keepingReader(store: Store, keep: Reader['read'], tell: (text: string) => void): Reader {
  let told = Date.now()
  let files = 0
  return {
    mustRead: hash => !hasPiece(store, hash),
    read(path, size) {
      files++
      if (Date.now() - told > 1000) {
        tell(`Read ${files} files`)
        told = Date.now()
      }
      return keep(path, size)
    },
  }
}

function stageChange(
  copy: Copy,
  { path, before, after }: DiskChange,
  row: ReturnType<typeof stagedRows>[0] | undefined,
): void {
  // What a merge staged keeps the id that the file has on the other side.
  const id = before?.id ?? (after && row?.hash === after.hash ? (row.id ?? undefined) : undefined)
  stageFile(copy, path, after, { id, merged: row?.merged === 1 })
  noteChanged(copy, path)
}

/** A clashing file as the person left it; the clash is settled by it. */
function stageSettled(copy: Copy, { path, base, mine, theirs }: OpenClash): void {
  const stats = fileOnDisk(copy, path)
  const kept = stats && keepFile(copy.store, `${copy.folder}/${path}`, stats.size)
  if (!stats || !kept) {
    if (mine) stageFile(copy, path, undefined, { merged: true })
  } else {
    const id = mine?.id ?? theirs?.id ?? base?.id
    const after = { ...kept, executable: executableAt(copy, stats, (mine ?? theirs)?.executable === true) }
    if (isChanged(mine, after)) stageFile(copy, path, after, { id, merged: true })
  }
  settleClash(copy.store, path)
}
