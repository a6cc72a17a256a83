import { statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { type Refused, refused } from '../../base/refused.ts'
import { renameOver } from '../../base/replace-file.ts'
import { SIGN_IN_FIRST, whyNoToken } from '../cloud/vault-requests.ts'
import { vaultJwt } from '../cloud/vault-tokens.ts'
import { vaultBaseFor } from '../engine/vault-address.ts'
import { DOT, repoIdAt } from '../engine/vault-paths.ts'
import { holdingFolder, TAKEN } from '../folders/folder-for-copy.ts'
import { insideProjectRefusal } from '../folders/folder-refusal.ts'
import { deleteFolder } from '../folders/whole-folders.ts'
import { goneRefusal } from '../projects/gone-on-vault.ts'
import { type ProjectRecord, projectOf, projectsNow } from '../projects/projects-file.ts'
import { unreachedRefusal } from '../projects/wait-for-cloud.ts'
import {
  type BundleBranch,
  type BundleEntry,
  type BundleManifest,
  bundleParts,
  entryPathOk,
  hashFile,
  walkFiles,
  writeBundle,
} from '../rules/bundle-file.ts'
import { type CopyMade, copyForBundle } from './bundle-history.ts'
import { projectExport } from './export-tags-and-threads.ts'

type BundleOptions = {
  /** The bundle's file; in parts, the files `<out>.1`, `<out>.2` and so on. */
  out: string
  /** The names of the branches to carry; all of them when absent. */
  branches?: string[]
  /** The save number from which history is carried. */
  since?: number
  /** The size of each part in bytes. */
  split?: number
  onLine?: (line: string) => void
}

type BundleCreated =
  { ok: true; files: string[]; bytes: number; saves: number; branches: BundleMade[]; history: 'full' } | Refused

type BundleMade = Pick<BundleBranch, 'name' | 'head' | 'saves'>

/**
 * Takes a hosted project out of the vault with its whole history, as one file or in parts. It works in a folder beside
 * the target, which stays after a failure: the next try with the same target goes on from there.
 */
export async function bundleCreate(root: string, options: BundleOptions): Promise<BundleCreated> {
  const record = projectOf(projectsNow(), root)
  const gone = record && (await goneRefusal(record))
  if (gone) return gone
  const repository = record && repoIdAt(record.path)
  if (!record || !repository || !(record.vaultAt || record.hostedUrl)) {
    return refused("a bundle carries a hosted project's whole history: push it first (`quarn push`)")
  }
  const out = resolve(options.out)
  const inside = insideProjectRefusal(record.path, out, 'bundle')
  if (inside) return refused(inside)
  const unreached = await unreachedRefusal(record.path)
  if (unreached) return unreached
  try {
    if ((await vaultJwt(repository)) === null) {
      const why = whyNoToken(repository)
      return refused(why === SIGN_IN_FIRST ? `${why}: a bundle reads the project from the vault` : why)
    }
    // Two that work in one folder would take each other's files.
    const made = await holdingFolder(`${out}.work`, () => makeBundle(record, repository, out, options))
    return made === TAKEN ? refused(`${out} is being made already`) : made
  } catch (error) {
    return refused((error as Error).message)
  }
}

async function makeBundle(
  record: ProjectRecord,
  repository: string,
  out: string,
  { branches, since, split, onLine = () => {} }: BundleOptions,
): Promise<BundleCreated> {
  const work = `${out}.work`
  const address = `${vaultBaseFor(record.path)}/${repository}`
  const made = await copyForBundle({ work, repository, address, branches, since, onLine })
  if (!made.ok) return made
  const memory = join(work, 'memory.json')
  const exported = await projectExport(record.path, { out: memory })
  if (!exported.ok) return refused(`the project's tags and threads could not be read: ${exported.error}`)

  onLine('writing the bundle')
  const sources = await entriesOf(made, memory)
  const unfit = [...sources.keys()].find(path => !entryPathOk(path))
  if (unfit) return refused(`the copy holds a file a bundle cannot carry: ${unfit}`)
  const entries: BundleEntry[] = []
  for (const [path, file] of sources) entries.push({ path, ...(await hashFile(file)) })
  const manifest: BundleManifest = {
    v: 1,
    project: { id: repository, name: record.name },
    branches: made.branches,
    saves: made.saves,
    since: since ?? null,
    history: 'full',
    createdAt: new Date().toISOString(),
    entries,
    bytes: entries.reduce((sum, { size }) => sum + size, 0),
  }
  const partSize = split && split >= 1 ? Math.floor(split) : undefined
  const written = await writeBundle(join(work, 'bundle'), manifest, path => sources.get(path) ?? '', partSize)
  const files = await putInPlace(written, join(work, 'bundle'), out)
  await deleteFolder(work)
  return {
    ok: true,
    files,
    bytes: files.reduce((sum, file) => sum + statSync(file).size, 0),
    saves: made.saves,
    branches: made.branches.map(({ name, head, saves }) => ({ name, head, saves })),
    history: 'full',
  }
}

/** The files that the bundle carries, by their paths in it. */
async function entriesOf({ copy }: CopyMade, memory: string): Promise<Map<string, string>> {
  const store = await walkFiles(join(copy, DOT), rel => basename(rel) === 'lock')
  return new Map([...store.map(({ abs, rel }) => [`${DOT}/${rel}`, abs] as const), ['memory.json', memory]])
}

/** Moves the finished bundle to where it was asked for: an older one there stands until then. */
async function putInPlace(written: string[], from: string, out: string): Promise<string[]> {
  const files = written.map(file => out + file.slice(from.length))
  const [older] = await bundleParts(out)
  for (const [at, file] of written.entries()) renameOver(file, files[at] ?? out)
  // A reader would take an older whole file for the new parts.
  if (older === out && !files.includes(out)) await rm(out)
  return files
}
