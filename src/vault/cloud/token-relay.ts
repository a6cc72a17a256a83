import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { privateDir, putFirst } from '../../base/replace-file.ts'
import { LONGEST_TIMER_MS } from '../../base/time-limit.ts'
import { tokenPayload } from './vault-tokens.ts'

/** Tells the engine in which folder its token's successor appears. */
export const NEXT_VAR = 'VELLORAN_VAULT_JWT_NEXT'

const LEAD_MS = 15 * 60_000
const FIRST_MS = 30_000
const RETRY_MS = 60_000
const SWEEP_AGE_MS = 24 * 60 * 60_000

type RelayOptions = {
  /** The folder in which successors appear. */
  dir: string
  remint: () => Promise<string | null>
  now?: () => number
  setTimer?: (run: () => void, ms: number) => unknown
  clearTimer?: (timer: unknown) => void
}

/**
 * Keeps an engine run that outlives its token supplied with successors; answers what stops it. Each successor is a file
 * named after the token before it, so that the engine, and any other relay of the same token, finds it.
 */
export function relayToken(first: string, options: RelayOptions): () => void {
  const { dir, remint, now = Date.now, setTimer = quietTimer, clearTimer = clearQuietTimer } = options
  let timer: unknown
  let stopped = false

  const plan = (token: string, at: number) => {
    timer = setTimer(() => void attempt(token), Math.min(Math.max(0, at - now()), LONGEST_TIMER_MS))
  }
  const retry = (token: string, expiry: number) => {
    if (expiry - now() > RETRY_MS) plan(token, now() + RETRY_MS)
  }
  const carryOn = (token: string, expiry: number) => plan(token, Math.max(now(), expiry - LEAD_MS))

  const attempt = async (token: string) => {
    const expiry = expiryOf(token)
    if (stopped || expiry === null || expiry <= now()) return
    const name = successorName(token)
    const there = laterTokenIn(join(dir, name), expiry)
    if (there) return carryOn(there.token, there.expiry)
    const fresh = await Promise.resolve()
      .then(remint)
      .catch(() => null)
    if (stopped) return
    const freshExpiry = fresh === null ? null : expiryOf(fresh)
    if (fresh === null || freshExpiry === null || freshExpiry <= expiry) return retry(token, expiry)
    try {
      privateDir(dir)
      const next = putFirst(join(dir, name), fresh, 0o600) ? null : laterTokenIn(join(dir, name), expiry)
      carryOn(next?.token ?? fresh, next?.expiry ?? freshExpiry)
    } catch {
      retry(token, expiry)
    }
  }

  const expiry = expiryOf(first)
  if (expiry !== null) plan(first, Math.max(now() + FIRST_MS, expiry - LEAD_MS))
  return () => {
    stopped = true
    if (timer !== undefined) clearTimer(timer)
  }
}

function laterTokenIn(file: string, than: number): { token: string; expiry: number } | null {
  try {
    const token = readFileSync(file, 'utf8').trim()
    const expiry = expiryOf(token)
    return expiry !== null && expiry > than ? { token, expiry } : null
  } catch {
    return null
  }
}

/** The file name under which a token's successor is found. */
export function successorName(token: string): string {
  return Buffer.from(token.split('.')[2] ?? '', 'base64url')
    .subarray(0, 16)
    .toString('hex')
}

/** When a token ends, in milliseconds; null when it does not say. */
export function expiryOf(token: string): number | null {
  const { exp } = tokenPayload(token)
  return typeof exp === 'number' ? exp * 1000 : null
}

/** Deletes successors nobody can still need. */
export function sweepSuccessors(dir: string, now = Date.now()): void {
  try {
    for (const name of readdirSync(dir)) {
      const file = join(dir, name)
      // Another process may sweep here too.
      const changedAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? now
      if (now - changedAt > SWEEP_AGE_MS) rmSync(file, { recursive: true, force: true })
    }
  } catch {}
}

function quietTimer(run: () => void, ms: number): NodeJS.Timeout {
  return setTimeout(run, ms).unref()
}

function clearQuietTimer(timer: unknown): void {
  clearTimeout(timer as NodeJS.Timeout)
}
