import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { flushToDisk } from '../../../../base/flush-to-disk.ts'
import { fewAtATime, inSteps, pause } from '../../../../base/pause.ts'
import { insideCopy } from '../../../../base/stored-path.ts'
import { copyStatus } from '../../../engine/copy-status.ts'
import { stageByName, unstageByName } from '../../../engine/stage.ts'
import { withAllKeptHome } from '../../../never-share/keep-never-share.ts'
import { DOT_IGNORE } from '../../../never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../../../projects/manifest.ts'
import { SUPERPOSED_FILE } from '../../../rules/own-folders.ts'
import { allOrNone, fileStamp } from '../../files/put-in-place.ts'
import { dropTmp } from '../../files/scratch.ts'
import { commitVersion } from '../../saves/commit/commit.ts'
import { commitRefusal } from '../../saves/commit/commit-refusal.ts'
import { showUnmarked, stopShowing } from '../beside/shown-version.ts'
import { writeSuperposed } from '../beside/superposition-record.ts'
import { restoreSwaps } from '../beside/swaps-after-run.ts'
import { editedSinceMerge } from './conflict-markers.ts'
import { holdMarksElsewhere, marksElsewhere } from './marks-elsewhere.ts'
import { type Merging, makersOf, type Sides, sidesOf } from './merge-sides.ts'
import { noteSidecars, removeSidecars, type Sidecar, sidecarsOf } from './sidecars.ts'
import { leftOutOfSaves, type Plan, planSuperposition, type Write } from './superposition-plan.ts'
import { readClashFile } from './waiting-merge.ts'

const FILES_AT_ONCE = 4

/** Nobody but the engine lays anything beside the record of clashes. */
const RECORD_SIDECARS = ['~base', '~mine', '~theirs'].map(side => SUPERPOSED_FILE + side)

type SuperposeAnswer = { ok: true; paths: string[] } | { ok: false; error: string }

/**
 * Turns a waiting merge into a superposition: of every clashing file one version stays at its path and the other is set
 * aside, as one save that ends the merge. Where that cannot be done whole, nothing is moved and the clash waits.
 */
export async function superposeClash(root: string, status: Merging): Promise<SuperposeAnswer> {
  const { clashing } = status
  const scratch: string[] = []
  try {
    const sides = await sidesOf(root, status)
    const saves = { here: sides.here.save, other: sides.other.save, base: sides.ancestor }
    const ordinary = clashing.filter(path => path !== SUPERPOSED_FILE)
    const files = await fewAtATime(ordinary, FILES_AT_ONCE, async path => {
      const [file, makers] = await Promise.all([readClashFile(root, path, saves, scratch), makersOf(root, path, sides)])
      return { ...file, makers }
    })
    const stamps = new Map<string, string>()
    const sidecars: Sidecar[] = []
    for (const file of files) {
      await pause()
      stamps.set(file.path, fileStamp(join(root, file.path)))
      if (await editedSinceMerge(root, file))
        throw new Error(`${file.path} was edited here since the merge; the clash waits`)
      sidecars.push(...sidecarsOf(root, file))
    }
    // Somebody may have moved one since a process that was killed left the merge.
    const elsewhere = await marksElsewhere(root, files)
    const plan = planSuperposition(root, sides, files, { hasRecord: files.length < clashing.length, scratch })
    await inSteps(plan.writes, ({ to }) => void insideCopy(root, to, 'a clashing path'))
    const unsaved = leftOutOfSaves(root, plan, clashing)
    if (unsaved) throw new Error(`${unsaved} would be left out of the save that keeps both versions; the clash waits`)
    await flushToDisk(plan.writes.map(({ from }) => from))
    await holdMarksElsewhere(root, elsewhere)
    stopShowing(root, plan.paths)
    const typed = showUnmarked(root, plan.writes)
    if (typed) throw new Error(`${typed} was edited here since the merge; the clash waits`)
    await withAllKeptHome(root, () => putInPlace(root, plan.writes, stamps))
    const saveBoth = async () => {
      for (const path of plan.ownFiles.keys()) rmSync(join(root, path), { force: true })
      writeSuperposed(root, plan.record)
      noteSidecars(root, sidecars)
      await saveSuperposition(root, clashing, plan, sides)
      await inSteps(sidecars, sidecar => removeSidecars(root, [sidecar]))
      for (const name of RECORD_SIDECARS) rmSync(join(root, name), { force: true })
      // The joined record may have ended other clashes; and the person goes on seeing their own versions.
      await restoreSwaps(root, undefined, sides.here.save)
    }
    await withAllKeptHome(root, saveBoth)
    return { ok: true, paths: plan.paths }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  } finally {
    await inSteps(scratch, file => dropTmp(file))
  }
}

/**
 * Moves scratch files, which the disk holds, to their places in the project: all of them or, when somebody wrote to one of
 * the places since `stamps` were taken, none. What has no stamp was no file.
 */
async function putInPlace(root: string, writes: readonly Write[], stamps: ReadonlyMap<string, string>): Promise<void> {
  await allOrNone(root, async replace => {
    for (const { from, to } of writes) {
      await pause()
      if (!replace(from, join(root, to), stamps.get(to) ?? 'none'))
        throw new Error(`${to} was edited here since the merge; the clash waits`)
    }
  })
}

async function saveSuperposition(root: string, clashing: string[], plan: Plan, sides: Sides): Promise<void> {
  // The engine takes a file off its list only when it was unstaged and then staged by name.
  await unstageByName(root, clashing, { unread: true })
  const written = [...plan.writes.map(write => write.to), ...plan.ownFiles.keys()]
  // Without a clash to keep there may be no record.
  const hasRecord = existsSync(join(root, SUPERPOSED_FILE)) || clashing.includes(SUPERPOSED_FILE)
  const noted = hasRecord ? [...written, SUPERPOSED_FILE] : written
  await stageByName(root, noted, { unread: true })
  const left = (await copyStatus(root)).clashing
  if (left.length > 0) throw new Error(`still clashing after superposing: ${left.slice(0, 5).join(', ')}`)

  const message = messageFor(plan, sides, written)
  const commit = await commitVersion(root, message, { offline: true })
  if (!commit.ok) throw new Error(`the superposition was not saved: ${commitRefusal(commit.out)}`)
}

function messageFor({ paths, makers, ownFiles }: Plan, sides: Sides, written: string[]): string {
  const own =
    ownFiles.size > 0 ? `${[...ownFiles.values()].join(', ')}: written while its clash was settled` : undefined
  if (paths.length === 0 && own) return own
  if (paths.length === 0 && written.includes(DOT_IGNORE)) return 'joined the never-share rules of both sides'
  if (paths.length === 0 && written.includes(MANIFEST_FILE)) return 'one name for the project, which both sides renamed'
  if (paths.length === 0) return 'superposition: both lists of clashes joined'
  const by = sides.withVault ? sides.me.by : [...makers].join(' and ') || sides.other.maker.by
  const [what, beside] = paths.length === 1 ? [paths[0], 'it'] : [`${paths.length} files`, 'them']
  const kept = `superposition: ${what} kept in two versions (${by}'s beside ${beside})`
  return own ? `${kept}; ${own}` : kept
}
