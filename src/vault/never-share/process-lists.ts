import { existsSync, mkdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from '../../base/files-and-folders.ts'
import { readJsonOr } from '../../base/json-file.ts'
import { textsIn } from '../../base/json-of.ts'
import { recordedPidAlive } from '../../base/process-alive.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { savedPlace } from '../../base/stored-path.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'

/** What is noted in a copy: files that a save holds out, as they could not be read, and rules that a move may rewind. */
type Kind = 'unread-held' | 'velloran-moving-rules'

/**
 * Writes what a running operation notes for others, in a folder with one list for each. The operation's id is its
 * process's id, "-", and a random part. An empty list is no file.
 */
export function setProcessList(root: string, kind: Kind, id: string, texts: readonly string[]): void {
  const folder = listsFolder(root, kind)
  const file = join(folder, id)
  if (texts.length === 0) {
    rmSync(file, { force: true })
    return
  }
  mkdirSync(folder, { recursive: true })
  replaceFile(file, JSON.stringify(texts), { flush: false })
}

/** What living processes have noted. A list whose process is gone is removed, unless `takeUp` answers false for it. */
export function processLists(root: string, kind: Kind, takeUp: (texts: string[]) => boolean = () => true): string[] {
  const folder = listsFolder(root, kind)
  return entriesOf(folder).flatMap(({ name }) => {
    const file = join(folder, name)
    const texts = textsIn(readJsonOr<unknown>(file, null)).filter(Boolean)
    if (belongsToLiveProcess(file, name)) return texts
    if (takeUp(texts)) rmSync(file, { force: true, recursive: true })
    return []
  })
}

export function hasProcessList(root: string, kind: Kind, id: string): boolean {
  return existsSync(join(listsFolder(root, kind), id))
}

/** Lists of dead processes are removed: a link in a folder that somebody sent could have any folder emptied. */
function listsFolder(root: string, kind: Kind): string {
  return savedPlace(root, `${QUARN_DIR}/${kind}`)
}

function belongsToLiveProcess(file: string, name: string): boolean {
  const pid = Number(name.split('-')[0])
  const writtenAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs
  return Number.isInteger(pid) && pid > 0 && writtenAt !== undefined && recordedPidAlive(pid, writtenAt)
}
