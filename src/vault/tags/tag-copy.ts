import { closeSync, openSync, readSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { readJsonOr } from '../../base/json-file.ts'
import { asFields, jsonOf } from '../../base/json-of.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { DOT } from '../engine/vault-paths.ts'
import type { TagCopy } from './tag-records.ts'

const SIDECAR = 'velloran-tags'

/** The last copy read of each project, as long as its file stays as it was. */
const read = new Map<string, { mark: string; copy: TagCopy | null }>()
/** The same for what a copy keeps of saves. */
const savesRead = new Map<string, { mark: string; saves: SavesKept | null }>()

export type SavesKept = Pick<TagCopy, 'saves' | 'colours'>

/** What follows the tags of saves in the file. In a text the quotes would stand behind backslashes. */
const FILES_BEGIN = ',"files":['
const CHUNK = 65_536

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
  const copy = copyIn(file)
  read.set(file, { mark, copy })
  return copy
}

/** The tags of a project's saves alone. Every history asks for them, and those of its files may be many times more. */
export function readSaves(root: string): SavesKept | null {
  const file = fileOf(root)
  const mark = markOf(file)
  if (mark === null) return null
  const whole = read.get(file)
  if (whole?.mark === mark) return whole.copy
  const known = savesRead.get(file)
  if (known?.mark === mark) return known.saves
  const saves = savesAtHead(file) ?? readCopy(root)
  savesRead.set(file, { mark, saves })
  return saves
}

function savesAtHead(file: string): SavesKept | null {
  const head = textBefore(file, FILES_BEGIN)
  const found = head === null ? null : asFields(jsonOf(`${head}}`))
  return found?.v === 1 && Array.isArray(found.saves) ? (found as SavesKept) : null
}

function textBefore(file: string, mark: string): string | null {
  let open: number | undefined
  try {
    open = openSync(file, 'r')
    let text = Buffer.alloc(0)
    for (;;) {
      const chunk = Buffer.alloc(CHUNK)
      const size = readSync(open, chunk)
      if (size === 0) return null
      const searched = Math.max(0, text.length - mark.length)
      text = Buffer.concat([text, chunk.subarray(0, size)])
      const at = text.indexOf(mark, searched)
      if (at >= 0) return text.toString('utf8', 0, at)
    }
  } catch {
    return null
  } finally {
    if (open !== undefined) closeSync(open)
  }
}

/**
 * Changes the kept tags while no other process does. What the change answers is written; null leaves them as they are.
 */
export function changeCopy(root: string, change: (now: TagCopy | null) => TagCopy | null): void {
  const file = fileOf(root)
  withFileLock(file, () => {
    const copy = change(readCopy(root))
    if (!copy) return
    replaceFile(file, textOf(copy), { flush: false })
    // Nobody replaces it while the lock is held, so this is what a read would give.
    read.set(file, { mark: markOf(file) ?? '', copy })
  })
}

/** Drops what this process remembers of a project that is removed: its tags may be tens of megabytes. */
export function forgetCopy(root: string): void {
  read.delete(fileOf(root))
  savesRead.delete(fileOf(root))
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

function fileOf(root: string): string {
  return join(resolve(root), DOT, SIDECAR)
}

function markOf(file: string): string | null {
  const found = statSync(file, { throwIfNoEntry: false })
  return found ? `${found.mtimeMs}:${found.size}:${found.ino}` : null
}

/** Of many thousand files and their places most stay as they were, and so do their texts. */
function textOf({ v, etag, version, fetchedAt, saves, colours, files, here, ...rest }: TagCopy): string {
  const { local, ...place } = here
  const first = fieldsText({ v, etag, version, fetchedAt, saves, colours })
  const kept = `${FILES_BEGIN}${files.map(keptText).join()}]`
  return `{${first}${kept},${fieldsText(rest)},"here":{${fieldsText(place)},"local":${keptText(local)}}}`
}

const fieldsText = (fields: object) => JSON.stringify(fields).slice(1, -1)

const texts = new WeakMap<object, string>()

function keptText(value: object): string {
  let text = texts.get(value)
  if (text === undefined) texts.set(value, (text = JSON.stringify(value)))
  return text
}

function copyIn(file: string): TagCopy | null {
  const found = readJsonOr<Partial<TagCopy> | null>(file, null)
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
