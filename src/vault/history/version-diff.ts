import type { ChangeLetter } from './change-letter.ts'

export const DIFF_PAGE = 4096

export type DiffRow = { change: ChangeLetter; path: string; fromPath?: string }

export type VersionDiff = { ok: true; files: DiffRow[]; total: number } | { ok: false; error: string }

export type DiffPage = { offset?: number; limit?: number }

/** Every path that differs between two saves; `runFolder` reads them from another project folder. */
export async function versionDiffQuiet(
  copy: string,
  from: string,
  to: string,
  runFolder?: string,
  page?: DiffPage,
): Promise<VersionDiff> {
  throw new Error('not built')
}
