import { resolve } from 'node:path'
import { fieldsOf, words } from '../../../base/json-of.ts'
import { answeredWords } from '../../cloud/ask-cloud.ts'
import { vaultSend } from '../../cloud/vault-requests.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { unreachedRefusal } from '../../projects/wait-for-cloud.ts'
import { vaultJob } from './vault-job.ts'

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
