import { basename, join } from 'node:path'
import { statAt } from '../../../base/stat-at.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { treeLevel } from '../../history/files-at-saves/files-in-cloud.ts'
import { readPositionNow } from '../../history/position.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { type DiffRow, versionDiffQuiet } from '../../history/version-diff.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { walkFiles } from '../../never-share/local-walk.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { QUARN_DIR } from '../../rules/own-folders.ts'
import { savedHashes } from '../view/file-hashes.ts'

type FilesNamed =
  | {
      ok: true
      /** Sorted. */
      paths: string[]
      /** The names that mean one file, whether the save has it or not. */
      single: ReadonlySet<string>
    }
  | { ok: false; error: string }

/** The files of a save that names of files and folders mean. */
export async function filesNamed(root: string, save: string, names: readonly string[]): Promise<FilesNamed> {
  const here = (await readPositionNow(root))?.revision.toLowerCase()
  const diff = here && here !== save ? await versionDiffQuiet(root, here, save) : { ok: true as const, files: [] }
  if (!diff.ok) return { ok: false, error: diff.error || 'could not read what that save holds' }
  const gone = new Set(diff.files.flatMap(placeLeft))
  const missingHere = await deletedHere(root)
  const leftOut = leftOutLister(root, save)
  const single = new Set<string>()
  const inFolders = new Set<string>()
  for (const name of names) {
    const isIn = (path: string) => path === name || path.startsWith(`${name}/`)
    const coming = diff.files.filter(({ change, path }) => change !== 'D' && isIn(path)).map(({ path }) => path)
    const isFolder = statAt(join(root, name))?.isDirectory() === true
    const elsewhere = await leftOut(name)
    if (!isFolder && elsewhere.length === 0 && !coming.some(path => path !== name)) {
      single.add(name)
      continue
    }
    const onDisk = isFolder ? walkFiles(root, name, isEnginesOwn) : []
    const held = [...onDisk, ...missingHere.filter(isIn)].filter(path => !gone.has(path))
    for (const path of [...held, ...coming, ...elsewhere]) inFolders.add(path)
  }
  return { ok: true, paths: [...new Set([...single, ...(await heldBy(root, save, [...inFolders]))])].sort(), single }
}

/** The saved files that a person deleted or moved away since the copy's save. */
export async function deletedHere(root: string): Promise<string[]> {
  const status = await projectStatusQuiet(root)
  return status.ok ? status.files.flatMap(({ change, rel, from }) => (change === 'D' ? rel : (from ?? []))) : []
}

function isEnginesOwn(path: string, isFolder: boolean): boolean {
  return isFolder && basename(path) === QUARN_DIR
}

/** Where a row's file no longer lies in the other save. */
function placeLeft({ change, path, fromPath }: DiffRow): string[] {
  return change === 'D' ? [path] : fromPath ? [fromPath] : []
}

/** Lists what the save holds in a folder when the copy does not take in all of it: only the vault can tell. */
function leftOutLister(root: string, save: string): (folder: string) => Promise<string[]> {
  const repository = isPublished(root) && viewRulesOf(root).mode !== 'whole' ? repoIdAt(root) : null
  const list = async (folder: string): Promise<string[]> => {
    const nodes = repository ? await treeLevel(route => vaultGet(repository, route), save, folder) : null
    const below = (nodes ?? []).filter(({ path }) => path.startsWith(`${folder}/`))
    const files = below.map(({ path, kind }) => (kind === 'dir' ? list(path) : [path]))
    return (await Promise.all(files)).flat()
  }
  return list
}

/** A folder may hold very many files that no save has: one look at the save spares a run for each. */
async function heldBy(root: string, save: string, paths: string[]): Promise<string[]> {
  const held = paths.length > 0 ? await savedHashes(root, save, paths) : undefined
  return held ? paths.filter(path => held.has(path)) : paths
}
