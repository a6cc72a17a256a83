import { asFields, asList, fieldsOf } from '../../../base/json-of.ts'
import { Refusal } from '../../../base/refused.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'
import { kelm } from '../../engine/kelm.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { readPosition } from '../../history/position.ts'
import { vaultBranch } from '../../history/read-branches.ts'
import { parseHistoryJson } from '../../history/save-row.ts'
import { isPublished } from '../../projects/projects-file.ts'

export async function readLine(root: string): Promise<Line> {
  const repository = repoIdAt(root)
  if (!repository || !isPublished(root))
    throw new Refusal(
      'settle first is for a project in the cloud: a project here alone has nothing to settle against',
      'not_published',
    )
  const position = await readPosition(root)
  if (!position?.branchId) throw new Error('could not read which line this copy is on')
  const { status, latest = '', number } = await vaultBranch(repository, position.branchId)
  // What the vault lacks, nobody else has changed there.
  if (status === 404) return { repository, branch: position.branchId, here: position.revision, newest: '' }
  if (status !== 200) throw new Error(`could not read the line's newest save from the vault (${status})`)
  const onVault = await vaultSaves(repository, position.branchId, SHARED_LOOK)
  // Either side may have merged the other's saves beside its own line.
  const known = new Set(
    onVault.flatMap(save => [save.signature, save.parent_other].map(id => String(id).toLowerCase())),
  )
  const run = await kelm(root, ['--json', 'history', String(SHARED_LOOK)], { offline: true, timeoutMs: 600_000 })
  const here = parseHistoryJson(run.out, root).flatMap(({ signature, merge }) => [signature, merge ?? []].flat())
  const shared = here.find(id => known.has(id))
  if (!shared && latest !== '')
    throw new Error('this copy and the vault share no save in their last 500: get up to date first')
  return {
    repository,
    branch: position.branchId,
    here: position.revision,
    newest: latest,
    ...(number === undefined ? {} : { number }),
    shared,
  }
}

/** The line of saves that a copy and the vault share. */
export type Line = {
  repository: string
  branch: string
  /** The copy's save. */
  here: string
  /** The vault's newest save; empty while it has none. */
  newest: string
  number?: number
  /** The newest save that both hold. */
  shared?: string
}

const SHARED_LOOK = 500

/**
 * A branch's newest saves on the vault, newest first, as the vault describes them. Throws the sentence for the person
 * when it won't say.
 */
export async function vaultSaves(
  repository: string,
  branch: string,
  limit: number,
): Promise<Record<string, unknown>[]> {
  const answer = await vaultGet(repository, `history?branch=${branch}&limit=${limit}`)
  if (answer.status !== 200) throw new Error(`could not read the line's saves from the vault (${answer.status})`)
  const { items } = fieldsOf(answer.text)
  return asList(items).map(asFields)
}

/** The paths that differ between two saves on the vault, or null when it can't be read. */
export async function vaultDiff(repository: string, from: string, to: string): Promise<string[] | null> {
  const answer = await vaultGet(repository, `diff?from_signature=${from}&to_signature=${to}`).catch(() => null)
  const { changes } = fieldsOf(answer?.text ?? '')
  if (answer?.status !== 200 || !Array.isArray(changes)) return null
  return changes.map(change => String(asFields(change).path ?? '').replace(/^\/+/, '')).filter(path => path !== '')
}
