/*
 * Shows how files differ. Without a path it scans the disk against the working save and tells one
 * action for each changed file; with a path it compares two sides of that file and prints a
 * unified diff. A side is a hash, a mode and a way to read the content, so that files on disk and
 * in saves are compared alike. Moves are paired up in both cases, so that a moved file is not told
 * as one deleted and one added.
 */
import { readFileSync, statSync } from 'node:fs'
import { unifiedDiff } from '../../../src/vault/rules/unified-diff.ts'
import { whenFree } from '../../store/database.ts'
import { fileAt, filesBelow, placeOf } from '../../store/file-lists.ts'
import { contentRules } from '../content-rules.ts'
import type { Copy } from '../copy.ts'
import { hashOnDisk } from '../disk/disk-files.ts'
import { executableAt } from '../disk/file-mode.ts'
import { type DiskChange, keepScan, scan } from '../disk/scan.ts'
import { findSave } from '../find-save.ts'
import { linkedEdits } from '../linked-edits.ts'
import { projectPath } from '../named-paths.ts'
import { Failure } from '../output/failure.ts'
import { tellUnsavable } from '../output/tell-unsavable.ts'
import { workingFiles } from '../position.ts'
import type { Run } from '../run.ts'
import { pairMoves } from '../staged.ts'
import { type Side, savedSide, textOfFile } from '../text-of-file.ts'
import { readCopy } from '../with-copy.ts'

export async function diff(run: Run): Promise<void> {
  await readCopy(run, copy => (run.call.words.length > 0 ? oneFile(run, copy) : wholeCopy(run, copy)))
}

/** Each file on disk that is not that of the working save. */
function wholeCopy({ out }: Run, copy: Copy): void {
  const rules = contentRules(copy)
  const found = scan(copy, rules, workingFiles(copy), [''])
  whenFree(copy.store, () => keepScan(copy, found))
  // The map goes from the new path to the change at the old one. When a.txt became b.txt, the scan
  // has a deletion and an addition; the deletion is skipped through `moved`, and only `move b.txt`
  // is told.
  const moves = movesOf(found.changes)
  const moved = new Set([...moves.values()].map(change => change.path))
  for (const change of found.changes) {
    const { path } = change
    const was = moves.get(path)
    if (moved.has(path)) continue
    const action = was ? 'move' : actionOf(change)
    if (out.json) out.record('fileDiff', { path, action, patch: patchOf(change, was) })
    else out.line(`${action} ${path}`)
  }
  tellUnsavable(out, [...found.unsavable, ...linkedEdits(copy, rules)])
}

function movesOf(changes: DiskChange[]): ReturnType<typeof pairMoves> {
  // The ids of the files on disk are blanked, so that the pairing cannot rest on them.
  return pairMoves(changes.map(change => ({ ...change, after: change.after && { ...change.after, id: undefined } })))
}

function actionOf({ before, after }: DiskChange): string {
  return after ? (before ? 'modify' : 'add') : 'delete'
}

function patchOf({ path, before, after }: DiskChange, moved: Pick<DiskChange, 'path' | 'before'> | undefined): string {
  // At the new path of a move there is no earlier file to compare modes with, so the one from the
  // old path is taken. The patch holds headers and modes, and no lines of text.
  const was = moved?.before ?? before
  const marks = was && after ? markLines(was, after) : ''
  if (moved) return `move from ${moved.path}\nmove to ${path}\n${marks}`
  return `--- ${before ? path : '/dev/null'}\n+++ ${after ? path : '/dev/null'}\n${marks}`
}

type Marked = { executable?: boolean | undefined }

/** Says that a file has become a program, or is one no more. */
function markLines(before: Marked, after: Marked): string {
  // A flag that is absent counts as false: undefined against false gives no lines, while false
  // against true gives `old mode 100644` and `new mode 100755`.
  const mode = ({ executable }: Marked) => (executable ? '100755' : '100644')
  return mode(before) === mode(after) ? '' : `old mode ${mode(before)}\nnew mode ${mode(after)}\n`
}

