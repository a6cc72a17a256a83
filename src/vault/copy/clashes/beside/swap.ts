import { copyFileSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { refusedBy } from '../../../../base/refused.ts'
import { insideCopy } from '../../../../base/stored-path.ts'
import { needRoom } from '../../../engine/free-space.ts'
import { tellTreeChanged } from '../../../engine/tree-changes.ts'
import { neverSharedByName } from '../../../never-share/is-never-shared.ts'
import { withAllKeptHome } from '../../../never-share/keep-never-share.ts'
import { holdsSecretsAt } from '../../../never-share/nothing-preset.ts'
import { CONTENT_KEY_NAME } from '../../../never-share/private-keys.ts'
import { BUSY_SAVING, holdingCopy } from '../../../turns/holding-copy.ts'
import { keptTo } from '../../files/file-at.ts'
import { fileStamp } from '../../files/put-in-place.ts'
import { withScratch } from '../../files/scratch.ts'
import { SAVE_FIRST, savedHere } from '../../files/unsaved-edits.ts'
import { asideFile, layAllBeside, layBeside } from './copies-beside.ts'
import { markedViews, settleMarkedFirst } from './marked-views.ts'
import { filesMoving, mergeWaitsAt } from './restore-lifted.ts'
import { keepShownEdits, putOwnAway, refuseFolderThere, showThere } from './shown-version.ts'
import { type ClashEntry, type OtherVersion, readSuperposed, refusedWords } from './superposition-record.ts'
import { readSwaps } from './swaps-record.ts'

/** How long somebody waits for a save or a sync before they are told of it. */
export const SOON_MS = 3000

const BUSY = { ok: false as const, error: BUSY_SAVING }

type SwapOptions = {
  /** "kept", a maker's word or a set-aside place; without it the newest version and the kept one take turns. */
  to?: string
  /** Lay the version beside the file in place of showing it at the path; with `all`, every version and the original. */
  beside?: boolean
  all?: boolean
}

type SwapAnswer =
  | { ok: true; here: string; beside?: string; besides?: string[]; original?: string | null }
  | { ok: false; error: string; code?: string }

/** Shows another version of a clashing file here, puts the kept one back, or lays copies beside it. Nothing is saved. */
export async function swapSuperposition(root: string, path: string, options: SwapOptions = {}): Promise<SwapAnswer> {
  try {
    const swapped = () => withAllKeptHome(root, () => swap(root, path, options))
    const answer = (await holdingCopy(root, swapped, SOON_MS)) ?? BUSY
    if (answer.ok) tellTreeChanged(root)
    return answer
  } catch (error) {
    return refusedBy(error)
  }
}

async function swap(root: string, path: string, { to, beside, all }: SwapOptions): Promise<SwapAnswer> {
  const record = readSuperposed(root)
  const entry = record.paths[path]
  if (!entry) return { ok: false, error: refusedWords(record, path) ?? `${path} is not in superposition` }
  insideCopy(root, path, 'a superposed path')
  if (await filesMoving(root)) return BUSY
  await needRoom(root)
  if (mergeWaitsAt(root, path)) return { ok: false, error: `${path} clashes once more: resolve that first` }
  keepShownEdits(root, [path])
  const shown = readSwaps(root).paths[path]?.at
  const here = shown ?? 'kept'
  if (beside && all) return { ok: true, here, ...(await layAllBeside(root, path, entry)) }
  if (beside) return { ok: true, here, beside: await layBeside(root, path, versionNamed(entry, to)) }
  if (to === 'kept' || (to === undefined && shown)) {
    await showKept(root, path)
    return { ok: true, here: 'kept' }
  }
  const version = versionNamed(entry, to)
  if (version?.at) return showVersion(root, path, version.at, shown)
  if (to === undefined) return { ok: false, error: `no other version of ${path} to swap in` }
  const isKept = to.toLowerCase() === entry.kept.by
  return {
    ok: false,
    error: `no version of ${path} by ${to}${isKept ? ' was set aside: theirs is the kept one (--to kept)' : ''}`,
  }
}

/** The version by a maker's word, else by its place, else the last one; those that deleted the file have nothing to show. */
function versionNamed(entry: ClashEntry, to: string | undefined): OtherVersion | undefined {
  const versions = entry.versions.filter(version => version.at)
  if (to === undefined) return versions.at(-1)
  return versions.find(version => version.by === to.toLowerCase()) ?? versions.find(version => version.at === to)
}

/** Shows the version that everybody has. Throws where it can't be read. */
export async function showKept(root: string, path: string): Promise<void> {
  if (!readSwaps(root).paths[path]?.at) return putOwnAway(root, path)
  return withScratch(root, 'kept', async scratch => {
    const kept = await keptTo(root, path, scratch)
    if (kept === 'failed') throw new Error(`could not read the saved version of ${path}`)
    showThere(root, path, kept === 'written' ? scratch : null)
  })
}

async function showVersion(root: string, path: string, place: string, shown: string | undefined): Promise<SwapAnswer> {
  const file = join(root, path)
  if (shown === place) return { ok: true, here: place }
  refuseFolderThere(root, path)
  const aside = asideFile(root, place)
  const stamp = fileStamp(file)
  if (!shown && existsSync(file) && !((await savedHere(root, path)) && fileStamp(file) === stamp)) {
    // No save would take it.
    const isMarked = (await markedViews(root)).some(({ at }) => at === path)
    return {
      ok: false,
      error: isMarked ? settleMarkedFirst([path]) : `${SAVE_FIRST}${path} holds edits that no save has yet`,
    }
  }
  if (!shown && !existsSync(file) && mayBecomeSecret(root, path))
    return { ok: false, error: `${path} may hold secrets, and what you write into a version shown here is shared` }
  return withScratch(root, 'shown', async scratch => {
    copyFileSync(aside, scratch)
    if (showThere(root, path, scratch, place, stamp)) return { ok: true, here: place }
    return { ok: false, error: `${SAVE_FIRST}${path} was edited just now` }
  })
}

/** The record comes with other people's saves, and may name a file that only this person is to have. */
function mayBecomeSecret(root: string, path: string): boolean {
  return neverSharedByName(root)(path, false) || (CONTENT_KEY_NAME.test(path) && !holdsSecretsAt(root))
}
