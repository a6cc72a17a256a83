import { mkdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from '../../base/folder-entries.ts'
import { readJsonOr } from '../../base/json-file.ts'
import { textsIn } from '../../base/json-of.ts'
import { recordedPidAlive } from '../../base/process-alive.ts'
import { replaceFile } from '../../base/replace-file.ts'

/**
 * Writes what a running operation notes for others, in a folder with one list for each. The operation's id is its
 * process's id, "-", and a random part. An empty list is no file.
 */
export function setProcessList(folder: string, id: string, texts: readonly string[]): void {
  const file = join(folder, id)
  if (texts.length === 0) {
    rmSync(file, { force: true })
    return
  }
  mkdirSync(folder, { recursive: true })
  replaceFile(file, JSON.stringify(texts), { flush: false })
}

/** What living processes have noted. A list whose process is gone is removed, unless `takeUp` answers false for it. */
export function processLists(folder: string, takeUp: (texts: string[]) => boolean = () => true): string[] {
  return entriesOf(folder).flatMap(({ name }) => {
    const file = join(folder, name)
    const texts = textsIn(readJsonOr<unknown>(file, null)).filter(Boolean)
    if (belongsToLiveProcess(file, name)) return texts
    if (takeUp(texts)) rmSync(file, { force: true, recursive: true })
    return []
  })
}

function belongsToLiveProcess(file: string, name: string): boolean {
  const pid = Number(name.split('-')[0])
  const writtenAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs
  return Number.isInteger(pid) && pid > 0 && writtenAt !== undefined && recordedPidAlive(pid, writtenAt)
}