/** The unified diff of one file, between two saves or against the file on disk; also of one that was moved between them. */
async function oneFile(run: Run, copy: Copy): Promise<void> {
  const { words, values } = run.call
  // `diff` comes here only when a word was given, so the first one exists.
  const path = projectPath(copy, words[0]!, false)
  const [source, target] = [values.get('--source'), values.get('--target')]
  // A side that is not named falls back to the working save. Without `--target` the newer side is
  // the disk, and `newer` then serves only to find out where the file came from.
  const [older, newer] = [source, target].map(save =>
    save === undefined ? workingFiles(copy) : findSave(copy, save).files,
  ) as [string, string]
  const now = target === undefined ? onDisk(copy, path) : savedFile(copy, newer, path)
  // An earlier place is looked for only if the file exists now; a deleted file is compared under
  // its own path.
  const from = (now && wasAt(copy, older, newer, path, target === undefined)) ?? path
  const old = savedFile(copy, older, from)
  if (!old && !now) throw new Failure(`no side of this comparison has ${path}`)
  if (from !== path) run.out.text(`move from ${from}\nmove to ${path}\n`)
  if (old && now) run.out.text(markLines(old, now))
  // This has to follow the lines above: a file that was only moved, or only changed its mode, has
  // been told in full by now.
  if (old?.hash === now?.hash) return
  const names = { from: old ? from : '/dev/null', to: now ? path : '/dev/null' }
  const [a, b] = [textOfFile(old), textOfFile(now)]
  // `-U 0` gives no context lines, while a value that is no whole number, such as `x`, gives 3.
  const context = Number(values.get('-U') ?? 3)
  // A side without text makes the pair binary. Two sides may also give equal text although their
  // hashes differ, and then just the headers are printed.
  if (a === undefined || b === undefined) run.out.text(`Binary files ${names.from} and ${names.to} differ\n`)
  else if (a === b) run.out.text(`--- ${names.from}\n+++ ${names.to}\n`)
  else {
    const diff = await unifiedDiff(a, b, names, Number.isInteger(context) ? context : 3)
    // `unifiedDiff` may give nothing, and then one sentence stands for the diff.
    run.out.text(diff?.text ?? `Files ${names.from} and ${names.to} differ in most of their lines\n`)
  }
}

/** Where the older save has a file that lies at this path now, when that is another place. */
function wasAt(copy: Copy, older: string, newer: string, path: string, isOnDisk: boolean): string | undefined {
  const { store } = copy
  // A file that the older save has at this very path was not moved.
  if (fileAt(store, older, path)) return undefined
  const saved = fileAt(store, newer, path)
  if (saved) return placeOf(store, older, newer, saved.id)
  // The path is in no save yet, so only a scan can tell which saved file it was. Say the older
  // save has the file at a, the working save at b and the disk at c: the scan pairs c with b, and
  // the id of b then leads to a.
  const from = isOnDisk ? movesOf(scan(copy, contentRules(copy), newer, ['']).changes).get(path)?.before : undefined
  return from && [...filesBelow(store, older)].find(([, { id }]) => id === from.id)?.[0]
}

function savedFile(copy: Copy, files: string, path: string): (Side & Marked) | undefined {
  const file = fileAt(copy.store, files, path)
  const side = savedSide(copy, file)
  return side && { ...side, executable: file?.executable }
}

function onDisk(copy: Copy, path: string): (Side & Marked) | undefined {
  // The hash comes first, as `statSync` would throw for a file that is not there.
  const hash = hashOnDisk(copy, path)
  if (hash === undefined) return undefined
  const file = `${copy.folder}/${path}`
  const stats = statSync(file)
  const saved = fileAt(copy.store, workingFiles(copy), path)?.executable === true
  // The content is read only when its text is wanted, and equal hashes end the comparison before
  // that.
  return { hash, size: stats.size, executable: executableAt(copy, stats, saved), read: () => readFileSync(file) }
}
