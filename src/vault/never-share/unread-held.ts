import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { savedPlace } from '../../base/stored-path.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { processLists, setProcessList } from './process-lists.ts'

/** Files that may hold a private key but could not be read are held out of the one save that met them. */
const UNREAD_HELD_DIR = 'unread-held'

/** Writes a save's list; an empty one removes it. */
export function setUnreadHeld(root: string, holdId: string, paths: readonly string[]): void {
  setProcessList(listsFolder(root), holdId, paths)
}

export function hasUnreadHeld(root: string, holdId: string): boolean {
  return existsSync(join(listsFolder(root), holdId))
}

/** What the saves of living processes hold out. The lists of processes that are gone are removed. */
export function unreadHeldOf(root: string): string[] {
  return processLists(listsFolder(root))
}

/** Lists of dead processes are removed: a link in a folder that somebody sent could have any folder emptied. */
function listsFolder(root: string): string {
  return savedPlace(root, `${QUARN_DIR}/${UNREAD_HELD_DIR}`)
}
