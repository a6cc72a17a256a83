import { readFileSync } from 'node:fs'
import { isMergeableText } from '../../../src/vault/rules/mergeable-text.ts'
import { unifiedDiff } from '../../../src/vault/rules/unified-diff.ts'
import { fileAt } from '../../store/file-lists.ts'
import { readPiece } from '../../store/pieces.ts'
import { contentRules } from '../content-rules.ts'
import type { Copy } from '../copy.ts'
import { Failure } from '../failure.ts'
import { findSave } from '../find-save.ts'
import { needPieces } from '../missing.ts'
import { projectPath } from '../named-paths.ts'
import { workingFiles } from '../position.ts'
import { fileOnDisk } from '../replace-files.ts'
import { type Run, readCopy } from '../run.ts'
import { type DiskChange, keepScan, scan } from '../scan.ts'
import { pairMoves } from '../staged.ts'

export async function diff(run: Run): Promise<void> {
  await readCopy(run, copy => (run.call.words.length > 0 ? oneFile(run, copy) : wholeCopy(run, copy)))
}

/** Each file on disk that is not that of the working save. */
function wholeCopy({ out }: Run, copy: Copy): void {
  const rules = contentRules(copy)
  const found = scan(copy, rules, workingFiles(copy), [''])
  keepScan(copy, found)
  const moves = pairMoves(
    found.changes.map(change => ({ ...change, after: change.after && { ...change.after, id: undefined } })),
  )
  const moved = new Set([...moves.values()].map(change => change.path))
  for (const change of found.changes) {
    const { path } = change
    const from = moves.get(path)?.path
    if (moved.has(path)) continue
    const action = from !== undefined ? 'move' : actionOf(change)
    if (out.json) out.record('fileDiff', { path, action, patch: patchOf(change, from) })
    else out.line(`${action} ${path}`)
  }
}

function actionOf({ before, after }: DiskChange): string {
  return after ? (before ? 'modify' : 'add') : 'delete'
}

function patchOf({ path, before, after }: DiskChange, from: string | undefined): string {
  if (from !== undefined) return `move from ${from}\nmove to ${path}\n`
  return `--- ${before ? path : '/dev/null'}\n+++ ${after ? path : '/dev/null'}\n`
}

/** The unified diff of one file, between two saves or against the file on disk. */
function oneFile(run: Run, copy: Copy): void {
  const { words, values } = run.call
  const path = projectPath(run, copy, words[0]!, false)
  const [source, target] = [values.get('--source'), values.get('--target')]
  const inSave = (files: string) => fileAt(copy.store, files, path)?.hash
  const before = inSave(source === undefined ? workingFiles(copy) : findSave(copy, source).files)
  const after = target === undefined ? undefined : inSave(findSave(copy, target).files)
  needPieces(copy, [before, after])
  const old = before === undefined ? undefined : readPiece(copy.store, before)
  const now =
    target === undefined ? bytesOnDisk(copy, path) : after === undefined ? undefined : readPiece(copy.store, after)
  if (old === undefined && now === undefined) throw new Failure(`no side of this comparison has ${path}`)
  const context = Number(values.get('-U') ?? 3)
  for (const line of diffLines(path, old, now, Number.isInteger(context) ? context : 3)) run.out.text(line)
}

function bytesOnDisk(copy: Copy, path: string): Buffer | undefined {
  return fileOnDisk(copy, path) ? readFileSync(`${copy.folder}/${path}`) : undefined
}

function* diffLines(
  path: string,
  old: Buffer | undefined,
  now: Buffer | undefined,
  context: number,
): Generator<string> {
  const names = { from: old ? path : '/dev/null', to: now ? path : '/dev/null' }
  const [a, b] = [old ?? Buffer.alloc(0), now ?? Buffer.alloc(0)]
  if (a.equals(b)) return
  const diff = isMergeableText(a) && isMergeableText(b) && unifiedDiff(a.toString(), b.toString(), names, context)
  yield diff ? diff.text : `Binary files ${names.from} and ${names.to} differ\n`
}
