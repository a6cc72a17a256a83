import { setTimeout as wait } from 'node:timers/promises'
import { fieldsOf, words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { fetchFromCloud, isWebPage } from '../cloud/ask-cloud.ts'
import { signedHeaders } from '../cloud/client-identity.ts'
import { KEPT_OFF_WORDS, REMOTE_GONE, REMOTE_GONE_WORDS, TAKEN_DOWN_CODE } from '../cloud/no-cloud-words.ts'
import { vaultHttpsBase } from '../cloud/origins.ts'
import { type HostedAddress, resolveHostedAddress } from '../cloud/resolve-address.ts'
import { mintRefused, mintTakenDown, vaultJwt } from '../cloud/vault-tokens.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { changeProject, type ProjectRecord, projectOf, projectsNow } from './projects-file.ts'

const TIMEOUT_MS = 10_000
const SECOND_LOOK_MS = 3000

/** Why a project was taken down, as an engine run heard it, the hub or the vault tells it; null when it was not. */
export async function takenDownReason(root: string, heard: string | null): Promise<string | null> {
  if (heard) return heard
  const repository = repoIdAt(root)
  if (!repository) return null
  const known = mintTakenDown(repository)
  if (known) return known
  const token = await vaultJwt(repository)
  if (token === null) return mintTakenDown(repository)
  try {
    const { status, text } = await askTags(repository, token)
    const refusal = status === 403 ? fieldsOf(text) : {}
    return refusal.code === TAKEN_DOWN_CODE ? (words(refusal.message) ?? 'this project was taken down') : null
  } catch {
    return null
  }
}

/** Whether a project's repository is gone from the vault, which has to say so twice. */
export async function goneOnVault(root: string): Promise<boolean> {
  const repository = repoIdAt(root)
  if (!repository) return false
  const token = await vaultJwt(repository)
  if (token === null) return mintRefused(repository)
  const isGone = async () => [404, 410].includes((await askTags(repository, token)).status)
  try {
    if (!(await isGone())) return false
    await wait(SECOND_LOOK_MS)
    return await isGone()
  } catch {
    return false
  }
}

async function askTags(repository: string, token: string): Promise<{ status: number; text: string }> {
  const answer = await fetchFromCloud(`${vaultHttpsBase()}/v1/repositories/${repository}/tags`, {
    headers: signedHeaders(token),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  const text = await answer.text()
  if (isWebPage(answer)) throw new Error('a web page')
  return { status: answer.status, text }
}

/**
 * Notes that the vault holds no repository for this copy any more. An answer to a question asked before the cloud copy
 * was made, brought back or left says nothing of the project as it is.
 */
export function markRemoteGone(path: string, askedAt = Date.now()): void {
  changeProject(path, record => {
    if (record.vaultAt && record.vaultAt <= askedAt) record.remoteGoneAt ??= Date.now()
  })
}

export function clearRemoteGone(path: string): void {
  changeProject(path, record => {
    delete record.remoteGoneAt
  })
}

/** Somebody may have brought back what was deleted, and what this copy then noted holds no more. */
export async function takeUpRestored(root: string): Promise<void> {
  const record = projectOf(projectsNow(), root)
  const repository = repoIdAt(root)
  if (!repository || !(record?.cloudDeletedAt || record?.remoteGoneAt)) return
  const found = await resolveHostedAddress(repository)
  if (!found.ok || found.repository !== repository) return
  changeProject(root, project => {
    project.vaultAt ??= Date.now()
    for (const field of OF_DELETED_COPY) delete project[field]
  })
}

/** What a project's record tells of a cloud copy that was deleted. */
export const OF_DELETED_COPY = ['cloudDeletedAt', 'cloudDeletedUntil', 'cloudDeletedLink', 'remoteGoneAt'] as const

/** The refusal of what reads a project from the vault that it has no more for this person, as far as is known. */
export async function goneRefusal({ path, cloudDeletedAt, remoteGoneAt }: ProjectRecord): Promise<Refused | undefined> {
  if (!cloudDeletedAt && !remoteGoneAt) return undefined
  return { ...refused(await whyGone(path)), code: REMOTE_GONE }
}

/** Why the vault has a project no more for this person: the site tells a deleted one from one that is closed to them. */
export async function whyGone(root: string, known?: HostedAddress): Promise<string> {
  const found = known ?? (await resolveHostedAddress(repoIdAt(root) ?? ''))
  return found.ok || found.code === 'unknown' ? KEPT_OFF_WORDS : REMOTE_GONE_WORDS
}
