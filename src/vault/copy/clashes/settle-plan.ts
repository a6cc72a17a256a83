import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Refusal } from '../../../base/refused.ts'
import { shellWord } from '../../../base/shell-word.ts'
import { insideCopy } from '../../../base/stored-path.ts'
import { viewVerdict } from '../../history/view-rules-file.ts'
import { keptTo } from '../files/file-at.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import { unsavedFiles } from '../files/unsaved-edits.ts'
import { besidePath } from './beside/free-names.ts'
import { type MarkedView, passingText } from './beside/marked-views.ts'
import { refuseFolderThere } from './beside/shown-version.ts'
import type { ClashEntry } from './beside/superposition-record.ts'
import { type PathSwap, readSwaps, viewFilesOf } from './beside/swaps-record.ts'
import type { Drop } from './dropped-saves.ts'
import { type Candidate, chooseSide, type SettleChoice } from './settle-choice.ts'
import { goneSince, laterSavesOf } from './since-the-clash.ts'

export type SettleOptions = {
  /** A maker's word or a set-aside place, for "other". */
  by?: string | undefined
  /** Where the file was moved since: the version goes there. */
  onto?: string | undefined
  /** Go ahead although later saves are dropped. */
  confirm?: boolean | undefined
  /** Save first what was typed into a version that is not to stay: else it stays as a file beside the other. */
  saveTyped?: boolean | undefined
}

/** What settling one clash will do; nothing is touched until every clash has its plan. */
export type SettlePlan = {
  path: string
  entry: ClashEntry
  swap: PathSwap
  /** What stays at the path; null leaves the file as it is. */
  side: Candidate | null
  /** The saved version's bytes, when another text is shown at the path; null when the save holds none. */
  kept?: string | null
  onto?: string
  /** For "both": set-aside files and the places beside the file that they become. */
  both: { from: string; to: string }[]
  /** Missing here, and not because of this settling. */
  wasGone: boolean
  /** The files beside it that three-way views left. */
  viewFiles: string[]
  /** Whether a file holds text that would be lost with it. */
  unsaved: (path: string) => boolean
  /** What the choice throws away, when the person has not said yes to it. */
  drop?: Drop
}

