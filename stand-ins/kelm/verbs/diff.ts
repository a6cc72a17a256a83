import { readFileSync, statSync } from 'node:fs'
import { unifiedDiff } from '../../../src/vault/rules/unified-diff.ts'
import { whenFree } from '../../store/database.ts'
import { fileAt } from '../../store/file-lists.ts'
import { contentRules } from '../content-rules.ts'
import type { Copy } from '../copy.ts'
import { hashOnDisk } from '../disk-files.ts'
import { Failure } from '../failure.ts'
import { findSave } from '../find-save.ts'
import { projectPath } from '../named-paths.ts'
import { workingFiles } from '../position.ts'
import type { Run } from '../run.ts'
import { type DiskChange, keepScan, scan } from '../scan.ts'
import { pairMoves } from '../staged.ts'
import { tellUnheld } from '../tell-unheld.ts'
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
  tellUnheld(out, found.unheld)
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
  const path = projectPath(copy, words[0]!, false)
  const [source, target] = [values.get('--source'), values.get('--target')]
  const inSave = (files: string) => savedSide(copy, fileAt(copy.store, files, path))
  const old = inSave(source === undefined ? workingFiles(copy) : findSave(copy, source).files)
  const now = target === undefined ? onDisk(copy, path) : inSave(findSave(copy, target).files)
  if (!old && !now) throw new Failure(`no side of this comparison has ${path}`)
  if (old?.hash === now?.hash) return
  const names = { from: old ? path : '/dev/null', to: now ? path : '/dev/null' }
  const [a, b] = [textOfFile(old), textOfFile(now)]
  const context = Number(values.get('-U') ?? 3)
  if (a === undefined || b === undefined) run.out.text(`Binary files ${names.from} and ${names.to} differ\n`)
  else {
    const diff = unifiedDiff(a, b, names, Number.isInteger(context) ? context : 3)
    run.out.text(diff?.text ?? `Files ${names.from} and ${names.to} differ in most of their lines\n`)
  }
}

function onDisk(copy: Copy, path: string): Side | undefined {
  const hash = hashOnDisk(copy, path)
  if (hash === undefined) return undefined
  const file = `${copy.folder}/${path}`
  return { hash, size: statSync(file).size, read: () => readFileSync(file) }
}
