import { type FolderEntry, velloran } from '../bridge.ts'
import { insideOf, onDisk } from '../paths.ts'
import { asCounted } from '../sort-and-find-names.ts'
import { current } from './projects.ts'

/** A file or folder of the project, by its path inside; one that is far lies only in the cloud. */
export type Entry = Pick<FolderEntry, 'name' | 'isDir' | 'size' | 'mtime'> & { inside: string; isFar?: boolean }

/** So many are told at once. */
const MOST = 5000
/** For each part the whole folder is read and sorted. */
const PART = 20_000

const OWN = new Set(['.quarn', '.velloran', '.kelm', '.quarnignore', '.kelmignore', '.velloran.json'])

type Listed = { folder: string; entries: Entry[]; isCut: boolean; isGone?: boolean }

/** What lies in a folder here. One that only the cloud has shows what is there. */
export async function entriesOf(root: string, folder: string): Promise<Listed> {
  const disk = await velloran.browseDir(onDisk(root, folder), MOST, {})
  if (disk.error) {
    const far = await farIn(root, folder)
    if (far.entries.length > 0) return far
    const isGone = !(await velloran.statFile(onDisk(root, folder))) && (await velloran.statFile(root)) !== null
    if (!isGone) throw new Error(disk.error)
    return { folder, entries: [], isCut: false, isGone }
  }
  const entries = disk.entries
    .filter(({ name }) => !OWN.has(name))
    .map(entry => ({ ...entry, inside: insideOf(root, entry.path) ?? entry.name }))
  return { folder, entries, isCut: disk.truncated }
}

/** What only the cloud has of a folder. It may be long in answering, and nobody waits for it to see the others. */
export async function farIn(root: string, folder: string): Promise<Listed> {
  const isSent = current.peek()?.vaultAt !== undefined
  const saved = isSent ? await velloran.vaultSaveFolder(root, folder).catch(() => undefined) : undefined
  if (isSent && !saved?.ok && folder === '') return { folder, entries: await switchedOff(root), isCut: false }
  const entries = (saved?.ok ? saved.entries : [])
    .filter(entry => !entry.here && !OWN.has(entry.name))
    .map(({ name, rel, isDir, size: bytes }) => ({ name, inside: rel, isDir, size: bytes, isFar: true }))
  return { folder, entries, isCut: false }
}

/** The folders that this computer leaves out, which it knows also while the cloud is silent. */
async function switchedOff(root: string): Promise<Entry[]> {
  const { entries } = await velloran.vaultViewRulesOf(root)
  const off = entries.filter(({ inView, line }) => !inView && /^\/[^./*?[{][^/*?[{]*\/$/.test(line))
  return off.map(({ path }) => ({ name: path, inside: path, isDir: true, isFar: true }))
}

/** What a very large folder holds beyond the first ones, asked for in parts, so that nothing else has to wait. */
export async function restOf(root: string, { folder }: Listed): Promise<Listed> {
  const entries: Entry[] = []
  for (let [at, total] = [0, 1]; at < total; at += PART) {
    const part = await velloran.listDir(onDisk(root, folder), at, PART)
    entries.push(...part.entries.map(entry => ({ ...entry, inside: insideOf(root, entry.path) ?? entry.name })))
    total = part.totalChildren
  }
  return { folder, entries, isCut: false }
}

/** The folders first. While a folder is read again, its rest is as it was before. */
export function inOneList({ folder, entries }: Listed, ...rest: (Listed | undefined)[]): Entry[] {
  const all = new Map(entries.map(entry => [entry.inside, entry]))
  for (const entry of rest.flatMap(part => (part?.folder === folder ? part.entries : []))) {
    if (!OWN.has(entry.name) && !all.has(entry.inside)) all.set(entry.inside, entry)
  }
  const sorted = asCounted([...all.values()], ({ name }) => name)
  return [...sorted.filter(({ isDir }) => isDir), ...sorted.filter(({ isDir }) => !isDir)]
}