export async function planSettling(
  root: string,
  path: string,
  entry: ClashEntry,
  choice: SettleChoice,
  options: SettleOptions,
  { myIds, views }: { myIds: string[]; views: MarkedView[] },
): Promise<SettlePlan> {
  const swap = readSwaps(root).paths[path] ?? {}
  const side = chooseSide(path, entry, choice, options.by, { myIds, shown: swap.at })
  const places = views.flatMap(({ clash, at }) => (clash === path ? [at] : []))
  const isViewed = places.includes(path)
  const copies = places.filter(at => at !== path)
  const named = options.onto?.replaceAll('\\', '/').replace(/^\.\//, '')
  const movedBy = named === undefined ? undefined : await moveTo(root, path, entry, side, named)
  // The person moved the file with its marked lines: what they choose goes there.
  const onto = named ?? (existsSync(join(root, path)) ? undefined : copies[0])
  const place = onto ?? path
  if (choice === 'file' && places.includes(place) && existsSync(join(root, place)) && !options.confirm)
    throw new Refusal(
      `${place} still has the marked lines in it, fix them first or pick a side (or say yes to keep them: quarn resolve ... --yes)`,
    )
  if (side?.kind === 'version' && onto === undefined) refuseFolderThere(root, path)
  const both = choice === 'both' ? besidePlaces(root, path, entry, swap) : []
  if (side?.at) asideFile(root, side.at)
  checkPaths(root, path, entry, swap, both, onto)

  const viewFiles = [...new Set([...viewFilesOf(path, swap), ...copies.filter(at => at !== onto)])]
  const touched = [path, ...(onto ? [onto] : []), ...entry.versions.flatMap(({ at }) => at ?? []), ...viewFiles]
  const plan: SettlePlan = {
    path,
    entry,
    swap,
    side,
    onto,
    both,
    wasGone: !swap.at && !isViewed && !existsSync(join(root, path)),
    viewFiles,
    unsaved: await unsavedFiles(root, touched, {
      ...swap.viewed,
      ...Object.fromEntries([path, ...copies].map(at => [at, passingText(root, path, swap, at)])),
    }),
  }
  const isChanged = side ? side.kind === 'version' : isViewed || plan.unsaved(path)
  refuseOutOfView(root, [...(isChanged ? [place] : []), ...both.map(({ to }) => to)])
  if (side?.kind === 'version' && !options.confirm) {
    const since = movedBy
      ? laterSavesOf(root, place, movedBy)
      : laterSavesOf(root, path, entry.kept.save, entry.versions)
    const saves = await since
    if (saves) plan.drop = { path: place, by: side.by, saves }
  }
  if (side?.kind === 'kept' && !side.deleted && (swap.at || isViewed)) plan.kept = await keptFile(root, path)
  return plan
}

/** The save that moved the file to where the version is to go. */
async function moveTo(
  root: string,
  path: string,
  entry: ClashEntry,
  side: Candidate | null,
  onto: string,
): Promise<string> {
  if (side?.kind !== 'version' || !side.at)
    throw new Refusal(
      `onto ${onto}: only a set-aside version is put onto the place ${path} moved to (other, mine or theirs)`,
    )
  const since = entry.since ?? (await goneSince(root, path, entry.kept.save).catch(() => null))
  if (since?.kind === 'moved' && since.movedTo === onto) return since.save
  throw new Refusal(
    since?.movedTo
      ? `${path} was moved to ${since.movedTo} since the clash, not to ${onto}`
      : `${path} was not moved since the clash: settle it at its own path`,
    'not_moved_there',
  )
}

function besidePlaces(root: string, path: string, entry: ClashEntry, swap: PathSwap): SettlePlan['both'] {
  const taken = new Set<string>()
  return entry.versions.flatMap(({ at, by }) => {
    if (!at) return []
    const to = besidePath(root, path, by, swap.besideHash ?? {}, taken, asideFile(root, at))
    taken.add(to.toLowerCase())
    return [{ from: at, to }]
  })
}

function asideFile(root: string, place: string): string {
  const file = insideCopy(root, place, "a set-aside version's place")
  if (!existsSync(file)) throw new Refusal(`the kept version ${place} is missing here: sync, then settle`)
  return file
}

/** Every place that will be written or removed, before any file is touched. */
function checkPaths(
  root: string,
  path: string,
  entry: ClashEntry,
  swap: PathSwap,
  both: SettlePlan['both'],
  onto: string | undefined,
): void {
  insideCopy(root, path, 'a superposed path')
  if (onto !== undefined) insideCopy(root, onto, 'the place the path moved to')
  for (const { at } of entry.versions) if (at) insideCopy(root, at, "a set-aside version's place")
  for (const copy of [...both.map(({ to }) => to), ...(swap.beside ?? [])]) insideCopy(root, copy, 'a copy beside it')
}

async function keptFile(root: string, path: string): Promise<string | null> {
  const scratch = tmpIn(root, 'settle')
  const kept = await keptTo(root, path, scratch)
  if (kept === 'written') return scratch
  dropTmp(scratch)
  if (kept === 'failed') throw new Refusal(`could not read the saved version of ${path}`)
  return null
}

/** Where a partial copy keeps nothing, the save that settles a clash would leave out what the person chose. */
export function refuseOutOfView(root: string, places: readonly string[]): void {
  const outside = places.find(place => !viewVerdict(root, place).inView)
  if (outside === undefined) return
  const add = `quarn sparse-checkout add ${shellWord(outside)}`
  throw new Refusal(
    `${outside} is outside what this copy keeps: take it in first (\`${add}\`), then settle`,
    'out_of_view',
  )
}
