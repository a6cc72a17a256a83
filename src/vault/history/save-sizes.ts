import type { ChangeLetter } from './change-letter.ts'

/** The bytes that a save added. */
export async function revisionBytes(
  copy: string,
  save: string,
  runFolder?: string,
): Promise<{ ok: true; bytes: number; files?: number } | { ok: false; error: string }> {
  throw new Error('not built')
}

/** The size of every file that a save touched. */
export async function revisionFileSizes(
  copy: string,
  save: string,
): Promise<{ ok: true; files: { path: string; size: number; change: ChangeLetter }[] } | { ok: false; error: string }> {
  throw new Error('not built')
}
