/*
 * Moves the files on disk from one view to another. The present rules and the new ones are
 * compared path by path, the differences become a plan, and replaceFiles gets that plan together
 * with the view text. A dry run makes the same plan but only records its totals and what stands in
 * its way. A second entry point adds files that the view takes in but that are not yet shown.
 */
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import type { ViewRule } from '../../src/vault/rules/view-matcher.ts'
import { missingPieces } from '../store/exchange.ts'
import { EMPTY_LIST, type FileEntry, filesBelow } from '../store/file-lists.ts'
import { type ContentRules, contentRules, inView, isInView, viewRules, viewText } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { replaceFiles } from './disk/replace-files.ts'
import { findSave } from './find-save.ts'
import { stopAtStaged } from './move-copy.ts'
import { Failure } from './output/failure.ts'
import { tellFailure } from './output/tell-failure.ts'
import { type Plan, planChanges, stopAtEdits } from './plan-move.ts'
import { positionOf, workingFiles } from './position.ts'
import type { Run } from './run.ts'
import { changing, readCopy } from './with-copy.ts'

/** Gives the copy another view: files that come into it are written, those that leave it go from the disk. */
export async function syncView(run: Run, copy: Copy): Promise<void> {
  const text = readFileSync(resolve(run.folder, run.call.values.get('--view')!), 'utf8')
  if (run.call.flags.has('--dry-run')) {
    await tellFailure(run.out, () => readCopy(run, here => rehearse(run, here, text)))
    run.out.record('complete', { status: 0, error: { message: '' } })
    return
  }
  await changing(run, copy, () => {
    // Both checks come before replaceFiles, so when either throws, no file has been replaced yet.
    stopAtStaged(copy)
    const plan = planView(run, copy, text)
    stopAtEdits(plan.edited)
    replaceFiles(copy, plan.files, () => undefined, { view: text })
    if (plan.files.length > 0) run.out.line(`Calculating deltas: ${plan.files.length} files`)
  })
}

/**
 * Brings the files that a view written by hand takes in besides; what lies in their places stays. Out of reach of the vault
 * they wait when some of their content is not here.
 */
export function bringIntoView(copy: Copy, online: boolean): void {
  const { view, shown } = contentRules(copy)
  if (!shown) return
  const coming: Change[] = []
  for (const [path, after] of filesBelow(copy.store, workingFiles(copy)))
    if (isInView(view, path) && !isInView(shown, path)) coming.push({ path, before: undefined, after })
  const { files } = planChanges(copy, coming)
  const hashes = files.flatMap(({ hash }) => hash ?? [])
  // Without a connection, one missing piece is enough to put off all the files, even those whose
  // content is here.
  if (!online && missingPieces(copy.store, hashes).length > 0) return
  replaceFiles(copy, files, () => undefined, { view: viewText(copy) })
}

function planView(run: Run, copy: Copy, text: string): Plan {
  const word = run.call.words[0]
  const working = positionOf(copy).save
  // A save may be named only if it is the working one. In a copy without a working save any named
  // save fails, as there is no id to match.
  if (word !== undefined && findSave(copy, word).id !== working?.id) {
    throw new Failure('a view is changed at the save that the copy stands on')
  }
  const next = viewRules(text)
  return planChanges(copy, viewChanges(copy, working?.files ?? EMPTY_LIST, contentRules(copy), next))
}

function* viewChanges(copy: Copy, files: string, now: ContentRules, next: ViewRule[]): Generator<Change> {
  for (const [path, file] of filesBelow(copy.store, files)) {
    const [was, will] = [inView(now, path), isInView(next, path)]
    // A file shown now but not next gets no `after` and is to go; one shown next but not now gets
    // no `before` and is to be written. Where both answers agree nothing is yielded, so the plan
    // holds only paths that enter or leave.
    if (was !== will) yield { path, before: was ? file : undefined, after: will ? file : undefined }
  }
}

type Change = { path: string; before: FileEntry | undefined; after: FileEntry | undefined }

/** Says what the change would do, and what stands in its way. */
function rehearse(run: Run, copy: Copy, text: string): void {
  const { out } = run
  stopAtStaged(copy)
  const { files, edited } = planView(run, copy, text)
  // A planned file without a hash is a deletion: of 5 files, 3 with a hash, 3 count as updates and
  // 2 as deletions.
  const coming = files.filter(file => file.hash !== undefined)
  out.record('revisionSyncProgress', {
    fileUpdateTotal: coming.length,
    bytesUpdateTotal: coming.reduce((sum, file) => sum + file.size, 0),
    fileDeleteTotal: files.length - coming.length,
  })
  for (const { path, incoming } of edited) {
    const message =
      incoming === undefined
        ? `Deleted file is currently modified in file system: ${path}`
        : `File has local changes: ${path} (incoming size ${incoming})`
    out.record('log', { level: 'error', message })
  }
  // Comes after the loop so that each path in the way is recorded before the run stops.
  stopAtEdits(edited)
}
