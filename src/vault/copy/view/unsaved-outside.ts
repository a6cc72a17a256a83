import { DONE, STOPPED_BY_FILES } from '../../engine/output/sync-output.ts'
import { withPathList } from '../../engine/path-args.ts'
import { readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { madeAgainTest } from '../../never-share/made-again.ts'
import { compileView } from '../../rules/view-matcher.ts'
import { savedHashes } from './file-hashes.ts'
import { uneditedSince } from './leftovers.ts'
import { viewSyncDry, viewSyncRefusal } from './view-dry-run.ts'
import { walkEntering } from './walk-entering.ts'

type Outside =
  | {
      ok: true
      /** Files that can go: a save holds them as they are, or programs make them again. */
      replaceable: string[]
      /** Files, links, and folders that are copies of other projects or can't be read: they exist nowhere else. */
      unsaved: string[]
    }
  | { ok: false; error: string; code?: string }

/** What lies on disk out of the copy's view, which the engine tells nothing of, told apart by whether it could be had again. */
export async function unsavedOutside(root: string): Promise<Outside> {
  const view = viewRulesOf(root)
  if (view.ok && view.mode === 'whole') return { ok: true, replaceable: [], unsaved: [] }
  const save = (await readPositionNow(root))?.revision
  if (!view.ok || !save) return { ok: false, error: `${UNREAD_POSITION}: nothing was deleted` }
  const walked = await walkEntering(root, { from: compileView(view.rules), to: [] })
  const { files, copies, capped } = walked
  if (capped) return { ok: false, error: 'too many files lie out of view to tell which of them are saved' }
  const isMade = madeAgainTest(root)
  const unheld = walked.unheld.filter(path => !isMade(path, false))
  if (files.length === 0) return { ok: true, replaceable: [], unsaved: [...copies, ...unheld].sort() }
  // The engine knows without reading them which files differ from the save.
  const whole = await withPathList([], file => viewSyncDry(root, save, file))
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
    ...walked.unheld.filter(path => isMade(path, false)),
  ]
  return { ok: true, replaceable, unsaved: [...copies, ...unheld, ...unsaved].sort() }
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
