import type { SaveRow } from './save-row.ts'

/** One save, named by its 64-digit id or its number, or null. `localOnly` asks this copy and never the vault. */
export async function saveAt(
  copy: string,
  save: string | number,
  options: { localOnly?: boolean } = {},
): Promise<SaveRow | null> {
  throw new Error('not built')
}
