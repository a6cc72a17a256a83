import type { Call } from '../http/batch.ts'

const LEAST_MS = 60_000
const MOST_MS = 400 * 24 * 60 * 60 * 1000

/** How long an entry or a thread is to last; undefined for good. */
export function lifeOf({ expiresIn }: Call): number | undefined | 'bad' {
  if (expiresIn === undefined || expiresIn === null) return undefined
  const isTime = typeof expiresIn === 'number' && expiresIn >= LEAST_MS && expiresIn <= MOST_MS
  return isTime ? expiresIn : 'bad'
}
