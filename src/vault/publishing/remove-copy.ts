import { setTimeout as wait } from 'node:timers/promises'
import { oneAtATime } from '../../base/one-at-a-time.ts'
import { refused } from '../../base/refused.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { copyInside } from '../folders/copy-inside.ts'
import { removeProject } from '../folders/remove-project.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { type ProjectRecord, projectOf, projectsNow } from '../projects/projects-file.ts'
import { holdingCopy } from '../turns/holding-copy.ts'
import { copyLoss } from './copy-loss.ts'
import { deleteFolder } from './delete-folder.ts'

const SLOT_MS = 15_000
const SECOND_TRY_MS = 1500

type Offloaded = { ok: true; cloudName?: string } | { ok: false; error: string; code?: string }

/** Deletes this machine's copy of a cloud project, unless that would lose work; `force` deletes it all the same. */
export const uninstallLocal = oneAtATime('free up of this copy', uninstallLocalOnce)

async function uninstallLocalOnce(given: string, force = false): Promise<Offloaded> {
  const record = projectOf(projectsNow(), given)
  if (!record) return refused('project not found')
  const root = record.path
  const other = copyInside(root)
  if (other) return refused(`${other} is a copy of a project of its own and would go too: move it elsewhere first`)
  // What is saved while the copy is looked through would be in none of the answers.
  const deleted = await holdingCopy(root, () => deleteCopy(record, force), SLOT_MS)
  return deleted ?? refused('the project is saving right now. Try again in a moment.')
}

async function deleteCopy(record: ProjectRecord, force: boolean): Promise<Offloaded> {
  const root = record.path
  const cloudName = record.vaultAt && repoIdAt(root) ? slugFor(root) : undefined
  const loss = force ? null : await copyLoss(record)
  if (loss) return refused(loss)
  const removed = await removeProject(root)
  if (!removed.ok) return removed
  try {
    await deleteFolder(root).catch(async () => {
      await wait(SECOND_TRY_MS)
      await deleteFolder(root)
    })
  } catch (error) {
    const why = (error as Error).message.slice(0, 120)
    return refused(`the project record is removed but the folder would not delete: ${why}`)
  }
  return { ok: true, ...(cloudName === undefined ? {} : { cloudName }) }
}
