import { join } from 'node:path'
import { statAt } from '../../base/files-and-folders.ts'
import { readJsonOr } from '../../base/json-file.ts'
import { pause } from '../../base/pause.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { DOT } from '../engine/vault-paths.ts'
import { changeCopy, readCopy } from './tag-copy.ts'
import type { TagCopy, TagIO } from './tag-records.ts'

const IDS_FILE = 'velloran-tag-ids'

/** Every file of the copy, read when called. */
export type LocalFiles = () => readonly string[] | Promise<readonly string[]>

/** Sees to it that the tagged files are kept where they lie now, which the vault need not be asked for. */
export async function placeKept(io: TagIO, files: LocalFiles): Promise<void> {
  const copy = readCopy(io.root)
  const placed = copy && (await placeHere(io, copy, files))
  await pause()
  if (placed !== copy) changeCopy(io.root, now => (now === copy ? placed : null))
}

/**
 * The copy of the tags with the places that the tagged files have here. They hold until this copy moves to another save
 * or the tags change. When the engine cannot tell them now, the last ones stay, and it is asked again the next time.
 */
export async function placeHere(io: TagIO, copy: TagCopy, files?: LocalFiles): Promise<TagCopy> {
  const revision = (await io.revision()) ?? ''
  if (copy.here.revision === revision && copy.here.version === copy.version) return copy
  try {
    const local = await placesOf(io, copy, revision, files)
    await pause()
    return { ...copy, here: { revision, version: copy.version, local: Object.fromEntries(local) } }
  } catch {
    return copy
  }
}

async function placesOf(io: TagIO, copy: TagCopy, revision: string, files?: LocalFiles): Promise<Map<string, string>> {
  const unplaced = new Set(copy.files.map(({ id }) => id))
  // The vault tells of a file whose last word was taken off by its id alone: its place is remembered.
  const local = new Map(Object.entries(copy.here.local).filter(([id]) => !unplaced.has(id)))
  if (copy.files.length > 0) {
    const ids = await io.fileIds(copy.files.map(({ path }) => path))
    for (const { id, path } of copy.files) {
      await pause()
      if (ids.get(path) === id && unplaced.delete(id)) local.set(id, path)
    }
  }
  if (unplaced.size > 0 && files) {
    for (const [path, id] of await knownIds(io, await files(), revision)) {
      // A file that was moved here keeps its tags.
      if (unplaced.delete(id)) local.set(id, path)
    }
  }
  return local
}

type KnownId = [path: string, mtimeMs: number, size: number, id: string, save: string]

/** The engine's ids of this copy's files; it is asked only for those that changed since it last was. */
async function knownIds(io: TagIO, paths: readonly string[], revision: string): Promise<Map<string, string>> {
  const file = join(io.root, DOT, IDS_FILE)
  const kept = new Map(entriesIn(readJsonOr<unknown>(file, null)).map(entry => [entry[0], entry]))
  const entries: KnownId[] = []
  const asked: KnownId[] = []
  for (const path of paths) {
    await pause()
    const found = statAt(join(io.root, path))
    if (!found) continue
    const mtimeMs = Math.floor(found.mtimeMs)
    const known = kept.get(path)
    const fits = known?.[1] === mtimeMs && known[2] === found.size && (known[3] !== '' || known[4] === revision)
    const entry: KnownId = fits ? known : [path, mtimeMs, found.size, '', revision]
    entries.push(entry)
    if (!fits) asked.push(entry)
  }
  const ids = await io.fileIds(asked.map(([path]) => path))
  for (const entry of asked) entry[3] = ids.get(entry[0]) ?? ''
  await pause()
  try {
    replaceFile(file, JSON.stringify({ v: 1, entries }), { flush: false })
  } catch {}
  return new Map(entries.flatMap(([path, , , id]) => (id === '' ? [] : [[path, id]])))
}

function entriesIn(kept: unknown): KnownId[] {
  const { v, entries } = (kept ?? {}) as { v?: unknown; entries?: unknown }
  return v === 1 && Array.isArray(entries) ? (entries.filter(Array.isArray) as KnownId[]) : []
}
