import { createReadStream, existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { pathKey } from '../../../install/path-key.ts'
import { vaultDir } from '../../engine/vault-paths.ts'
import { cacheFile } from '../cache-file.ts'
import type { ChangeLetter } from './change-letter.ts'

/** The largest page, and the largest diff kept in memory. */
export const DIFF_PAGE = 4096

const DIFF_MEMO = 512

export type DiffRow = { change: ChangeLetter; path: string; fromPath?: string }

/** The rows to answer; all of them without a limit. */
export type DiffSlice = { offset: number; limit: number }
export type DiffRead = { files: DiffRow[]; total: number }

/** Whole diffs by their cache file, the least lately stored first. */
const diffMemo = new Map<string, DiffRow[]>()
let olderCacheGone = false

/** The file that holds the changes between two saves, which never change. */
export function diffCachePath(runFolder: string, from: string, to: string): string {
  if (!olderCacheGone) {
    olderCacheGone = true
    rmSync(join(vaultDir(), '.cache', 'diffs'), { recursive: true, force: true })
  }
  return join(cacheFile('diffs-whole', pathKey(runFolder)), `${from}-${to}.jsonl`)
}

/** A diff kept from before, or null. */
export async function readDiffCache(file: string, slice: DiffSlice): Promise<DiffRead | null> {
  const kept = diffMemo.get(file)
  if (kept) return { files: kept.slice(slice.offset, slice.offset + slice.limit), total: kept.length }
  if (!existsSync(file)) return null
  const files: DiffRow[] = []
  let total = 0
  const input = createReadStream(file)
  try {
    for await (const line of createInterface({ input })) {
      if (line === '') continue
      if (total >= slice.offset && files.length < slice.limit) files.push(JSON.parse(line) as DiffRow)
      total++
    }
  } catch {
    return null
  } finally {
    input.destroy()
  }
  // A power cut may leave an empty file, and saves without a difference are quickly compared again.
  if (total === 0) return null
  if (files.length === total) remember(file, files)
  return { files, total }
}

export function remember(file: string, rows: DiffRow[]): void {
  if (rows.length > DIFF_PAGE) return
  diffMemo.delete(file)
  diffMemo.set(file, rows)
  const oldest = diffMemo.size > DIFF_MEMO ? diffMemo.keys().next().value : undefined
  if (oldest !== undefined) diffMemo.delete(oldest)
}

export function resetForTests(): void {
  diffMemo.clear()
  olderCacheGone = false
}
