import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { recordedPidAlive } from '../../base/process-alive.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { QUARN_DIR } from '../rules/never-share-rules.ts'

/**
 * Files that may hold a private key but could not be read are held out of the one save that met them. Each save in
 * progress has a list of its own, named by its hold id: its process's id, "-", and a random part.
 */
const UNREAD_HELD_DIR = 'unread-held'

/** Writes a save's list; an empty one removes it. */
export function setUnreadHeld(root: string, holdId: string, paths: readonly string[]): void {
  const file = join(listsFolder(root), holdId)
  if (paths.length === 0) {
    rmSync(file, { force: true })
    return
  }
  mkdirSync(listsFolder(root), { recursive: true })
  replaceFile(file, JSON.stringify(paths))
}

export function hasUnreadHeld(root: string, holdId: string): boolean {
  return existsSync(join(listsFolder(root), holdId))
}

/** What the saves of living processes hold out. The lists of processes that are gone are removed. */
export function unreadHeldOf(root: string): string[] {
  return listsIn(root).flatMap(name => {
    const file = join(listsFolder(root), name)
    if (belongsToLiveSave(file, name)) return pathsIn(file)
    rmSync(file, { force: true, recursive: true })
    return []
  })
}

function listsIn(root: string): string[] {
  try {
    return readdirSync(listsFolder(root))
  } catch {
    return []
  }
}

function belongsToLiveSave(file: string, name: string): boolean {
  const pid = Number(name.split('-')[0])
  const writtenAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs
  return Number.isInteger(pid) && pid > 0 && writtenAt !== undefined && recordedPidAlive(pid, writtenAt)
}

function pathsIn(file: string): string[] {
  try {
    const paths: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return Array.isArray(paths) ? paths.filter(path => typeof path === 'string' && path !== '') : []
  } catch {
    return []
  }
}

function listsFolder(root: string): string {
  return join(root, QUARN_DIR, UNREAD_HELD_DIR)
}
