import type { Branch } from '../store/branches.ts'
import { fact, type Store, setFact, sql } from '../store/database.ts'
import { EMPTY_LIST, fileAt } from '../store/file-lists.ts'
import { commonSave, holds, needSave, type Save, savesBeyond } from '../store/saves.ts'
import { contentRules } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { replaceFiles } from './disk/replace-files.ts'
import type { Moved, Replacement } from './disk/write-files.ts'
import { stagedState } from './output/failure.ts'
import { planMove, planReset, stopAtEdits } from './plan-move.ts'
import { linksAfter, positionOf, setPosition, waitingMerge } from './position.ts'

/**
 * What happens to unsaved edits in the way: `stop` refuses the move, `keep` leaves those files as they are, `drop` puts
 * the save's files over them, `clean` removes new files too.
 */
export type Edits = 'stop' | 'keep' | 'drop' | 'clean'

/** Takes the copy to a save of a branch: its working files, and where it stands. Answers what moved on disk. */
export function moveCopy(
  copy: Copy,
  branch: Branch,
  save: Save | undefined,
  edits: Edits,
  tell?: (moved: Moved) => void,
): Replacement[] {
  const { store } = copy
  const position = positionOf(copy)
  const from = position.save?.files ?? EMPTY_LIST
  const to = save?.files ?? EMPTY_LIST
  const links = linksAfter(copy, save?.links ?? [])
  const rules = contentRules(copy, links)
  const reset = edits === 'drop' || edits === 'clean'
  // Who went back to an older save may have put a file there as a later one has it.
  const mayBeOlder = edits === 'stop' && position.branch.latest === position.save?.id
  const plan = reset ? undefined : planMove(copy, rules, position.save, save, mayBeOlder)
  if (plan && edits === 'stop') stopAtEdits(plan.edited)
  // What the rules kept out is no edit of the project's file that comes to lie there: the next save would take it.
  if (plan && edits === 'keep')
    stopAtEdits(plan.edited.filter(({ path }) => !fileAt(store, from, path) && rules.ignored(path, false)))
  const stays = leftOutForLink(store, position.save, save)
  const files = plan
    ? plan.files.filter(({ path, hash }) => hash !== undefined || !stays(path))
    : planReset(copy, rules, from, to, edits === 'clean')
  const state = () => {
    setPosition(copy, branch, save?.id)
    if (reset) forgetStaged(copy)
    const changed = !reset && fact(store, 'links') !== undefined
    setFact(store, 'links', changed ? JSON.stringify(links) : undefined)
  }
  const left = new Set(replaceFiles(copy, files, state, { becomes: to, tell }))
  return files.filter(file => !left.has(file.path))
}

/**
 * Whether a merge elsewhere left a file out because one side had given its folder to another project, while the other side
 * wrote the file. It stays on this disk then, as in a merge made here.
 */
function leftOutForLink(store: Store, mine: Save | undefined, to: Save | undefined): (path: string) => boolean {
  const linked = to?.links.filter(({ path }) => !mine?.links.some(link => link.path === path)) ?? []
  if (!mine || !to || linked.length === 0 || !holds(store, to.id, mine.id)) return () => false
  const since = savesBeyond(store, to.id, [mine.id])
  const folders = linked.map(({ path: folder }) => {
    const linking = since.find(({ links }) => links.some(({ path }) => path === folder))!
    return { folder: `${folder}/`, before: commonSave(store, mine.id, linking.id)?.files ?? EMPTY_LIST }
  })
  return path =>
    folders.some(
      ({ folder, before }) =>
        path.startsWith(folder) && fileAt(store, before, path)?.hash !== fileAt(store, mine.files, path)?.hash,
    )
}

export function forgetStaged(copy: Copy): void {
  for (const table of ['staged', 'clash', 'changed']) sql(copy.store, `delete from ${table}`).run()
  for (const name of ['merge', 'links']) setFact(copy.store, name, undefined)
}

/** Nothing moves a copy past what waits for the next save. */
export function stopAtStaged(copy: Copy): void {
  const staged = sql(copy.store, 'select 1 from staged limit 1').get() !== undefined
  if (staged || waitingMerge(copy)) throw stagedState()
}

export function latestSave(copy: Copy, branch: Branch): Save | undefined {
  return branch.latest === undefined ? undefined : needSave(copy.store, branch.latest)
}
