/*
 * Asks a hosted project's vault about the action runs of saves and for the log of one run. Both
 * functions first turn the folder into a project through `tagsRoot` and hand back its refusal
 * unchanged, then check their input, so nothing is asked for a malformed name.
 */
import { isHash, isId } from '../../base/ids.ts'
import { asFields } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { fieldsAnswered, projectFetch, threadError } from '../cloud/team-requests.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { isActionId } from '../rules/action-fields.ts'

const SAVES_MOST = 100

/** The action runs of some saves, by save, as the vault tells them. */
export async function projectSaveRuns(
  folder: string,
  signatures: string[],
): Promise<{ ok: true; saves: Record<string, unknown> } | Refused> {
  const project = tagsRoot(folder, 'runs live on a hosted project: push it first (`quarn push`)')
  if (!project.ok) return project
  // Lowercasing comes before the hash check and the `Set`, so one hash written in two cases counts
  // once towards `SAVES_MOST`.
  const asked = signatures.map(signature => String(signature).toLowerCase()).filter(isHash)
  const distinct = [...new Set(asked)].slice(0, SAVES_MOST)
  if (distinct.length === 0) return { ok: true, saves: {} }
  const query = new URLSearchParams({ s: distinct.join(',') })
  const read = await fieldsAnswered(projectFetch(project.id, { route: 'runs/saves', query }))
  return read.ok ? { ok: true, saves: asFields(read.said.saves) } : read
}

/** The log of one action run. */
export async function projectSaveRunLog(
  folder: string,
  action: string,
  branch: string,
  number: number,
): Promise<{ ok: true; log: string } | Refused> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  // These values go straight into the route below, so each must have its proper form first; 0, 2.5
  // and `NaN` are refused as numbers.
  const isRun = isActionId(action) && isId(branch) && Number.isSafeInteger(number) && number >= 1
  if (!isRun) return refused("a run's log is named by its action, its branch's id and its number")
  try {
    const answer = await projectFetch(project.id, { route: `runs/${action}/${branch}/${number}/log` })
    return answer.status === 200 ? { ok: true, log: answer.text } : refused(threadError(answer))
  } catch (error) {
    return refused((error as Error).message)
  }
}
