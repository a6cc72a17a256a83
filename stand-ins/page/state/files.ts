import { type FolderEntry, velloran } from '../bridge.ts'
import { insideOf, onDisk } from '../paths.ts'
import { asCounted } from '../sort-and-find-names.ts'
import { current } from './projects.ts'

/** A file or folder of the project, by its path inside; one that is far lies only in the cloud. */
export type Entry = Pick<FolderEntry, 'name' | 'isDir' | 'size' | 'mtime'> & { inside: string; isFar?: boolean }

/** So many are told at once. */
const MOST = 5000

const OWN = new Set(['.quarn', '.velloran', '.kelm', '.quarnignore', '.kelmignore', '.velloran.json'])

type Listed = { folder: string; entries: Entry[]; isCut: boolean }

/** What lies in a folder here, and what only the cloud has of it. */
export async function entriesOf(root: string, folder: string): Promise<Listed> {
  const [disk, saved] = await Promise.all([
    velloran.browseDir(onDisk(root, folder), MOST, {}),
    current.peek()?.vaultAt ? velloran.vaultSaveFolder(root, folder).catch(() => undefined) : undefined,
  ])
  if (disk.error && !saved?.ok) throw new Error(disk.error)
  const here = disk.entries
    .filter(({ name }) => !OWN.has(name))
    .map(entry => ({ ...entry, inside: insideOf(root, entry.path) ?? entry.name }))
  const far = saved?.ok
    ? saved.entries
        .filter(entry => !entry.here && !OWN.has(entry.name))
        .map(({ name, rel, isDir, size: bytes }) => ({ name, inside: rel, isDir, size: bytes, isFar: true }))
    : []
  return { folder, entries: [...here, ...far], isCut: disk.truncated }
}

/** What a very large folder holds beyond the first ones, asked for in parts, so that nothing else has to wait. */
export async function restOf(root: string, { folder }: Listed): Promise<Listed> {
  const entries: Entry[] = []
  for (let [at, total] = [0, 1]; at < total; at += MOST) {
    const part = await velloran.listDir(onDisk(root, folder), at, MOST)
    entries.push(...part.entries.map(entry => ({ ...entry, inside: insideOf(root, entry.path) ?? entry.name })))
    total = part.totalChildren
  }
  return { folder, entries, isCut: false }
}

/** The folders first. While a folder is read again, its rest is as it was before. */
export function inOneList({ folder, entries }: Listed, rest: Listed | undefined): Entry[] {
  const told = new Set(entries.map(({ inside }) => inside))
  const others = rest?.folder === folder ? rest.entries : []
  const all = [...entries, ...others.filter(({ name, inside }) => !OWN.has(name) && !told.has(inside))]
  const sorted = asCounted(all, ({ name }) => name)
  return [...sorted.filter(({ isDir }) => isDir), ...sorted.filter(({ isDir }) => !isDir)]
}
