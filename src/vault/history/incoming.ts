import { atMost } from '../../base/pause.ts'
import { isRecent } from '../../base/times.ts'
import { REMOTE_GONE, UNREACHABLE } from '../cloud/no-cloud-words.ts'
import { remoteBranchGone } from '../engine/copy-status.ts'
import { besideRows } from '../engine/output/output-lines.ts'
import { remoteGoneWords } from '../engine/output/why-stopped.ts'
import { tellLiveChanged } from '../engine/tree-changes.ts'
import { hasDot, NO_REPOSITORY } from '../engine/vault-paths.ts'
import { clearRemoteGone, markRemoteGone, whyGone } from '../projects/gone-on-vault.ts'
import { isPublished } from '../projects/projects-file.ts'
import { unreachableWhy, vaultReachable } from '../projects/wait-for-cloud.ts'
import { TURN_WAIT_MS, waitForCycleSlot } from '../turns/holding-copy.ts'
import { type ProjectRuntime, runtime, runtimeOf } from '../turns/runtime.ts'
import { sendingEnded } from '../turns/sending.ts'
import { readSaves } from './read-saves.ts'
import type { SaveRow } from './save-row.ts'
import { ledHere } from './saves-here.ts'

const INCOMING_PAGE = 40
const UNREACHABLE_CHECK = 'The vault cannot be reached from this machine right now, so what is new there is not known.'

type IncomingAnswer =
  { ok: true; incoming: SaveRow[]; checkedAt: number } | { ok: false; error: string; code?: string; detail?: string }

/** Lists the vault's newest saves that this copy lacks; a check younger than `maxAgeMs` answers again. */
export async function refreshIncoming(root: string, maxAgeMs = 0): Promise<IncomingAnswer> {
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  if (!isPublished(root)) return { ok: false, error: 'local only' }
  const entry = runtimeOf(root)
  const { incomingAt: checkedAt = 0 } = entry
  // The news that it was asked for may have come too late for the check that runs.
  if (entry.incomingBusy && maxAgeMs === 0) entry.incomingAgain = true
  if (entry.incomingBusy || isRecent(checkedAt, maxAgeMs))
    return { ok: true, incoming: entry.incoming ?? [], checkedAt }
  entry.incomingBusy = true
  try {
    let answer: IncomingAnswer
    do {
      delete entry.incomingAgain
      answer = await checkVault(root, entry)
    } while (entry.incomingAgain)
    return answer
  } finally {
    delete entry.incomingBusy
  }
}

/** The copy has every save that the vault's branch has. */
export function noteUpToDate(root: string): void {
  const entry = runtime.get(root)
  if (!entry) return
  delete entry.behindAt
  entry.incoming = []
  entry.incomingAt = Date.now()
}

/** When the background service comes or goes, there is news of all projects at once. */
const fewLooks = atMost(4)

/** Projects that are looked at once nothing works on them any more. */
const awaited = new Set<string>()

/** After news from the vault. What works on the project now may take the new saves itself, or have sent them. */
export async function refreshIncomingOnceFree(root: string): Promise<void> {
  if (awaited.has(root)) return
  awaited.add(root)
  const free = async () => (await sendingEnded(root, TURN_WAIT_MS)) && waitForCycleSlot(root)
  const isFree = await free().finally(() => awaited.delete(root))
  if (isFree) await fewLooks(() => refreshIncoming(root))
}

async function checkVault(root: string, entry: ProjectRuntime): Promise<IncomingAnswer> {
  const refuse = (error: string, more: { code?: string; detail?: string } = {}): IncomingAnswer => {
    entry.incomingError = error
    return { ok: false, error, ...more }
  }
  const askedAt = Date.now()
  if (!(await vaultReachable(root)))
    return refuse(UNREACHABLE_CHECK, { code: UNREACHABLE, detail: unreachableWhy(root) ?? '' })
  const vault = await readSaves(root, { count: INCOMING_PAGE, remote: true }, { offline: false })
  if (vault.rows.length === 0) {
    if (remoteGoneWords(vault.out) || (await remoteBranchGone(root))) {
      markRemoteGone(root, askedAt)
      return refuse(await whyGone(root), { code: REMOTE_GONE })
    }
    return refuse(besideRows(vault.out).split('\n', 1)[0]?.trim().slice(0, 200) || 'no answer from the vault')
  }
  const here = await readSaves(root, { count: INCOMING_PAGE }, { offline: true })
  const incoming = await savesBeyond(root, vault.rows, new Set(here.rows.map(row => row.signature)))
  const checkedAt = Date.now()
  const isNews =
    incoming.length !== (entry.incoming?.length ?? 0) || incoming[0]?.signature !== entry.incoming?.[0]?.signature
  Object.assign(entry, { incoming, incomingAt: checkedAt })
  if (isNews) tellLiveChanged(root)
  delete entry.incomingError
  clearRemoteGone(root)
  if (!incoming[0]) delete entry.behindAt
  else entry.behindAt ??= Date.parse(incoming[0].date) || checkedAt
  return { ok: true, incoming, checkedAt }
}

/**
 * The vault's saves above the first that the copy has: that one brought all older ones along. It may have come by a
 * merge, which the copy's own list does not show.
 */
async function savesBeyond(root: string, vault: SaveRow[], listed: Set<string>): Promise<SaveRow[]> {
  const first = vault.findIndex(row => listed.has(row.signature))
  let low = 0
  let high = first < 0 ? vault.length : first
  while (low < high) {
    const middle = (low + high) >> 1
    if (!(await ledHere(root, vault[middle]?.signature ?? ''))) low = middle + 1
    else high = middle
  }
  return vault.slice(0, low)
}
