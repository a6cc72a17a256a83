import { statfs } from 'node:fs/promises'
import { foldersAbove } from '../../base/folders-above.ts'
import { isHash, isId } from '../../base/ids.ts'
import { asFields, asList, fieldsOf } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { fmtSize, GIB } from '../../base/sizes.ts'
import { keepEngineSetting, readEngineSettings } from '../../install/engine-settings.ts'
import { vaultGet } from '../cloud/vault-requests.ts'
import { freeSpacePathFor } from '../engine/free-space.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { type RouteReader, treeLevel } from '../history/files-at-saves/files-in-cloud.ts'
import { branchIdOf } from '../history/position.ts'
import { projectLinks } from '../projects/project-links.ts'
import { isPublished } from '../projects/projects-file.ts'
import { pathInProject } from '../rules/path-in-project.ts'
import { compileView, inViewUnder } from '../rules/view-matcher.ts'

export const DOWNLOAD_LIMIT_DEFAULT = 100 * GIB

/** The most bytes that a download may bring without being asked; null when the limit is off. */
export function downloadLimitGet(): { limit: number | null; isDefault: boolean } {
  const { downloadLimit } = readEngineSettings()
  if (downloadLimit === undefined) return { limit: DOWNLOAD_LIMIT_DEFAULT, isDefault: true }
  return { limit: downloadLimit === null ? null : Number(downloadLimit), isDefault: false }
}

export function downloadLimitSet(
  limit: number | null,
): { ok: true; limit: number | null } | { ok: false; limit: null; error: string } {
  if (limit !== null && !(Number.isFinite(limit) && limit >= 0)) {
    return { ok: false, limit: null, error: 'a download limit is a size, or off' }
  }
  keepEngineSetting('downloadLimit', limit)
  return { ok: true, limit }
}

/** Whether a download may start, and if not, why. */
type DownloadVerdict =
  | { go: true; bytes: number; limit: number | null; free: number | null }
  | {
      go: false
      code: 'no_room' | 'over_limit'
      bytes: number
      limit: number | null
      free: number | null
      error: string
    }

/** Judges a download of a known size; `yes` lifts the limit, never the disk. */
export function downloadVerdict(bytes: number, free: number | null, yes = false): DownloadVerdict {
  const { limit } = downloadLimitGet()
  const sizes = { bytes, limit, free }
  if (free !== null && bytes > free) {
    const error = `this brings down ${fmtSize(bytes)} and this disk has ${fmtSize(free)} free: nothing moved`
    return { go: false, code: 'no_room', ...sizes, error }
  }
  if (!yes && limit !== null && bytes > limit) {
    const error = `this brings down ${fmtSize(bytes)}, over your download limit of ${fmtSize(limit)}: nothing moved. Take it all this once (yes), take only some folders (only), or get a few files out instead (extract); \`quarn config download-limit off\` stops asking on this machine`
    return { go: false, code: 'over_limit', ...sizes, error }
  }
  return { go: true, ...sizes }
}

/** A refusal of something that downloads; when the download is what was refused, with its weight and what stands against it. */
export type DownloadRefused = {
  ok: false
  error: string
  code?: string
  bytes?: number
  limit?: number | null
  free?: number | null
}

/** The refusal of a download of a known size, when it may not start; `yes` lifts the limit, never the disk. */
export function downloadRefusal(bytes: number, free: number | null, yes?: boolean): DownloadRefused | undefined {
  const verdict = downloadVerdict(bytes, free, yes)
  if (verdict.go) return undefined
  const { go: _, ...refusal } = verdict
  return { ok: false, ...refusal }
}

type UnknownSizeVerdict =
  { go: true; note: string } | { go: false; code: 'no_room'; floor: number; free: number; error: string }

/** Judges a download whose size nobody knows yet: some of the disk must stay free. */
export function unknownSizeVerdict(free: number | null, disk: number | null): UnknownSizeVerdict {
  const floor = unknownSizeFloor(disk)
  if (free === null || free >= floor) return { go: true, note: 'size not known yet' }
  const error = `the size of this download is not known yet, and this disk has ${fmtSize(free)} free, under the ${fmtSize(floor)} kept free for a download of unknown size: nothing moved`
  return { go: false, code: 'no_room', floor, free, error }
}

/** The free space below which a download of unknown size is refused. */
export function unknownSizeFloor(disk: number | null): number {
  return Math.max(2 * GIB, disk !== null && Number.isFinite(disk) ? Math.floor(disk * 0.05) : 0)
}

/** The size of the disk that holds a path, or null when that cannot be told. */
export async function diskBytesFor(path: string): Promise<number | null> {
  const set = process.env.VELLORAN_DISK_BYTES
  if (set && Number.isFinite(Number(set))) return Number(set)
  if (process.env.VELLORAN_FREE_BYTES) return null
  try {
    const { blocks, bsize } = await statfs(freeSpacePathFor(path))
    return Number.isFinite(blocks * bsize) ? blocks * bsize : null
  } catch {
    return null
  }
}

