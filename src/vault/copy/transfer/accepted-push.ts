import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { readableText } from '../../../base/readable-text.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { kelm } from '../../engine/kelm.ts'
import { kelmRows } from '../../engine/output/output-lines.ts'

const MARK = '.quarn/velloran-accepted'

const PENDING_GIVE_UP_MS = 600_000

/** Notes that the vault took this copy's push and has not merged it yet. Syncs only fast-forward meanwhile. */
export function markPending(root: string, save: string | null): void {
  try {
    replaceFile(join(root, MARK), `${Date.now()} ${save ?? ''}\n`)
  } catch {}
}

export function pendingMarked(root: string): boolean {
  return existsSync(join(root, MARK))
}

export function pendingRevision(root: string): string | null {
  return markOf(root)?.save ?? null
}

export function clearPending(root: string): void {
  try {
    rmSync(join(root, MARK), { force: true })
  } catch {}
}

/** Whether the accepted save is on the vault's branch by now. A mark of more than ten minutes is given up. */
export async function pendingLanded(root: string): Promise<boolean> {
  const mark = markOf(root)
  if (!mark || (mark.at !== 0 && Date.now() - mark.at > PENDING_GIVE_UP_MS)) return true
  if (!mark.save) return false
  const run = await kelm(root, ['--json', 'history', '512', '--remote'])
  const rows = kelmRows<{ revision?: unknown; parent?: unknown }>(run.out, 'revisionHistoryEntry')
  return rows.some(({ revision, parent }) => [revision, parent].flat().includes(mark.save))
}

function markOf(root: string): { at: number; save: string | null } | null {
  // A full disk or a power cut leaves one that says nothing, which must not hold back every later sync.
  const mark = /^(\d+)(?: ([0-9a-f]{64}))?$/.exec(readableText(join(root, MARK))?.trim() ?? '')
  return mark && { at: Number(mark[1]), save: mark[2] ?? null }
}
