import { join, sep } from 'node:path'
import { statAt } from '../../../base/files-and-folders.ts'
import { isHash } from '../../../base/ids.ts'
import { kelm, kelmStream } from '../../engine/kelm.ts'
import type { KelmResult } from '../../engine/kelm-result.ts'
import { kelmRows } from '../../engine/output/output-lines.ts'
import { wholeRead } from '../../engine/output/why-stopped.ts'
import { withPathList } from '../../engine/path-args.ts'
import { fileSystemIgnoresCase } from '../../engine/vault-paths.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'
import { ZERO_HASH } from '../../history/save-row.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { normalViewPath } from '../../rules/view-lines.ts'

/** Windows ends a command line at 32,767 characters. */
const PATHS_A_RUN = 100

type FileInfo = { path?: unknown; isFile?: unknown; isDir?: unknown; flagAdded?: unknown; hash?: unknown }

/** Content hashes by path. Two names that differ in letter case alone are one only where the copy's disk takes them so. */
type Hashes = { has(path: string): boolean; get(path: string): string | undefined }

/**
 * The content hashes that a save (the copy's current one when none is named) holds of these files. Nothing when they
 * could not be read.
 */
export async function savedHashes(
  root: string,
  save: string | undefined,
  paths: string[],
): Promise<Hashes | undefined> {
  const { ok, hashes } = await withPathList(paths, list => {
    const args = ['--json', 'file', 'info', '--targets', list, ...(save ? ['--revision', save] : [])]
    return hereElseOnVault(root, async offline => wholeRead(await hashesTold(root, args, 'fileInfo', offline)))
  })
  return ok ? hashes : undefined
}

/** The engine's hashes of files as they are on disk. */
export async function diskHashes(root: string, paths: string[]): Promise<Hashes> {
  if (paths.length === 0) return NO_HASHES
  const { hashes } = await withPathList(paths, list =>
    hashesTold(root, ['--json', 'file', 'hash', '--targets', list], 'fileHash', true),
  )
  return hashes
}

/**
 * Which of these paths a save (the copy's current one when none is named) holds, and whether each is a folder there; null
 * when it could not be read.
 */
export async function pathKinds(root: string, paths: string[], save?: string): Promise<Map<string, boolean> | null> {
  const kinds = new Map<string, boolean>()
  for (let at = 0; at < paths.length; at += PATHS_A_RUN) {
    const named = paths.slice(at, at + PATHS_A_RUN).map(path => join(root, path))
    const args = ['--json', 'file', 'info', ...(save ? ['--revision', save] : []), ...named]
    const run = await kelm(root, args, { offline: true })
    if (!run.ok) return null
    for (const info of kelmRows<FileInfo>(run.out, 'fileInfo'))
      if (info.isDir || info.isFile) kinds.set(normalViewPath(String(info.path ?? '')), info.isDir === true)
  }
  return kinds
}

/** Which of these paths are folders on this disk: of what is in no save yet, only that tells. */
export function kindsHere(root: string, paths: string[]): [string, boolean][] {
  return paths.flatMap(path => {
    const found = statAt(join(root, path))
    return found ? [[path, found.isDirectory()]] : []
  })
}

const NO_HASHES: Hashes = { has: () => false, get: () => undefined }

/** Taken line by line: of many files the engine tells more than a one-shot run may print. */
async function hashesTold(
  root: string,
  args: string[],
  tagName: 'fileInfo' | 'fileHash',
  offline: boolean,
): Promise<KelmResult & { hashes: Hashes }> {
  const key = fileSystemIgnoresCase(root) ? (path: string) => path.toLowerCase() : (path: string) => path
  const hashes = new Map<string, string>()
  const onLine = (line: string) => {
    for (const { path, hash, isFile, flagAdded } of kelmRows<FileInfo>(line, tagName)) {
      if (tagName === 'fileInfo' && (isFile !== true || flagAdded === true)) continue
      if (isHash(hash) && !ZERO_HASH.test(hash)) hashes.set(key(pathInProject(String(path ?? ''), sep)), hash)
    }
  }
  const run = await kelmStream(root, args, { offline, onLine, viaResident: true })
  return { ...run, hashes: { has: path => hashes.has(key(path)), get: path => hashes.get(key(path)) } }
}
