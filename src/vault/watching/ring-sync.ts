/** Syncs a project that follows the vault after its news; any number of rings during a sync cause one more. */
export function syncOnRing(_path: string, _save?: string, _head?: string): void {
  throw new Error('not built')
}

/** Starts a sync when the vault's branch moved on while no bell was open; answers whether it did. */
export async function followOnOpen(_path: string): Promise<boolean> {
  throw new Error('not built')
}

/** Remembers the head a ring tells of, and notes when a ring before it was missed. */
export function noteRingBefore(_path: string, _ring: Record<string, unknown>): void {
  throw new Error('not built')
}
