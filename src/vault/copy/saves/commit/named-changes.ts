import { isAbsolute, resolve, sep } from 'node:path'
import { inSteps, pause } from '../../../../base/pause.ts'
import type { Unsavable } from '../../../engine/output/unsavable.ts'
import { type ChangedFile, projectStatusQuiet } from '../../../history/project-status.ts'

/** The paths selected in each project folder, and the names that select nothing. */
type SelectedChanges = { byRoot: Map<string, string[]>; unknown: string[] }

type NamedChanges =
  | ({ ok: true; unsavable: Unsavable[] } & SelectedChanges)
  | { ok: false; byRoot: Map<string, string[]>; unknown: []; error: string }

/** The changed files of a project that a person's names select. */
export async function namedChanges(root: string, names: readonly string[]): Promise<NamedChanges> {
  const status = await projectStatusQuiet(root)
  if (status.ok) {
    const { unsavable, files, neverShare } = status
    // The never-share list is among the changes of whoever names it.
    const isNamed = neverShare && names.some(name => nameKey(name).endsWith(nameKey(neverShare.rel)))
    return { ok: true, unsavable, ...(await selectChanges(isNamed ? [...files, neverShare] : files, names)) }
  }
  return { ok: false, byRoot: new Map(), unknown: [], error: status.error || 'could not read what changed' }
}

/** A name is a file, a folder, a glob, an absolute path, or "*" for all. Letter case is ignored. */
export async function selectChanges(
  changes: readonly ChangedFile[],
  names: readonly string[],
): Promise<SelectedChanges> {
  const files: KeyedFile[] = []
  const byKey = new Map<string, KeyedFile[]>()
  await inSteps(changes, change => {
    const file = { ...change, key: nameKey(change.rel) }
    files.push(file)
    const alike = byKey.get(file.key)
    if (alike) alike.push(file)
    else byKey.set(file.key, [file])
  })
  const byRoot = new Map<string, string[]>()
  const unknown: string[] = []
  for (const name of names) {
    if (name.trim() === '') continue
    await pause()
    const selected = selectedBy(name, files, byKey)
    if (selected.length === 0) unknown.push(name)
    await inSteps(selected, file => {
      const paths = byRoot.get(file.root) ?? []
      byRoot.set(file.root, paths)
      paths.push(file.rel)
    })
  }
  return { byRoot, unknown }
}

type KeyedFile = ChangedFile & { key: string }

function selectedBy(
  given: string,
  files: readonly KeyedFile[],
  byKey: ReadonlyMap<string, KeyedFile[]>,
): readonly KeyedFile[] {
  const name = given.trim()
  if (isAbsolute(name)) return atOrBelow(resolve(name).toLowerCase(), files)
  const key = nameKey(name)
  if (name === '*' || key === '') return files
  // A file's own path selects it, also one such as "pages/[id].tsx" that reads as a glob.
  const alike = byKey.get(nameKey(given)) ?? byKey.get(key)
  const exact = alike?.filter(file => file.rel === name)
  if (alike) return exact?.length ? exact : alike
  const glob = /[*?[]/.test(name) ? globRegex(key) : undefined
  const matching = glob ? files.filter(file => glob.test(file.key)) : []
  return matching.length > 0 ? matching : files.filter(file => file.key.startsWith(`${key}/`))
}

function atOrBelow(place: string, files: readonly KeyedFile[]): KeyedFile[] {
  return files.filter(file => {
    const path = resolve(file.path).toLowerCase()
    return path === place || path.startsWith(place + sep)
  })
}

/** A name or path as names are compared: in lower case, without empty and "." parts. */
export function nameKey(path: string): string {
  return path
    .split(/[/\\]+/)
    .filter(part => part !== '' && part !== '.')
    .join('/')
    .toLowerCase()
}

/** An expression that matches a whole project path; nothing when the pattern is none (as "[z-a]" is). */
export function globRegex(pattern: string): RegExp | undefined {
  const source = pattern.replace(/\*\*\/|\*\*|\*|\?|\[[^\]]*\]|[.+^${}()|\\[\]]/g, piece => {
    if (piece === '**/') return '(?:.*/)?'
    if (piece === '**') return '.*'
    if (piece === '*') return '[^/]*'
    if (piece === '?') return '[^/]'
    return piece.length > 1 ? piece : `\\${piece}`
  })
  try {
    return new RegExp(`^${source}$`, 's')
  } catch {
    return undefined
  }
}
