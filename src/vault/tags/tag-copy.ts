import { readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { DOT } from '../engine/vault-paths.ts'
import type { TagCopy } from './tag-records.ts'

export const SIDECAR = 'velloran-tags'

/** The last copy read of each project, as long as its file stays as it was. */
const read = new Map<string, { mark: string; copy: TagCopy | null }>()

/** The tags kept in a project, or null when it has none that can be read. An unchanged file gives the same object. */
export function readCopy(root: string): TagCopy | null {
  const file = fileOf(root)
  const mark = markOf(file)
  if (mark === null) {
    read.delete(file)
    return null
  }
  const known = read.get(file)
  if (known?.mark === mark) return known.copy
  const copy = copyIn(textOf(file))
  read.set(file, { mark, copy })
  return copy
}

/**
 * Changes the kept tags while no other process does. What the change answers is written; null leaves them as they are.
 */
export function changeCopy(root: string, change: (now: TagCopy | null) => TagCopy | null): void {
  const file = fileOf(root)
  withFileLock(file, () => {
    const copy = change(readCopy(root))
    if (!copy) return
    replaceFile(file, JSON.stringify(copy))
    // Nobody replaces it while the lock is held, so this is what a read would give.
    read.set(file, { mark: markOf(file) ?? '', copy })
  })
}

export function emptyCopy(): TagCopy {
  return {
    v: 1,
    etag: null,
    version: 0,
    fetchedAt: 0,
    files: [],
    folders: [],
    saves: [],
    colours: { tag: {}, parent: {} },
    here: { revision: '', version: 0, local: {} },
  }
}

/** Whether the project's tags were ever read or written here. */
export function sidecarExists(root: string): boolean {
  return markOf(fileOf(root)) !== null
}

function fileOf(root: string): string {
  return join(resolve(root), DOT, SIDECAR)
}

function markOf(file: string): string | null {
  const found = statSync(file, { throwIfNoEntry: false })
  return found ? `${found.mtimeMs}:${found.size}:${found.ino}` : null
}

function textOf(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

function copyIn(text: string): TagCopy | null {
  let found: Partial<TagCopy> | null
  try {
    found = JSON.parse(text) as Partial<TagCopy> | null
  } catch {
    return null
  }
  if (found?.v !== 1 || !Array.isArray(found.files) || !Array.isArray(found.folders)) return null
  const { saves, colours, here } = found
  return {
    ...emptyCopy(),
    ...found,
    saves: Array.isArray(saves) ? saves : [],
    colours: { tag: colours?.tag ?? {}, parent: colours?.parent ?? {} },
    here: { revision: here?.revision ?? '', version: here?.version ?? -1, local: here?.local ?? {} },
  }
}

export function resetForTests(): void {
  read.clear()
}
