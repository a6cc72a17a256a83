import { fieldsOf, words } from '../../../base/json-of.ts'
import type { Refused } from '../../../base/refused.ts'
import { answeredWords } from '../../cloud/ask-cloud.ts'
import { UNREACHABLE } from '../../cloud/no-cloud-words.ts'
import { SIGN_IN_FIRST, vaultSend } from '../../cloud/vault-requests.ts'
import { type ObliterateReport, obliterateNothingDone } from './obliterate-report.ts'
import { vaultJob } from './vault-job.ts'

export async function obliterateOnVault(
  repository: string,
  paths: string[],
): Promise<{ ok: true; report: ObliterateReport } | Refused> {
  const asked = await vaultSend(repository, 'POST', 'obliterate', { paths }).catch(unlessSignedOut)
  if (!asked) return wentAway()
  const { run, code, message } = fieldsOf(asked.text)
  if (asked.status !== 200 || typeof run !== 'string' || run === '') {
    const refusal = words(code) ?? (asked.status === 403 ? 'needs_manage' : undefined)
    const error = words(message) ?? answeredWords(asked)
    return { ok: false, error, code: refusal }
  }
  const job = await vaultJob<ObliterateReport>(repository, run, POLL)
  if (job.status === 'running') return job.isSilent ? wentAway() : stillRunning(run, job.waiting)
  if (job.status !== 'complete') {
    const why = job.error ? ` (${job.error})` : ''
    const error = `the vault's obliterate ${run} ${job.status} before it finished${why}: obliterate again to finish it; if it stops the same way, tell support (nothing here was changed)`
    return { ok: false, error }
  }
  const report = { ...job.report, run }
  if (!obliterateNothingDone(report)) return { ok: true, report }
  const error = `the vault did not obliterate it: ${report.incomplete} (nothing here was changed)`
  return { ok: false, code: report.incompleteCode || 'obliterate_incomplete', error }
}

const POLL = { everyMs: 2000, atMostMs: 30 * 60_000 }

function unlessSignedOut(error: Error): undefined {
  if (error.message === SIGN_IN_FIRST) throw error
}

/** It may have heard what it was asked for. */
function wentAway(): Refused {
  const error =
    'the cloud went away before it could say that all is erased there: run this again once it is back, which finishes it here (nothing here was changed yet)'
  return { ok: false, code: UNREACHABLE, error }
}

function stillRunning(run: string, waiting: string | undefined): Refused {
  if (waiting)
    return {
      ok: false,
      code: 'obliterate_waiting',
      error: `the vault's obliterate ${run} is ${waiting}; it goes on by itself once that one ends. Run this again then to finish it here (nothing here was changed yet)`,
    }
  const error = `the vault's obliterate ${run} is still running; it may wait up to a day for a cleanup that holds the project. Run this again once it is done to finish it here (nothing here was changed yet)`
  return { ok: false, error }
}
