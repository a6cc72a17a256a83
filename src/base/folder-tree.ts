import { join } from 'node:path'
import { entriesOf, fileSize } from './files-and-folders.ts'

const MAX_ENTRIES = 4000
const MAX_DEPTH = 8
/** Folders in which nothing is a person's work: a system's own, what is installed, what is built. */
export const NO_WORK_FOLDERS = [
  '.quarn',
  '.git',
  'node_modules',
  '.zig-cache',
  'zig-out',
  '.next',
  '.claude',
  'dist',
  'build',
  'release',
  'out',
  'target',
  '__pycache__',
  '.venv',
]
const SKIPPED = new Set([...NO_WORK_FOLDERS, '.quarnignore', '.velloran.json'])

type TreeFolder = { n: string; c: TreeEntry[] }
type TreeFile = { n: string; s: number }
type TreeEntry = TreeFolder | TreeFile
export type FolderTree = { entries: TreeEntry[]; truncated: boolean }

/** A bounded listing of a project's folder: folders first, then files, each by name. */
export function buildTree(root: string): FolderTree {
  let count = 0
  let truncated = false

  const walk = (folder: string, depth: number): TreeEntry[] => {
    if (depth > MAX_DEPTH || count >= MAX_ENTRIES) {
      truncated = true
      return []
    }
    const folders: TreeFolder[] = []
    const files: TreeFile[] = []
    for (const entry of entriesOf(folder)) {
      if (SKIPPED.has(entry.name)) continue
      if (count >= MAX_ENTRIES) {
        truncated = true
        break
      }
      count++
      const path = join(folder, entry.name)
      if (entry.isDirectory()) folders.push({ n: entry.name, c: walk(path, depth + 1) })
      else if (entry.isFile()) files.push({ n: entry.name, s: fileSize(path) })
    }
    return [...folders.sort(byName), ...files.sort(byName)]
  }

  return { entries: walk(root, 0), truncated }
}

function byName(a: TreeEntry, b: TreeEntry): number {
  return a.n.localeCompare(b.n)
}
