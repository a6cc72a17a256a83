import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { noteSuggested } from '../app/ask-before-changing.ts'
import { eventList } from '../base/event-list.ts'
import { isFolder } from '../base/files-and-folders.ts'
import { whenPageHears } from './main-window.ts'

export const OPEN_PATH_FLAG = '--open-path='

type OpenPath = { path: string; isDir: boolean }
let pendingOpenPath: OpenPath | null = null

/** The page can come for a path with `takeOpenPath`. */
export const openPathReady = eventList<[]>()

/** Has the page open a file or folder that somebody named outside of it. */
export async function deliverOpenPath(path: string): Promise<void> {
  if (!existsSync(path)) return console.warn(`[open-path] not on disk: ${path}`)
  pendingOpenPath = { path: resolve(path), isDir: isFolder(path) }
  noteSuggested(path)
  await whenPageHears(openPathReady.tell)
}

/** The path that was named last, once. */
export function takeOpenPath(): OpenPath | null {
  const taken = pendingOpenPath
  pendingOpenPath = null
  return taken
}

/** The path that a program was started with, or null. */
export function openPathFromArgv(words: string[]): string | null {
  const word = words.find(word => word.toLowerCase().startsWith(OPEN_PATH_FLAG))
  const path = word?.slice(OPEN_PATH_FLAG.length).replaceAll('"', '').trim()
  if (!path) return null
  return /^[a-z]:$/i.test(path) ? `${path}\\` : path
}

/** The same words with that path in full: a later start hands them to the first, which may stand in another folder. */
export function withFullPath(words: string[]): string[] {
  return words.map(word => {
    const path = openPathFromArgv([word])
    return path ? OPEN_PATH_FLAG + resolve(path) : word
  })
}
