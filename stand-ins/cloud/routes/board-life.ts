import { lifetimeMs } from '../../../src/base/duration.ts'
import type { Call } from '../http/batch.ts'

/** How long an entry or a thread is to last; undefined for good. */
export function lifeOf({ expiresIn }: Call): number | undefined | 'bad' {
  if (expiresIn === undefined || expiresIn === null) return undefined
  return (typeof expiresIn === 'number' && lifetimeMs(expiresIn)) || 'bad'
}
