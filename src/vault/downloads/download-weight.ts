import { join, resolve } from 'node:path'
import { foldersAbove } from '../../base/files-and-folders.ts'
import { isHash, isId } from '../../base/ids.ts'
import { asFields, asList, fieldsOf } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { fmtSize } from '../../base/sizes.ts'
import { vaultGet } from '../cloud/vault-requests.ts'
import { freeBytesFor } from '../engine/free-space.ts'
import { kelmStream } from '../engine/kelm.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { kelmRows } from '../engine/output/output-lines.ts'
import { withPathList } from '../engine/path-args.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { type RouteReader, treeLevel } from '../history/files-at-saves/files-in-cloud.ts'
import { readableStoreError } from '../history/here-else-on-vault.ts'
import { branchIdOf, readPosition, UNREAD_POSITION } from '../history/position.ts'
import { vaultBranch } from '../history/read-branches.ts'
import { noSaveWords, saveSignature } from '../history/save-named.ts'
import { versionDiffQuiet } from '../history/version-diff.ts'
import { inViewTest } from '../history/view-rules-file.ts'
import { projectLinks } from '../projects/project-links.ts'
import { isPublished } from '../projects/projects-file.ts'
import { publishedId } from '../projects/repo-id.ts'
import { pathInProject } from '../rules/path-in-project.ts'
import { compileView, inViewUnder } from '../rules/view-matcher.ts'

const SIZES_MS = 120_000

type PullWeight = { bytes: number; free: number | null }

/**
 * What a pull would bring down: to the save named, else to the vault's newest one, which `tip` tells when it is known
 * already. Null when it can't be measured.
 */
export async function pullWeight(root: string, save?: string, tip?: string): Promise<PullWeight | null> {
  const target = save ?? tip ?? (await vaultTipOf(root))
  if (!target) return null
  const size = await switchSize(root, target, { online: save === undefined && tip !== undefined })
  if (!size.ok) return null
  return { bytes: size.bytes + (save === undefined ? await newLinksWeight(root) : 0), free: size.free }
}

/**
 * What the vault's newest save holds in all. Most projects are far from any limit, and one that could be brought down whole
 * needs no look at what a pull brings of it.
 */
export async function wholeWeight(root: string): Promise<PullWeight | null> {
  const repository = publishedId(root)
  const branch = repository && (await branchIdOf(root))
  const whole = branch ? await headWeight(repository, undefined, branch) : null
  return whole && { bytes: whole.bytes, free: await freeBytesFor(root) }
}

type MoveSize = { ok: true; bytes: number; files: number; free: number | null } | { ok: false; error: string }

/** How much moving the copy to a save would bring down. */
export async function switchSize(
  folder: string,
  save: string,
  { online = false }: { online?: boolean } = {},
): Promise<MoveSize> {
  const root = resolve(folder)
  const target = await saveSignature(root, save)
  if (!target) return { ok: false, error: noSaveWords(root, save) }
  const here = (await readPosition(root))?.revision.toLowerCase()
  if (!here) return { ok: false, error: UNREAD_POSITION }
  const free = await freeBytesFor(root)
  if (here === target) return { ok: true, bytes: 0, files: 0, free }
  const diff = await versionDiffQuiet(root, here, target)
  if (!diff.ok) return { ok: false, error: diff.error || 'could not read what that save changes' }
  const inView = inViewTest(root)
  const coming = diff.files.filter(({ change, path }) => change !== 'D' && inView(path)).map(({ path }) => path)
  if (coming.length === 0) return { ok: true, bytes: 0, files: 0, free }
  const sizes = await sizesAt(root, target, coming, online)
  return sizes.ok ? { ...sizes, free } : sizes
}

type Sizes = { ok: true; bytes: number; files: number } | { ok: false; error: string }

async function sizesAt(root: string, save: string, paths: string[], online: boolean): Promise<Sizes> {
  let total = { bytes: 0, files: 0 }
  // Streamed: what it says of many files is longer than a one-shot run may print.
  const measure = (list: string, offline: boolean): Promise<KelmResult> => {
    total = { bytes: 0, files: 0 }
    return kelmStream(root, ['--json', 'file', 'info', '--revision', save, '--targets', list], {
      offline,
      ceilingMs: SIZES_MS,
      viaResident: true,
      onLine(line) {
        for (const { isFile, size } of kelmRows(line, 'fileInfo')) {
          if (isFile !== true) continue
          total.bytes += Number(size) || 0
          total.files++
        }
      },
    })
  }
  const places = paths.map(path => join(root, path))
  const run = await withPathList(places, async list => {
    const first = await measure(list, !(online && isPublished(root)))
    return first.ok || online || !isPublished(root) ? first : measure(list, false)
  })
  return run.ok ? { ok: true, ...total } : { ok: false, error: await readableStoreError(root, run.out) }
}

/** The newest save of the copy's branch on the vault, or null when it can't be told. */
export async function vaultTipOf(folder: string): Promise<string | null> {
  const root = resolve(folder)
  const repository = publishedId(root)
  const branch = repository ? (await readPosition(root))?.branchId : undefined
  if (!repository || !branch) return null
  try {
    const { latest = '' } = await vaultBranch(repository, branch)
    return isHash(latest) ? latest : null
  } catch {
    return null
  }
}

/** What the projects weigh that the vault's newest save links and this copy does not yet; 0 when it can't be told. */
async function newLinksWeight(folder: string): Promise<number> {
  const root = resolve(folder)
  try {
    const onVault = await linkWeights(root)
    if (onVault.size === 0) return 0
    const listed = await projectLinks(root)
    if (!listed.ok) return 0
    for (const { project, locked } of listed.links) if (!locked) onVault.delete(project.toLowerCase())
    return [...onVault.values()].reduce((sum, bytes) => sum + bytes, 0)
  } catch {
    return 0
  }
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
async function linkWeights(root: string): Promise<Map<string, number>> {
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

/** Weighs the newest save of a project, or of one of its branches; null when the vault cannot. */
export async function headWeight(
  repository: string,
  signal?: AbortSignal,
  branch?: string,
): Promise<HeadWeight | null> {
  try {
    const { status, text } = await vaultGet(repository, `size?links=1${branch ? `&branch=${branch}` : ''}`, signal)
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
