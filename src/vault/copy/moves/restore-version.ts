import { resolve } from 'node:path'
import { oneAtATime } from '../../../base/one-at-a-time.ts'
import { kelm } from '../../engine/kelm.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { BAD_SAVE_ID, isSaveIdText } from '../../history/save-id-text.ts'
import { refreshVersionCount } from '../../history/version-count.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { runtimeOf, waitForCycleSlot } from '../../projects/runtime.ts'
import { liveSwaps } from '../record/swaps-record.ts'
import { refusalLine } from '../saving/commit-words.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { savedHashes } from '../view/saved-files.ts'
import type { SetAsideRun } from '../view/set-aside.ts'
import { copyAside } from './copy-aside.ts'
import { movingCopy } from './moving-copy.ts'

const RESET_MS = 600_000

/** The operation that `restoreAsSave` and `restoreVersion` share: only one of them runs in a project. */
export const RESTORE_OF_A_SAVE = 'restore of a save'

export type VersionRestored = {
  ok: boolean
  error?: string
  /** Where the unsaved edits went that the restore wrote over. */
  setAside?: SetAsideRun
  keptNeverShare?: string[]
}

/** Takes a copy back to a save: its working files become that save's. */
export const restoreVersion = oneAtATime(RESTORE_OF_A_SAVE, restoreVersionOnce)

async function restoreVersionOnce(folder: string, save: string): Promise<VersionRestored> {
  if (!isSaveIdText(save)) return { ok: false, error: BAD_SAVE_ID }
  const root = resolve(folder)
  return movingCopy(root, () => restoreVersionRun(root, save))
}

async function restoreVersionRun(root: string, save: string): Promise<VersionRestored> {
  const superposed = superposedWords(root)
  if (superposed) return { ok: false, error: superposed }
  await awaitOurPush(root)
  if (!(await waitForCycleSlot(root, 0))) return { ok: false, error: 'busy, try again in a moment' }
  const project = runtimeOf(root)
  project.busy = true
  try {
    const unsaved = await unsavedInTheWay(root, save)
    if (!unsaved.ok) return unsaved
    const aside = copyAside(root, unsaved.paths)
    const run = await kelm(root, ['sync', save, '--reset'], { offline: !isPublished(root), timeoutMs: RESET_MS })
    const setAside = aside.end()
    if (run.ok) {
      project.lastVersionAt = Date.now()
      await refreshVersionCount(root)
    }
    return {
      ok: run.ok,
      ...(run.ok ? {} : { error: refusalLine(run.out, 'the reset') }),
      ...(setAside ? { setAside } : {}),
    }
  } catch (error) {
    return { ok: false, error: `nothing was restored: ${(error as Error).message}` }
  } finally {
    project.busy = false
  }
}

/** Versions shown here and copies beside a clash are in no save: the refusal when a restore would remove them. */
function superposedWords(root: string): string | undefined {
  const shown = Object.entries(liveSwaps(root).paths).filter(([, swap]) => swap.at || swap.beside?.length)
  const [first] = shown
  if (!first) return undefined
  const [path, { at, beside = [] }] = first
  const [what, it] = at
    ? ['another version swapped in here', 'it']
    : [`a copy beside it (${beside.join(', ')})`, 'that copy']
  const more = shown.length - 1
  const others = more > 0 ? ` (${more} more path${more === 1 ? '' : 's'} the same)` : ''
  return `${path} is in superposition with ${what}: a restore would remove ${it}. Swap the saved version back (\`quarn swap ${path} --to kept\`), keep what you need of the copy as a file of its own, or settle it (\`quarn resolve\`), then restore.${others}`
}

/** The unsaved files that going to that save may write over. New ones that it lacks stay where they are. */
async function unsavedInTheWay(
  root: string,
  save: string,
): Promise<{ ok: true; paths: string[] } | { ok: false; error: string }> {
  const status = await projectStatusQuiet(root)
  if (!status.ok)
    return { ok: false, error: `nothing was restored, as what is unsaved here is not known: ${status.error}` }
  const isNew = ({ change, from }: (typeof status.files)[number]) => change === 'A' || from !== undefined
  const added = status.files.filter(isNew).map(({ rel }) => rel)
  const held = added.length > 0 ? await savedHashes(root, save, added) : undefined
  const paths = status.files
    .filter(file => file.change !== 'D' && !(isNew(file) && held && !held.has(file.rel.toLowerCase())))
    .map(({ rel }) => rel)
  return { ok: true, paths }
}
