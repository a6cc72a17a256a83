import { setTimeout as wait } from 'node:timers/promises'
import { vaultHost } from '../../../install/vault-host.ts'
import { readPosition } from '../../history/position.ts'
import { projectOf, projectsNow } from '../../projects/projects-file.ts'
import { markPendingVerdict, QUEUED_WAIT_MS, VERDICT_WAIT_MS } from '../../projects/push-records.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { readServiceFile, serviceAlive } from '../../service-calls/ask-service.ts'
import { lookForSave, waitForVerdict } from './push-verdict.ts'

/** Before an operation moves a copy's history: waits for the copy's own push, first to be made, then to land. */
export async function awaitOurPush(root: string): Promise<void> {
  const pushing = servicePushing ?? queuedWithService
  for (const deadline = Date.now() + QUEUED_WAIT_MS; pushing(root) && Date.now() < deadline; ) await wait(QUEUE_POLL_MS)

  const pending = projectOf(projectsNow(), root)?.pendingVerdict
  if (!pending) return
  const left = pending.at + VERDICT_WAIT_MS - Date.now()
  const repository = publishedId(root)
  const branch = left > 0 && repository ? (await readPosition(root))?.branchId : undefined
  if (repository && branch) await landedOrJudged(root, repository, branch, pending.save, left)
  markPendingVerdict(root, null)
}

const QUEUE_POLL_MS = 100

let servicePushing: ((root: string) => boolean) | undefined

/** The background service tells, in its own process, whether it is pushing a project. */
export function joinServicePushing(test: (root: string) => boolean): void {
  servicePushing = test
}

function queuedWithService(root: string): boolean {
  const record = projectOf(projectsNow(), root)
  if (record?.lastPush?.state !== 'queued' || record.unpushedAt === undefined) return false
  // One that was killed leaves the push to its successor.
  const service = readServiceFile(vaultHost().userDataDir())
  return service !== null && serviceAlive(service)
}

async function landedOrJudged(
  root: string,
  repository: string,
  branch: string,
  save: string,
  left: number,
): Promise<void> {
  const stop = new AbortController()
  const limit = setTimeout(() => stop.abort(), left)
  try {
    await Promise.race([
      landed(repository, branch, save.toLowerCase(), stop.signal),
      waitForVerdict(root, save, left, stop.signal),
    ])
  } finally {
    clearTimeout(limit)
    stop.abort()
  }
}

const LANDED_POLL_MS = 1000

/** Ends once the vault's branch holds the save, or the vault will not say. */
async function landed(repository: string, branch: string, save: string, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    const look = await lookForSave(repository, branch, save, signal).catch(() => undefined)
    if (!look || look.isThere || [401, 403, 404].includes(look.status)) return
    await wait(LANDED_POLL_MS, undefined, { signal }).catch(() => {})
  }
}
