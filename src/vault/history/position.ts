import type { Position } from '../engine/history-records.ts'

export type { Position } from '../engine/history-records.ts'

/** Where the copy stands, or null when the engine names no save. One engine run serves everyone who asks within 2 s. */
export async function readPosition(copy: string): Promise<Position | null> {
  throw new Error('not built')
}

/** Where the copy stands, asked of the engine afresh. */
export async function readPositionNow(copy: string): Promise<Position | null> {
  throw new Error('not built')
}

export async function vaultPosition(copy: string): Promise<Position | null> {
  throw new Error('not built')
}

/** How many saves the copy's branch holds, or null when no position can be read. */
export async function saveCount(copy: string): Promise<number | null> {
  throw new Error('not built')
}

export function topNumber(position: Position): number {
  return Math.max(position.tipNumber, position.revisionNumber)
}
