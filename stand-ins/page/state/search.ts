import { signal } from '@preact/signals'
import { type Found, frame, type Save, velloran } from '../bridge.ts'
import { isPdf, isPicture, isProse } from '../file-kinds.ts'
import { insideOf, nameOf, onDisk } from '../paths.ts'
import { has } from '../sort-and-find-names.ts'
import { inTurn } from './in-turn.ts'
import { project } from './place.ts'
import { projects } from './projects.ts'
import { timeOf } from './time-line.ts'

/** What is looked for, in which places, and of which kind. */
export const text = signal('')
export const where = signal('all')
export const what = signal('all')

export const KINDS = [
  { way: 'all', label: 'Everything' },
  { way: 'image', label: 'Pictures' },
  { way: 'document', label: 'Texts' },
]

/** So many of each kind are shown; more are found, since some of them lie elsewhere. */
export const SHOWN = 60
const MOST = 200
const MOST_LINES = 60
const SAVED_MOST = 60
const SAVES_LOOKED_AT = 5000
/** Each letter would start a search in every project, and the last one would wait for all of them. */
const TYPING_MS = 150

/** Lines are those of texts. */
type Finds = { files: Found[]; lines: { path: string; line: string }[]; saves: FoundSave[] }
/** `root` is its project. */
export type FoundSave = Save & { root: string }

export async function find(wanted: string): Promise<Finds> {
  if (wanted !== '') await new Promise(later => setTimeout(later, TYPING_MS))
  if (wanted === '' || wanted !== text.peek().trim()) return { files: [], lines: [], saves: [] }
  const all = projects.peek()?.projects.map(({ path }) => path) ?? []
  const roots = where.peek() === 'here' ? [project.peek()!] : all
  const isInside = (path: string) =>
    where.peek() === 'computer' || roots.some(root => insideOf(root, path) !== undefined)
  const type = what.peek() === 'all' ? undefined : what.peek()
  const inEach = async <T>(look: (root: string, wanted: string) => Promise<T[]>) =>
    (await Promise.all(roots.map(root => look(root, wanted).catch(() => [])))).flat()
  const [named, tagged, saved, lines, saves] = await Promise.all([
    namedSo(wanted, type, roots),
    type ? [] : inEach(taggedSo),
    inEach(savedFiles),
    type === 'image' ? [] : linesWith(wanted, roots),
    type || where.peek() === 'computer' ? [] : inEach(savesWith),
  ])
  const isOfType = ({ path }: Found) => !type || (type === 'image' ? isPicture(path) : isProse(path) || isPdf(path))
  const files = [...tagged, ...named.filter(({ path }) => isInside(path) && !isOwn(path))]
  const found = new Map(files.map(row => [row.path, row]))
  for (const row of saved.filter(isOfType)) if (!found.has(row.path)) found.set(row.path, row)
  return { files: [...found.values()], lines, saves: saves.sort((a, b) => timeOf(b) - timeOf(a)) }
}

const isOwn = (path: string) => /[/\\]\.(quarn|velloran|kelm)[/\\]/.test(path)

/** The best fit first, over all projects: so one search in all of them, and not one in each. */
async function namedSo(wanted: string, type: string | undefined, roots: string[]): Promise<Found[]> {
  const inside = where.peek() === 'computer' ? undefined : roots
  if (inside?.length === 0) return []
  return (await velloran.quickSearchTimed(wanted, type, MOST, undefined, inside)).rows
}

async function taggedSo(root: string, wanted: string): Promise<Finds['files']> {
  const counted = await velloran.vaultTagCounts(root)
  const any = counted.ok ? counted.tags.map(({ tag }) => tag).filter(tag => has(tag, wanted)) : []
  if (any.length === 0) return []
  const found = await velloran.vaultTagFilter(root, { any })
  return found.ok ? found.answer.files.map(({ path }) => ({ path: onDisk(root, path), isDir: false })) : []
}

/** Texts are only searched where Velloran's own search runs. */
async function linesWith(wanted: string, roots: string[]): Promise<Finds['lines']> {
  if (frame.platform !== 'win32') return []
  const found = await velloran.findInFiles(wanted, { scope: roots, limit: MOST_LINES }).catch(() => undefined)
  const results = (found?.results ?? []) as { path: string; line?: string; text?: string }[]
  return results.map(({ path, line, text: words }) => ({ path, line: line ?? words ?? '' }))
}

async function savesWith(root: string, wanted: string): Promise<FoundSave[]> {
  const page = await inTurn(() => velloran.vaultHistoryPage(root, null, SAVES_LOOKED_AT))
  return (page?.rows ?? []).filter(({ message }) => has(message, wanted)).map(save => ({ ...save, root }))
}

/**
 * What the newest save tells beyond a search of the disk: files with these letters in their path that only the cloud has,
 * and in the open project those that lie in folders which such a search passes over, as "build" and "references".
 */
export async function savedFiles(root: string, wanted: string): Promise<Found[]> {
  const { whole } = await velloran.vaultViewOf(root)
  // Most copies are whole, and asking for all of them would keep each letter waiting.
  if (whole && root !== project.peek()) return []
  const isNamed = (path: string) => has(nameOf(path), wanted)
  const named = (await savedPaths(root))
    .filter(path => (whole ? isNamed(path) : has(path, wanted)))
    .slice(0, SAVED_MOST)
  const there = await Promise.all(named.map(path => inTurn(() => velloran.statFile(onDisk(root, path)))))
  return named.flatMap((path, at): Found[] => {
    const found = { path: onDisk(root, path), isDir: false }
    if (there[at]) return isNamed(path) ? [found] : []
    return whole ? [] : [{ ...found, isFar: true }]
  })
}

/** Of each project, as of its newest save then: with many files the question takes longer than all else in a search. */
const known = new Map<string, { save: string; paths: string[] }>()

/** All files of the newest save: those of the first one, and what became of them since. */
async function savedPaths(root: string): Promise<string[]> {
  const [newest, first] = await Promise.all(
    [null, 1].map(async from => (await velloran.vaultHistoryPage(root, from, 1)).rows[0]),
  )
  if (!newest || !first) return []
  const last = known.get(root)
  if (last?.save === newest.signature) return last.paths
  const [made, since] = await Promise.all([
    velloran.vaultRevisionFileSizes(root, first.signature),
    velloran.vaultVersionDiff(root, first.signature, newest.signature),
  ])
  if (!made.ok || !since.ok) return []
  const paths = new Set(made.files.map(({ path }) => path))
  for (const { path, change, fromPath } of since.files) {
    if (fromPath) paths.delete(fromPath)
    if (change === 'D') paths.delete(path)
    else paths.add(path)
  }
  known.set(root, { save: newest.signature, paths: [...paths] })
  return [...paths]
}
