import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { isRecent } from '../../base/recent.ts'
import { SKIP_DIRS } from '../matching/where-to-search.ts'
import { locate } from './locate.ts'
import { toolLines } from './tool-lines.ts'

const REFRESH_COOLDOWN_MS = 30_000

let maintainOwnIndex = false
let refreshedAt = 0
let refreshing: Promise<boolean> | undefined

/** Whether this process keeps an index of the person's home folder. Only Linux has one; macOS keeps its own. */
export function setMaintainOwnIndex(on: boolean): void {
  maintainOwnIndex = on
}

/** The index to ask; nothing where none is kept here or none is built yet, which then begins. */
export function ownIndex(): string | undefined {
  if (!maintainOwnIndex) return undefined
  if (existsSync(indexFile())) return indexFile()
  void refreshUserFileIndex()
  return undefined
}

/** Builds the index anew, at most every 30 s unless forced, and answers whether that succeeded. */
export async function refreshUserFileIndex(force = false): Promise<boolean> {
  if (process.platform !== 'linux' || !maintainOwnIndex) return false
  if (refreshing) return refreshing
  if (!force && isRecent(refreshedAt, REFRESH_COOLDOWN_MS)) return false
  refreshing = build(indexFile()).catch(() => false)
  try {
    return await refreshing
  } finally {
    refreshing = undefined
    refreshedAt = Date.now()
  }
}

async function build(file: string): Promise<boolean> {
  mkdirSync(dirname(file), { recursive: true })
  // Folders that no search shows would fill the few rows that are read of an answer.
  const where = ['--database-root', homedir(), '--prune-bind-mounts', 'no', '--add-prunenames', SKIP_DIRS.join(' ')]
  const args = ['--require-visibility', '0', '--output', file, ...where]
  const built = await toolLines('updatedb', args, { most: Number.POSITIVE_INFINITY, limitMs: 120_000 })
  if (!built.ok) return false
  // Where the system's settings leave the home out, say because it lies on a network, the index is empty.
  const any = await locate('plocate', { words: [''], fits: () => true, most: 1 }, file)
  if (any?.length) return true
  rmSync(file, { force: true })
  return false
}

const indexFile = () => join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'velloran', 'locate.db')

export function resetForTests(): void {
  maintainOwnIndex = false
  refreshedAt = 0
  refreshing = undefined
}
