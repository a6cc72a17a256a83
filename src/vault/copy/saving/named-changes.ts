import { isAbsolute, resolve, sep } from 'node:path'
import { type ChangedFile, projectStatusQuiet } from '../../history/project-status.ts'
import { globRegex } from './glob.ts'

export type NamedChanges =
  | { ok: true; byRoot: Map<string, string[]>; unknown: string[] }
  | { ok: false; byRoot: Map<string, string[]>; unknown: []; error: string }

/**
 * The changed files that a person's names select: a file, a folder, a glob, an absolute path, or "*" for all. Letter
 * case is ignored. `unknown` lists the names that select nothing.
 */
export async function namedChanges(root: string, names: readonly string[]): Promise<NamedChanges> {
  const status = await projectStatusQuiet(root)
  if (!status.ok)
    return { ok: false, byRoot: new Map(), unknown: [], error: status.error || 'could not read what changed' }
  const files = status.files.map(file => ({ ...file, key: nameKey(file.rel) }))
  const byRoot = new Map<string, string[]>()
  const unknown: string[] = []
  for (const name of names) {
    if (name.trim() === '') continue
    const selected = selectedBy(name.trim(), files)
    if (selected.length === 0) unknown.push(name)
    for (const file of selected) {
      const paths = byRoot.get(file.root) ?? []
      byRoot.set(file.root, paths)
      paths.push(file.rel)
    }
  }
  return { ok: true, byRoot, unknown }
}

/** A name or path as names are compared: whole parts, in lower case. */
export function nameKey(path: string): string {
  return plainName(path).toLowerCase()
}

/** A name without empty and "." parts. */
export function plainName(path: string): string {
  return path
    .split(/[/\\]+/)
    .filter(part => part !== '' && part !== '.')
    .join('/')
}

type KeyedFile = ChangedFile & { key: string }

function selectedBy(name: string, files: readonly KeyedFile[]): readonly KeyedFile[] {
  if (isAbsolute(name)) return atOrBelow(resolve(name).toLowerCase(), files)
  const key = nameKey(name)
  if (name === '*' || key === '') return files
  if (/[*?[]/.test(name)) {
    const glob = globRegex(key)
    return glob ? files.filter(file => glob.test(file.key)) : []
  }
  const exact = files.filter(file => file.key === key)
  return exact.length > 0 ? exact : files.filter(file => file.key.startsWith(`${key}/`))
}

function atOrBelow(place: string, files: readonly KeyedFile[]): KeyedFile[] {
  return files.filter(file => {
    const path = resolve(file.path).toLowerCase()
    return path === place || path.startsWith(place + sep)
  })
}
