import { basename, join, resolve } from 'node:path'
import { isHash } from '../../../base/ids.ts'
import { linkWeights } from '../../downloads/download-limit.ts'
import { freeBytesFor } from '../../engine/free-space.ts'
import { kelmStream } from '../../engine/kelm.ts'
import type { KelmResult } from '../../engine/kelm-result.ts'
import { kelmRows } from '../../engine/output/kelm-rows.ts'
import { withPathList } from '../../engine/path-args.ts'
import { readPosition, UNREAD_POSITION } from '../../history/position.ts'
import { vaultBranch } from '../../history/read-branches.ts'
import { saveSignature } from '../../history/save-named.ts'
import { readableStoreError } from '../../history/unread-history.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { inViewTest } from '../../history/view-rules-file.ts'
import { projectLinks } from '../../projects/project-links.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { publishedId } from '../../projects/repo-id.ts'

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

type MoveSize = { ok: true; bytes: number; files: number; free: number | null } | { ok: false; error: string }

/** How much moving the copy to a save would bring down. */
export async function switchSize(
  folder: string,
  save: string,
  { online = false }: { online?: boolean } = {},
): Promise<MoveSize> {
  const root = resolve(folder)
  const target = await saveSignature(root, save)
  if (!target) return { ok: false, error: `no save ${save} in ${basename(root)}` }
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
