import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Refusal, refusedBy } from '../../../base/refused.ts'
import { firstFew, messageOf } from '../../../base/texts.ts'
import { isMineId, myIdentityIds } from '../../../install/author.ts'
import { needRoom } from '../../engine/free-space.ts'
import { scrubKelm } from '../../engine/output/error-words.ts'
import { stageByName } from '../../engine/stage.ts'
import { tellTreeChanged } from '../../engine/tree-changes.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'
import { readPositionNow, refreshVersionCount } from '../../history/position.ts'
import { withAllKeptHome } from '../../never-share/keep-never-share.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { BUSY_SAVING, holdingCopy } from '../../turns/holding-copy.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { fileStamp } from '../files/put-in-place.ts'
import { dropTmp } from '../files/scratch.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import { behindWords, commitRefusal } from '../saves/commit/commit-refusal.ts'
import { pushClashSave } from '../transfer/auto-push.ts'
import { applyAll } from './apply-settling.ts'
import { holdSwapped } from './beside/held-out-of-saves.ts'
import { markedViews } from './beside/marked-views.ts'
import { filesMoving } from './beside/restore-lifted.ts'
import { keepShownEdits } from './beside/shown-version.ts'
import { readSuperposed, refusedWords, type SuperpositionRecord } from './beside/superposition-record.ts'
import { type Drop, dropWords } from './dropped-saves.ts'
import { waitingMerge } from './merging/waiting-merge.ts'
import { SETTLED_WORDS, type SettleChoice } from './settle-choice.ts'
import { planSettling, type SettleOptions, type SettlePlan } from './settle-plan.ts'
import { reopenUnsaved } from './unsaved-settling.ts'

type SettleAnswer =
  /** `open`: how many clashes are left. */
  | { ok: true; settled: string[]; open: number; pushed: boolean }
  | { ok: false; error: string; code?: string; drops?: Drop[] }

/** Ends clashes by a person's choice, as one save. No paths means every open clash. */
export async function settleSuperposition(
  root: string,
  paths: string[],
  choice: SettleChoice,
  options: SettleOptions = {},
): Promise<SettleAnswer> {
  try {
    const named = [...new Set(paths.map(path => pathInProject(path)))]
    const settled = await holdingCopy(root, runtime => settle(root, runtime, named, choice, options), 0)
    return settled ?? { ok: false, error: BUSY_SAVING }
  } catch (error) {
    return refusedBy(error)
  }
}

function clashesNamed(record: SuperpositionRecord, paths: string[]): string[] {
  const open = Object.keys(record.paths)
  const wanted = paths.length > 0 ? paths : open
  if (wanted.length === 0) throw new Refusal('nothing here is in superposition')
  const missing = wanted.filter(path => !record.paths[path])
  const refused = missing.map(path => refusedWords(record, path)).find(words => words !== null)
  if (refused) throw new Refusal(refused)
  if (missing.length > 0) throw new Refusal(`not in superposition: ${missing.slice(0, 5).join(', ')}`)
  return wanted
}

