import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { statAt } from '../../../base/files-and-folders.ts'
import { readFields } from '../../../base/json-file.ts'
import { inSteps } from '../../../base/pause.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { kelmRunOnce } from '../../engine/kelm.ts'
import { DONE, STOPPED_BY_FILES } from '../../engine/output/sync-output.ts'
import { withPathList } from '../../engine/path-args.ts'
import { DOT } from '../../engine/vault-paths.ts'
import { readPosition, readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { madeAgainTest } from '../../never-share/is-never-shared.ts'
import { neverShareLines } from '../../never-share/never-share-list.ts'
import { compileView } from '../../rules/view-matcher.ts'
import { savedHashes } from '../files/file-hashes.ts'
import { fileStamp } from '../files/put-in-place.ts'
import { walkEntering } from './entering-view.ts'
import { uneditedSince } from './narrowed.ts'
import { viewSyncDry, viewSyncRefusal } from './view-judgement.ts'

type Outside =
  | {
      ok: true
      /** Files that can go: a save holds them as they are, or programs make them again. */
      replaceable: string[]
      /** Files, links, and folders that are copies of other projects or can't be read: they exist nowhere else. */
      unsaved: string[]
    }
  | { ok: false; error: string; code?: string }

/**
 * What lies on disk out of the copy's view, which the engine tells nothing of, told apart by whether it could be had again.
 * `seen` takes up how the files looked before they were compared.
 */
export async function unsavedOutside(root: string, seen?: Map<string, string>): Promise<Outside> {
  const view = viewRulesOf(root)
  if (view.ok && view.mode === 'whole') return { ok: true, replaceable: [], unsaved: [] }
  const save = (await readPositionNow(root))?.revision
  if (!view.ok || !save) return { ok: false, error: `${UNREAD_POSITION}: nothing was deleted` }
  const walked = await walkEntering(root, { from: compileView(view.rules), to: [] })
  const { files, copies, capped } = walked
  if (seen) await inSteps(files, file => void seen.set(file, fileStamp(join(root, file))))
  if (capped) return { ok: false, error: 'too many files lie out of view to tell which of them are saved' }
  const isMade = madeAgainTest(root)
  const unsavable = walked.unsavable.filter(path => !isMade(path, false))
  if (files.length === 0) return { ok: true, replaceable: [], unsaved: [...copies, ...unsavable].sort() }
  // The engine knows without reading them which files differ from the save. Whoever only looks, and often, writes nothing here.
  const whole = await withPathList([], file => viewSyncDry(root, save, file, kelmRunOnce))
  if (whole.status !== DONE && whole.status !== STOPPED_BY_FILES) return { ok: false, ...viewSyncRefusal(whole) }
  const held = await savedHashes(root, undefined, files)
  if (!held) return { ok: false, error: 'could not read which files the save holds: nothing was deleted' }
  const edited = new Set(whole.inTheWay.map(path => path.toLowerCase()))
  const isAsSaved = (file: string) => held.has(file) && !edited.has(file.toLowerCase())
  const twins = sameButForCase(files)
  const open = files.filter(file => !twins.has(file) && !isAsSaved(file) && !isMade(file, false))
  const unedited = new Set(await uneditedSince(root, open))
  const unsaved = new Set([...twins, ...open.filter(file => !unedited.has(file))])
  const replaceable = [
    ...files.filter(file => !unsaved.has(file)),
    ...walked.unsavable.filter(path => isMade(path, false)),
  ]
  return { ok: true, replaceable, unsaved: [...copies, ...unsavable, ...unsaved].sort() }
}

/** Files whose names differ by letter case alone: the engine's answers don't tell them apart. */
function sameButForCase(files: string[]): Set<string> {
  const first = new Map<string, string>()
  const twins = new Set<string>()
  for (const file of files) {
    const other = first.get(file.toLowerCase())
    if (other === undefined) first.set(file.toLowerCase(), file)
    else twins.add(other).add(file)
  }
  return twins
}

/**
 * What lies out of the copy's view and exists nowhere else, for those who ask again and again: the engine compares all
 * files there, so its answer is kept until one of them, the save or the rules change. Empty when it can't be told.
 */
export async function outsideTold(root: string): Promise<string[]> {
  const view = viewRulesOf(root)
  if (!view.ok || view.mode === 'whole') return []
  const { files, ...others } = await walkEntering(root, { from: compileView(view.rules), to: [] })
  if (files.length + others.copies.length + others.unsavable.length === 0) return []
  const save = (await readPosition(root))?.revision
  const about = [save, view.rules, neverShareLines(root), others, files.map(file => [file, stampOf(join(root, file))])]
  const state = createHash('sha256').update(JSON.stringify(about)).digest('hex')
  const record = join(root, DOT, 'velloran-outside')
  const kept = readFields(record)
  if (kept.state === state && Array.isArray(kept.unsaved)) return kept.unsaved.map(String)
  const outside = await unsavedOutside(root)
  if (!outside.ok) return []
  try {
    replaceFile(record, JSON.stringify({ state, unsaved: outside.unsaved }), { flush: false })
  } catch {
    // It is told all the same, and worked out again next time.
  }
  return outside.unsaved
}

/** The system sets the last of these at every change, also where a program sets the time of the file itself. */
function stampOf(file: string): number[] {
  const found = statAt(file)
  return found ? [found.size, found.mtimeMs, found.ctimeMs] : []
}
