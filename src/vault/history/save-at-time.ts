import type { SaveRow } from './save-row.ts'

/** The newest save of the current branch made at or before the time, or null. */
export async function saveAtTime(copy: string, time: number): Promise<SaveRow | null> {
  throw new Error('not built')
}
