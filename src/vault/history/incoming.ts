import type { SaveRow } from './save-row.ts'

export type IncomingAnswer =
  { ok: true; incoming: SaveRow[]; checkedAt: number } | { ok: false; error: string; code?: string; detail?: string }

/** Lists the vault's newest saves that this copy lacks; a check younger than `maxAgeMs` answers again. */
export async function refreshIncoming(copy: string, maxAgeMs = 0): Promise<IncomingAnswer> {
  throw new Error('not built')
}
