import { readPositionNow } from '../../history/position.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { neverShareLines } from '../../never-share/ignore-file.ts'
import { ignoreTest, SECRET_AND_VCS } from '../../rules/never-share-rules.ts'
import { compileViewLines } from '../../rules/view-matcher.ts'
import { uneditedSince } from './leftovers.ts'
import { savedHashes } from './saved-files.ts'
import { withTempLines } from './temp-list.ts'
import { DONE, STOPPED_BY_FILES, viewSyncDry, viewSyncRefusal } from './view-dry-run.ts'
import { walkEntering } from './walk-entering.ts'

export type Outside =
  | {
      ok: true
      /** Files that can go: a save holds them as they are, or the never-share list keeps them out as no secret. */
      replaceable: string[]
      /** Files, and folders of other projects' copies, that exist nowhere else. */
      unsaved: string[]
    }
  | { ok: false; error: string; code?: string }

/** What lies on disk out of the copy's view, told apart by whether it could be had again. */
export async function unsavedOutside(copy: string): Promise<Outside> {
  const view = viewRulesOf(copy)
  const save = (await readPositionNow(copy))?.revision
  if (!view.ok || !save) return { ok: false, error: 'could not read which save this copy is on: nothing was deleted' }
  const { files, copies, capped } = await walkEntering(copy, { from: compileViewLines(view.rules), to: [] })
  if (capped) return { ok: false, error: 'too many files lie out of view to tell which of them are saved' }
  // The engine knows without reading them which files differ from the save.
  const whole = await withTempLines('view', [], file => viewSyncDry(copy, save, file))
  if (whole.status !== DONE && whole.status !== STOPPED_BY_FILES) return { ok: false, ...viewSyncRefusal(whole) }
  const held = files.length > 0 ? await savedHashes(copy, undefined, files) : new Map<string, string>()
  if (!held) return { ok: false, error: 'could not read which files the save holds: nothing was deleted' }
  const edited = new Set(whole.inTheWay.map(path => path.toLowerCase()))
  const isAsSaved = (file: string) => held.has(file.toLowerCase()) && !edited.has(file.toLowerCase())
  const [listed, secret] = [ignoreTest(neverShareLines(copy) ?? []), ignoreTest(SECRET_AND_VCS)]
  const isMade = (file: string) => listed(file, false) && !secret(file, false)
  const twins = sameButForCase(files)
  const open = files.filter(file => !twins.has(file) && !isAsSaved(file) && !isMade(file))
  const unedited = new Set(await uneditedSince(copy, open))
  const unsaved = new Set([...twins, ...open.filter(file => !unedited.has(file))])
  return { ok: true, replaceable: files.filter(file => !unsaved.has(file)), unsaved: [...copies, ...unsaved].sort() }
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
