import { asFields } from '../../base/json-of.ts'
import { isRecent } from '../../base/recent.ts'
import { pathKey } from '../../install/path-key.ts'
import { boardFetch } from '../cloud/team-requests.ts'
import { stopSignal } from '../engine/stopping.ts'
import { projectTeamOf } from '../projects/hosted-project.ts'

/** Beyond any batch there is: the answer carries no entries, only the number of the newest batch. */
const BEYOND = '999999999999999'
/** An early question older than this tells too little of the board as the copy met it. */
const EARLY_MS = 30_000

/** Questions for the board's batch that were asked just before a transfer, by the copy's path key. */
const threadsAsked = new Map<string, { at: number; got: Promise<number> }>()

/** The number of the newest batch on the board of a project's team; 0 when it cannot be read. */
export async function threadsBatch(repository: string): Promise<number> {
  const team = await projectTeamOf(repository)
  if (!team) return 0
  const query = new URLSearchParams({ since: BEYOND })
  const { status, json } = await boardFetch(team, { query, stop: stopSignal() })
  return status === 200 ? Number(asFields(json).version) || 0 : 0
}

/** Asks for the batch while a transfer runs, so that what is said meanwhile counts as news. */
export function askBatchEarly(root: string, repository: string): void {
  const got = threadsBatch(repository).catch(() => 0)
  threadsAsked.set(pathKey(root), { at: Date.now(), got })
}

/** The transfer failed: nothing is to take the answer. */
export function dropEarlyBatch(root: string): void {
  threadsAsked.delete(pathKey(root))
}

/** The batch as it was when the transfer began, else as it is now. */
export function batchAtTransfer(root: string, repository: string): Promise<number> {
  const key = pathKey(root)
  const early = threadsAsked.get(key)
  threadsAsked.delete(key)
  return early && isRecent(early.at, EARLY_MS) ? early.got : threadsBatch(repository).catch(() => 0)
}