/** What the chosen entries of a save weigh, or null when the vault cannot tell. */
export async function keptWeight(
  read: RouteReader,
  save: string,
  entries: readonly { path: string }[],
): Promise<number | null> {
  let total = 0
  for (const [folder, chosen] of byFolder(entries)) {
    const nodes = await treeLevel(read, save, folder)
    if (!nodes) return null
    for (const { path, size } of nodes) if (chosen.has(path.toLowerCase())) total += size
  }
  return total
}

/** The chosen paths in lower case by the folder they lie in, without those that another one holds. */
function byFolder(entries: readonly { path: string }[]): Map<string, Set<string>> {
  const paths = [...new Set(entries.map(({ path }) => pathInProject(path)))].filter(path => path !== '')
  const lower = new Set(paths.map(path => path.toLowerCase()))
  const folders = new Map<string, Set<string>>()
  for (const path of paths) {
    if (foldersAbove(path.toLowerCase()).some(folder => lower.has(folder))) continue
    const folder = path.slice(0, Math.max(0, path.lastIndexOf('/')))
    const chosen = folders.get(folder) ?? new Set()
    folders.set(folder, chosen.add(path.toLowerCase()))
  }
  return folders
}

export type WeighedSubproject = {
  project: string
  name: string | null
  bytes: number | null
  locked?: true
  /** Its folder in the copy, known after a clone. */
  path?: string
}

/** What a project's newest save weighs on the vault. */
export type HeadWeight = {
  own: number
  /** With the subprojects that can be opened. */
  bytes: number
  subprojects: WeighedSubproject[]
  signature?: string
}

/** Weighs a project's newest save; null when the vault cannot. */
export async function headWeight(repository: string, signal?: AbortSignal): Promise<HeadWeight | null> {
  try {
    const { status, text } = await vaultGet(repository, 'size?links=1', signal)
    const said = fieldsOf(text)
    const own = numberIn(said.bytes)
    if (status !== 200 || said.indexed !== true || own === undefined) return null
    const subprojects = asList(said.links).flatMap(subprojectIn)
    const open = subprojects.filter(({ locked }) => !locked)
    const bytes = open.reduce((sum, subproject) => sum + (subproject.bytes ?? 0), own)
    const signature = String(said.signature).toLowerCase()
    return { own, bytes, subprojects, ...(isHash(signature) ? { signature } : {}) }
  } catch {
    return null
  }
}

function subprojectIn(value: unknown): WeighedSubproject[] {
  const { project, name, bytes, locked } = asFields(value)
  if (!isId(project)) return []
  const known = { name: typeof name === 'string' ? plainLine(name) : null, bytes: numberIn(bytes) ?? null }
  return [{ project, ...known, ...(locked === true ? { locked } : {}) }]
}

function numberIn(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** What the projects linked into a project weigh. */
export function subprojectWords(subprojects: readonly WeighedSubproject[]): string {
  return subprojects
    .map(({ name, project, bytes, locked }) => {
      const weight = locked ? 'no access, lands empty' : bytes === null ? 'size not known' : null
      return `${name || project.slice(0, 8)} ${weight === null ? fmtSize(bytes ?? 0) : `(${weight})`}`
    })
    .join(', ')
}

/** What the linked projects weigh that come into view. */
export async function enteringLinksWeight(root: string, oldMeaning: string[], newMeaning: string[]): Promise<number> {
  if (!isPublished(root)) return 0
  const listed = await projectLinks(root)
  const from = compileView(oldMeaning)
  const to = compileView(newMeaning)
  const entering = (listed.ok ? listed.links : []).filter(
    link => !link.locked && !inViewUnder(from, link.path, true) && inViewUnder(to, link.path, true),
  )
  if (entering.length === 0) return 0
  const weights = await linkWeights(root)
  return entering.reduce((sum, link) => sum + (weights.get(link.project.toLowerCase()) ?? 0), 0)
}

/** What each project weighs that the vault's newest save of the copy's branch links to itself and the person may open. */
export async function linkWeights(root: string): Promise<Map<string, number>> {
  const weights = new Map<string, number>()
  const repository = repoIdAt(root)
  const branch = await branchIdOf(root)
  if (!repository || !branch) return weights
  const answer = await vaultGet(repository, `size?links=1&branch=${branch}`)
  if (answer.status !== 200) return weights
  const own = asList(fieldsOf(answer.text).links).filter(link => !asFields(link).via)
  for (const { project, locked, bytes } of own.flatMap(subprojectIn)) if (!locked) weights.set(project, bytes ?? 0)
  return weights
}
