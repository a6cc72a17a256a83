import { fieldsOf, words } from '../../base/json-of.ts'
import { paced } from '../../base/pace.ts'
import { clientHeaders } from '../../vault/cloud/client-identity.ts'
import { censusOrigin } from '../../vault/cloud/origins.ts'
import { askIfReady } from './request-pipe.ts'

const CENSUS_INTERVAL_MS = 21_600_000
const FIRST_MS = 30_000
const LIMIT_MS = 5000

let censusTimer: NodeJS.Timeout | undefined

/** Hands the search service's count of its own use to the cloud, now and then. */
export function startCensusLoop(): void {
  stopCensusLoop()
  setTimeout(sendUsageCensus, paced(FIRST_MS)).unref()
  censusTimer = setInterval(sendUsageCensus, CENSUS_INTERVAL_MS).unref()
}

export function stopCensusLoop(): void {
  clearInterval(censusTimer)
}

/** The service drops what it counted only once the cloud has it; whatever fails comes again the next time. */
export async function sendUsageCensus(): Promise<void> {
  const usage = words((await askIfReady({ cmd: 'telemetry_drain' }, LIMIT_MS))?.usage)
  if (usage && (await isTaken(usage))) await askIfReady({ cmd: 'telemetry_ack' }, LIMIT_MS)
}

async function isTaken(usage: string): Promise<boolean> {
  try {
    const answer = await fetch(`${censusOrigin()}/api/usage`, {
      method: 'POST',
      headers: { ...clientHeaders(), 'content-type': 'application/json' },
      body: JSON.stringify({ usage }),
    })
    return fieldsOf(await answer.text()).usageAccepted === true && answer.ok
  } catch {
    return false
  }
}
