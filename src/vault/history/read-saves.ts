import { basename } from 'node:path'
import { kelm, kelmStream } from '../engine/kelm.ts'
import { isPublished } from '../projects/projects-file.ts'
import { vaultReachable } from '../projects/wait-for-cloud.ts'
import { parseHistoryJson, type SaveRow, saveReader } from './save-row.ts'

export type SavesAsked = {
  count: number
  /** Begins at this save (an id or a number) in place of the one the working files are on. */
  revision?: string | number
  /** Only the saves made on this branch, from its newest. */
  branch?: string
  /** The vault's own list of the copy's branch. */
  remote?: boolean
}

type SavesRead = { ok: boolean; rows: SaveRow[]; out: string }

/** A longer read is streamed: a one-shot run ends at 8 MiB of output, and costs more to take apart. */
const STREAM_FROM = 100

/** One history read of the engine, newest first. A run that failed after listing saves still gives those. */
export async function readSaves(
  root: string,
  asked: SavesAsked,
  run: { offline: boolean; timeoutMs?: number },
): Promise<SavesRead> {
  const args = ['--json', ...(asked.remote ? ['--remote'] : []), 'history', String(asked.count)]
  if (asked.branch !== undefined) args.push('--branch', asked.branch, '--only-branch')
  if (asked.revision !== undefined) args.push('--revision', String(asked.revision))
  if (asked.count < STREAM_FROM) {
    const { ok, out } = await kelm(root, args, run)
    return { ok, out, rows: parseHistoryJson(out, root) }
  }
  const reader = saveReader(root, basename(root))
  const { ok, out } = await kelmStream(root, args, {
    offline: run.offline,
    ceilingMs: run.timeoutMs,
    onLine: line => reader.take(line),
    viaResident: true,
  })
  return { ok, out, rows: reader.end() }
}

/** The same from this copy, or from the vault when the copy lists none. */
export async function readSavesHereFirst(root: string, asked: SavesAsked): Promise<SavesRead> {
  const here = await readSaves(root, asked, { offline: true })
  return here.rows.length === 0 && (await canAskVault(root)) ? readSaves(root, asked, { offline: false }) : here
}

/** Whether the vault can be asked for what this copy lacks. */
export async function canAskVault(root: string): Promise<boolean> {
  return isPublished(root) && (await vaultReachable(root))
}
