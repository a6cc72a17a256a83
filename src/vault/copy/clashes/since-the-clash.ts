import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { nameOfAuthor } from '../../../base/author-line.ts'
import { sameBytes } from '../../../base/file-sha256.ts'
import { type FileHistoryEntry, fileHistoryPageQuiet } from '../../history/files-at-saves/file-history.ts'
import { readPosition } from '../../history/position.ts'
import { makerOf } from '../../history/save-maker.ts'
import { savesApart } from '../../history/saves-apart.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { fileAt, keptTo } from '../files/file-at.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import type { KeptVersion, PathSince } from './beside/superposition-record.ts'

/** What became of a file that is missing here; nothing for one that a side of the clash had deleted anyway. */
export async function sinceOf(root: string, path: string, kept: KeptVersion): Promise<PathSince | null> {
  if (kept.deleted || existsSync(join(root, path))) return null
  return goneSince(root, path, kept.save).catch(() => null)
}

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

/** A save that changed a file after its clash. */
export type LaterSave = { number: number; signature: string; message: string; by: string }

/**
 * The saves that changed a file after its clash, newest first, whichever line they came by. What led to the other
 * `sides` of the clash is no later change. Null when the file stands as it did then; empty when it changed but the clash
 * is too far back to list them.
 */
export async function laterSavesOf(
  root: string,
  path: string,
  clashSave: string,
  sides: { save: string }[] = [],
): Promise<LaterSave[] | null> {
  if (!(await changedSince(root, path, clashSave))) return null
  const entries = await newestEntries(root, path, LATER_LOOK, true)
  let later = entries
  for (const side of [clashSave, ...sides.map(({ save }) => save)]) {
    const since = await savesSince(root, side)
    if (since) later = later.filter(entry => since.has(entry.signature))
    else if (side === clashSave) return []
  }
  return later.map(({ version, signature, message, author }) => {
    return { number: version, signature, message, by: nameOfAuthor(author) }
  })
}

const GONE_LOOK = 20

const LATER_LOOK = 200

/** What leads to the copy's save and not to this one. */
async function savesSince(root: string, save: string): Promise<Set<string> | null> {
  const position = await readPosition(root)
  const apart = position && (await savesApart(root, position.revision, save.toLowerCase(), { localOnly: true }))
  return apart && new Set(apart.one.map(({ signature }) => signature))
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

async function newestEntries(root: string, path: string, limit: number, merged = false): Promise<FileHistoryEntry[]> {
  const asked = { limit, gone: true, local: true, merged }
  return (await fileHistoryPageQuiet(root, path, asked).catch(() => undefined))?.entries ?? []
}

/** Where a file went between two saves, or nothing when it was deleted. */
async function placeAfter(root: string, path: string, from: string, to: string): Promise<string | undefined> {
  const diff = await versionDiffQuiet(root, from, to)
  return diff.ok ? diff.files.find(row => row.fromPath === path && row.path !== path)?.path : undefined
}

function sameSave(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}