async function settle(
  root: string,
  runtime: ProjectRuntime,
  named: string[],
  choice: SettleChoice,
  options: SettleOptions,
): Promise<SettleAnswer> {
  if (await filesMoving(root)) return { ok: false, error: BUSY_SAVING }
  await needRoom(root)
  // A waiting merge would refuse the save, with the clashes already gone from the folder.
  if (await waitingMerge(root)) throw new Refusal('a merge waits here: finish it first (quarn resolve), then settle')
  // The engine would refuse the save, with the files settled already.
  const position = await readPositionNow(root)
  if (position?.tip && position.tip !== position.revision) throw new Refusal(await behindWords(root))
  // Only now does what the save lists and the folder does not tell of a settling, and not of one that others sent.
  await reopenUnsaved(root, named)
  const paths = clashesNamed(readSuperposed(root), named)
  keepShownEdits(root, paths)
  const plans: SettlePlan[] = []
  try {
    const here = { myIds: myIdentityIds(), views: await markedViews(root) }
    const record = readSuperposed(root)
    // Another process may have settled one since they were named.
    for (const path of clashesNamed(record, paths))
      plans.push(await planSettling(root, path, record.paths[path]!, choice, options, here))
    const drops = plans.flatMap(plan => plan.drop ?? [])
    if (drops.length > 0) return { ok: false, code: 'drops_later_saves', drops, error: dropWords(drops) }
    if (options.saveTyped) await saveTyped(root, plans)
    const staged = await withAllKeptHome(root, () => applyAll(root, plans))
    // Kept by its place, one's own is still one's own.
    const isOwn = choice === 'other' && plans.every(({ side }) => isMineId(side?.whoId, here.myIds))
    try {
      await saveSettling(root, staged, messageFor(plans, isOwn ? 'mine' : choice))
    } catch (error) {
      throw new Refusal(`settled here, and not saved yet, which your next save does: ${messageOf(error)}`)
    }
  } finally {
    dropTmp(...plans.flatMap(plan => plan.kept ?? []))
  }

  const pushed = isPublished(root) && (await pushClashSave(root, runtime)).ok
  delete runtime.superposed
  runtime.lastVersionAt = Date.now()
  tellTreeChanged(root)
  await refreshVersionCount(root)
  const open = Object.keys(readSuperposed(root).paths)
  const again = paths.filter(path => open.includes(path))
  const both = 'others settled or changed this at the same moment, so two versions wait again'
  if (again.length > 0) return { ok: false, error: `${both}: ${firstFew(again)}` }
  return { ok: true, settled: paths, open: open.length, pushed }
}

/**
 * Makes what was typed at these places a version of its own of each file, where another one is chosen: the history then shows
 * it as any other, and nothing of it need lie beside the file.
 */
async function saveTyped(root: string, plans: SettlePlan[]): Promise<void> {
  const typed = plans.filter(({ path, swap, side, onto, unsaved }) => {
    const isChosen = side === null || (side.kind === 'kept' ? undefined : side.at) === swap.at
    return !isChosen && onto === undefined && existsSync(join(root, path)) && unsaved(swap.at ?? path)
  })
  if (typed.length === 0) return
  const paths = typed.map(({ path }) => path)
  const stamps = new Map(typed.flatMap(({ path, swap }) => [path, swap.at ?? path].map(at => [at, stampAt(root, at)])))
  await saveSettling(
    root,
    paths,
    `${filesTold(paths)} before ${paths.length > 1 ? 'they were' : 'it was'} settled`,
    true,
  )
  for (const plan of typed) {
    const { unsaved } = plan
    plan.unsaved = at => unsaved(at) && stamps.get(at) !== stampAt(root, at)
  }
}

const stampAt = (root: string, path: string) => fileStamp(join(root, path))

const filesTold = (paths: readonly string[]) => (paths.length === 1 ? paths[0]! : `${paths.length} files`)

function messageFor(plans: SettlePlan[], choice: SettleChoice): string {
  const [first] = plans
  const what = filesTold(plans.map(({ path }) => path))
  const onto = plans.length === 1 && first!.onto ? ` onto ${first!.onto}` : ''
  return `settled ${what}: ${SETTLED_WORDS[choice]}${onto}`
}

/** `isShown`: also what lies at the place of a file in two versions, which is else held out. */
async function saveSettling(root: string, staged: string[], message: string, isShown = false): Promise<void> {
  const stage = await hereElseOnVault(root, offline => stageByName(root, staged, { offline }))
  if (!isShown) await holdSwapped(root)
  const commit = await commitVersion(root, message, { offline: true })
  if (commit.ok) return
  if (commit.noSave !== 'nothing new') throw new Refusal(commitRefusal(commit.out))
  const detail = scrubKelm(stage.out.slice(-200)).trim() || 'nothing was staged'
  throw new Refusal(detail)
}
