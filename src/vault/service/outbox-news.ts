import type { Drained } from '../tags/tag-outbox.ts'
import type { RingNews } from './service-host.ts'

const REFUSALS_MOST = 300

/** What there is to tell once what waited for the vault was sent, or could not be; nothing when nothing moved. */
export function outboxNews({ sent, left, offline, refused }: Drained, waiting: string): RingNews | undefined {
  const refusals = refused.length > 0 ? `refused: ${refused.join('; ')}`.slice(0, REFUSALS_MOST) : undefined
  const error = offline ? `${left} ${waiting}: the vault could not be reached` : refusals
  if (sent === 0 && error === undefined) return undefined
  return { kind: 'outbox', at: Date.now(), applied: sent > 0 && left === 0, ...(error !== undefined && { error }) }
}

export function outboxFailed(error: unknown): RingNews {
  return { kind: 'outbox', at: Date.now(), applied: false, error: (error as Error).message }
}
