import { type FileHistoryEntry, fileHistoryPageQuiet } from '../../history/file-history.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { fileAt, keptTo } from '../record/file-at.ts'
import { sameBytes } from '../record/file-sha256.ts'
import { makerOf } from '../record/save-maker.ts'
import { dropTmp, tmpIn } from '../record/scratch.ts'
import type { PathSince } from '../record/superposition-record.ts'
import { lastChangeOf } from './last-change.ts'

const GONE_LOOK = 20
const LATER_LOOK = 200

/** A save that changed a file after its clash. */
export type LaterSave = { number: number; signature: string; message: string; by: string }

/** Whether a clashing file was deleted or moved by a later save. */
export async function goneSince(root: string, path: string, keptSave: string): Promise<PathSince | null> {
  const [newest, before] = await newestEntries(root, path, GONE_LOOK)
  if (!newest?.signature || sameSave(newest.signature, keptSave)) return null
  if (newest.change !== 'D' && newest.change !== 'R') return null
  const movedTo = await placeAfter(root, path, before?.signature || keptSave, newest.signature)
  return {
    kind: movedTo ? 'moved' : 'deleted',
    by: newest.agent ?? (await makerOf(root, newest.signature)).by,
    save: newest.signature,
    ...(Number.isFinite(newest.version) ? { number: newest.version } : {}),
    movedTo,
  }
}

/**
 * The saves that changed a file after its clash, newest first. Null when it stands as it did then; empty when it
 * changed but the clash is too far back to list them.
 */
export async function laterSavesOf(root: string, path: string, clashSave: string): Promise<LaterSave[] | null> {
  if (!(await changedSince(root, path, clashSave))) return null
  const entries = await newestEntries(root, path, LATER_LOOK)
  // The clash's save need not have changed this file.
  const before = (await lastChangeOf(root, path, clashSave)) ?? clashSave
  const clash = entries.findIndex(entry => sameSave(entry.signature, before))
  return entries
    .slice(0, Math.max(clash, 0))
    .map(({ version, signature, message }) => ({ number: version, signature, message, by: '' }))
}

async function changedSince(root: string, path: string, clashSave: string): Promise<boolean> {
  const [then, now] = [tmpIn(root, 'then'), tmpIn(root, 'now')]
  try {
    let wasThen = await fileAt(root, path, clashSave, then)
    if (wasThen === 'absent') wasThen = await fileAt(root, path, clashSave, then, { online: true })
    const isNow = await keptTo(root, path, now)
    if (wasThen === 'failed' || isNow === 'failed') return false
    return wasThen !== isNow || (wasThen === 'written' && !sameBytes(then, now))
  } finally {
    dropTmp(then, now)
  }
}

async function newestEntries(root: string, path: string, limit: number): Promise<FileHistoryEntry[]> {
  const page = await fileHistoryPageQuiet(root, path, { limit, gone: true, local: true }).catch(() => undefined)
  return page?.entries ?? []
}

/** Where a file went between two saves, or nothing when it was deleted. */
async function placeAfter(root: string, path: string, from: string, to: string): Promise<string | undefined> {
  const diff = await versionDiffQuiet(root, from, to)
  return diff.ok ? diff.files.find(row => row.fromPath === path && row.path !== path)?.path : undefined
}

function sameSave(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}
