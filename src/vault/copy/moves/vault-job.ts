import { setTimeout as wait } from 'node:timers/promises'
import { fieldsOf } from '../../../base/json-of.ts'
import { isRecent } from '../../../base/times.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'

/**
 * Follows a clean-up that the vault works on, for as long as the caller waits. Most are done in a moment: it looks soon, and
 * then ever less often.
 */
export async function vaultJob<Report>(
  repository: string,
  run: string,
  { everyMs, atMostMs }: { everyMs: number; atMostMs: number },
): Promise<VaultJob<Report>> {
  let waiting: string | undefined
  let heardAt = Date.now()
  const deadline = Date.now() + atMostMs
  for (let next = FIRST_LOOK_MS; Date.now() < deadline; next = Math.min(everyMs, 2 * next)) {
    await wait(next)
    const answer = await vaultGet(repository, `tidy/${encodeURIComponent(run)}`).catch(() => undefined)
    if (answer) heardAt = Date.now()
    else if (!isRecent(heardAt, SILENT_MS)) return { status: 'running', isSilent: true }
    if (answer?.status !== 200) continue
    const said = fieldsOf(answer.text)
    const error = typeof said.error === 'string' ? { error: said.error } : {}
    if (said.status === 'complete') return { status: 'complete', report: (said.report ?? {}) as Report }
    if (said.status === 'errored' || said.status === 'terminated') return { status: said.status, ...error }
    waiting = typeof said.waiting === 'string' && said.waiting !== '' ? said.waiting : undefined
  }
  return { status: 'running', waiting }
}

type VaultJob<Report> =
  | { status: 'complete'; report: Report }
  | { status: 'errored' | 'terminated'; error?: string }
  /** The time was up first; `waiting` says what the job waits for. */
  | { status: 'running'; waiting?: string; isSilent?: boolean }

const FIRST_LOOK_MS = 100
/** For so long the vault may have no answer before it counts as gone. */
const SILENT_MS = 60_000
