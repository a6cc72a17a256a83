import { resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fieldsOf, words } from '../../../base/json-of.ts'
import { answeredWords } from '../../cloud/ask-cloud.ts'
import { vaultGet, vaultSend } from '../../cloud/vault-requests.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { unreachedRefusal } from '../../projects/wait-for-cloud.ts'

const POLL = { everyMs: 3000, atMostMs: 15 * 60_000 }

type TidyAnswer =
  | {
      ok: true
      run: string
      /** Nothing is removed: the answer only tells what would go. */
      dry: boolean
      status: 'queued' | 'complete' | 'running'
      report?: Record<string, unknown>
      /** Tidying is switched off for the project; `message` says more. */
      off?: true
      message?: string
    }
  | {
      ok: false
      error: string
      run?: string
      status?: 'errored' | 'terminated'
      dry?: boolean
      off?: true
      message?: string
    }

/** Has the vault collect what no save of a project needs any more. Throws "sign in first" when it can't be asked. */
export async function tidyProject(
  folder: string,
  options: { dry?: boolean; wait?: boolean } = {},
): Promise<TidyAnswer> {
  const root = resolve(folder)
  const repository = publishedId(root)
  if (!repository)
    return { ok: false, error: 'only a published project is tidied: its copy here keeps what kelm keeps' }
  const unreached = await unreachedRefusal(root)
  if (unreached) return unreached
  const asked = await vaultSend(repository, 'POST', 'tidy', options.dry ? {} : { apply: true })
  const { run, off, message } = fieldsOf(asked.text)
  if (asked.status !== 200 || typeof run !== 'string' || run === '') return { ok: false, error: answeredWords(asked) }
  const isOff = off ? { off: true as const, ...(words(message) ? { message: words(message)! } : {}) } : {}
  const about = { run, dry: options.dry === true || Boolean(off), ...isOff }
  if (!options.wait) return { ok: true, ...about, status: 'queued' }
  const job = await vaultJob<Record<string, unknown>>(repository, run, POLL)
  if (job.status === 'complete') return { ok: true, ...about, status: 'complete', report: job.report }
  if (job.status === 'running') return { ok: true, ...about, status: 'running' }
  return { ok: false, ...about, status: job.status, error: `the tidy ${job.status}` }
}

type VaultJob<Report> =
  | { status: 'complete'; report: Report }
  | { status: 'errored' | 'terminated'; error?: string }
  /** The time was up first; `waiting` says what the job waits for. */
  | { status: 'running'; waiting?: string }

const FIRST_LOOK_MS = 100

/**
 * Follows a clean-up that the vault works on, for as long as the caller waits. Most are done in a moment: it looks soon, and
 * then ever less often. Throws what the requests throw.
 */
export async function vaultJob<Report>(
  repository: string,
  run: string,
  { everyMs, atMostMs }: { everyMs: number; atMostMs: number },
): Promise<VaultJob<Report>> {
  let waiting: string | undefined
  const deadline = Date.now() + atMostMs
  for (let next = FIRST_LOOK_MS; Date.now() < deadline; next = Math.min(everyMs, 2 * next)) {
    await wait(next)
    const answer = await vaultGet(repository, `tidy/${encodeURIComponent(run)}`)
    if (answer.status !== 200) continue
    const said = fieldsOf(answer.text)
    const error = typeof said.error === 'string' ? { error: said.error } : {}
    if (said.status === 'complete') return { status: 'complete', report: (said.report ?? {}) as Report }
    if (said.status === 'errored' || said.status === 'terminated') return { status: said.status, ...error }
    waiting = typeof said.waiting === 'string' && said.waiting !== '' ? said.waiting : undefined
  }
  return { status: 'running', waiting }
}
