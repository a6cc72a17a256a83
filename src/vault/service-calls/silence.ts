import { rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecent } from '../../base/recent.ts'
import { vaultHost } from '../../install/vault-host.ts'

const SILENT_MS = 60_000
export const SILENT_WAIT_MS = 250

/**
 * Asks the service, by `ask` with the time to wait. For a minute after it kept silent, everybody waits for a moment
 * only: an agent asks at each of its steps, and one step asks several things.
 */
export async function askPatiently<Answer>(
  timeoutMs: number,
  ask: (timeoutMs: number) => Promise<Answer | null>,
): Promise<Answer | null> {
  const isSilent = wasSilent()
  const waitMs = isSilent ? Math.min(SILENT_WAIT_MS, timeoutMs) : timeoutMs
  let isLate = false
  // A timer like the request's own, begun before it: by a clock, such a wait may end too soon.
  const timer = setTimeout(() => {
    isLate = true
  }, waitMs)
  const answer = await ask(waitMs)
  clearTimeout(timer)
  if (isSilent && answer !== null) forgetSilence()
  if (!isSilent && answer === null && isLate) writeFileSync(silenceFile(), '')
  return answer
}

export function wasSilent(): boolean {
  return isRecent(statSync(silenceFile(), { throwIfNoEntry: false })?.mtimeMs ?? 0, SILENT_MS)
}

/** For a service that is heard again, or a new one. */
export function forgetSilence(): void {
  rmSync(silenceFile(), { force: true })
}

/** Its time is that of the last silence. */
function silenceFile(): string {
  return join(vaultHost().userDataDir(), 'engine-service.silent')
}
