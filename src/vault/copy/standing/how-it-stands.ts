import { copyStatus } from '../../engine/copy-status.ts'
import { unsavableAt } from '../../engine/output/unsavable.ts'
import { unsentBranches } from '../../history/unsent-branches.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { filledTest } from '../../projects/project-links.ts'
import { projectOf, projectsNow } from '../../projects/projects-file.ts'
import { unreachableWhy } from '../../projects/wait-for-cloud.ts'
import { heldOutOfAll } from '../clashes/beside/held-out-of-saves.ts'
import { readSwaps, shownFiles } from '../clashes/beside/swaps-record.ts'
import { superpositionsOf } from '../clashes/open-clashes.ts'
import { outsideTold } from '../view/out-of-view.ts'
import { goneBack } from './gone-back.ts'

/** What makes a copy another one than it looks. Each is looked up by itself, without waiting for the cloud. */
const LOOKS = {
  /** The earlier save that the folder is on, and what the next save of everything would take back. */
  older: goneBack,
  /** A merge that waits for its person, with the files that both sides changed. */
  merge,
  /** The files that are in two versions. */
  clashes: async (root: string) => superpositionsOf(root).open.map(({ path }) => path),
  /** The other branches with saves that were not sent, and the copy's own where somebody deleted that. */
  unsent: unsentBranches,
  /** Files that are in no save, since the copy keeps only a part of the project and not their place. */
  outside,
  /** Changed files that a save of everything leaves out, such as what somebody typed while a merge waited. */
  heldOut: heldOutOfAll,
  cloud: async (root: string) => cloudOf(root),
}

type Standing = { [Look in keyof typeof LOOKS]: Awaited<ReturnType<(typeof LOOKS)[Look]>> }

/** How a copy stands. Whoever asks names what they need, as some of it takes a run of the engine. */
export async function howItStands<Look extends keyof Standing>(
  root: string,
  ...looks: Look[]
): Promise<Pick<Standing, Look>> {
  const found = await Promise.all(looks.map(async look => [look, await LOOKS[look](root)]))
  return Object.fromEntries(found)
}

async function merge(root: string): Promise<{ clashing: string[] } | null> {
  const { mergeWaits, clashing } = await copyStatus(root)
  return mergeWaits ? { clashing } : null
}

async function outside(root: string): Promise<string[]> {
  // What no save takes anywhere isn't left out for its place.
  const isNeverShared = neverSharedTest(root)
  // Versions of a clash that lie here have places of their own in the saves.
  const ofClashes = shownFiles(readSwaps(root))
  const files = (await outsideTold(root)).filter(
    path => !unsavableAt(root, path) && !isNeverShared(path, false) && !ofClashes.includes(path),
  )
  if (files.length === 0) return files
  const isFilled = await filledTest(root)
  return files.filter(path => !isFilled(path))
}

/**
 * What this person has of the project in the cloud, as far as it is known: nothing, since it was never sent or its cloud copy
 * was deleted from here; nothing any more; no way to it now; or the right to read or to change it.
 */
type InCloud = 'none' | 'deleted' | 'gone' | 'away' | 'read' | 'write'

function cloudOf(root: string): InCloud {
  const record = projectOf(projectsNow(), root)
  if (record?.cloudDeletedAt) return 'deleted'
  if (!record?.vaultAt) return 'none'
  if (record.rung?.role === null || record.remoteGoneAt) return 'gone'
  if (unreachableWhy(root)) return 'away'
  return record.rung?.role ?? 'write'
}
