export const BUNDLE_MAGIC = 'VELLORAN-BUNDLE/1\n'

export type BundleEntry = { path: string; size: number; sha256: string }

export type BundleBranch = { name: string; id: string; head: number; revision: string; saves: number }

export type BundleManifest = {
  v: 1
  project: { id: string; name: string }
  branches: BundleBranch[]
  saves: number
  since: number | null
  history: 'full'
  createdAt: string
  entries: BundleEntry[]
  bytes: number
}

/** Every regular file below a folder, sorted by its path relative to it. */
export async function walkFiles(
  _folder: string,
  _skip: (rel: string) => boolean,
): Promise<{ abs: string; rel: string }[]> {
  throw new Error('not built')
}

export async function hashFile(_file: string): Promise<{ size: number; sha256: string }> {
  throw new Error('not built')
}

export async function writeBundle(
  _out: string,
  _manifest: BundleManifest,
  _fileOf: (entryPath: string) => string,
  _partSize?: number,
): Promise<string[]> {
  throw new Error('not built')
}

export async function bundleParts(_path: string): Promise<string[]> {
  throw new Error('not built')
}

export async function openBundle(
  _path: string,
): Promise<{ manifest: BundleManifest; reader: PartReader; parts: string[] }> {
  throw new Error('not built')
}

export function entryPathOk(_path: string): boolean {
  throw new Error('not built')
}

export async function readEntries(
  _path: string,
  _extractTo?: string,
): Promise<{ manifest: BundleManifest; bad: string[]; parts: string[] }> {
  throw new Error('not built')
}

export class PartReader {
  readonly parts: readonly string[]
  constructor(parts: readonly string[]) {
    this.parts = parts
  }
  async close(): Promise<void> {
    throw new Error('not built')
  }
}
