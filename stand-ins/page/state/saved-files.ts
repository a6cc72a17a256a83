import { type Found, velloran } from '../bridge.ts'
import { nameOf, onDisk } from '../paths.ts'
import { has } from '../sort-and-find-names.ts'
import { inTurn } from './in-turn.ts'
import { project } from './place.ts'

const MOST = 60

/**
 * What the newest save tells beyond a search of the disk: files with these letters in their path that only the cloud has,
 * and in the open project those that lie in folders which such a search passes over, as "build" and "references".
 */
export async function savedFiles(root: string, wanted: string): Promise<Found[]> {
  const { whole } = await velloran.vaultViewOf(root)
  // Most copies are whole, and asking for all of them would keep each letter waiting.
  if (whole && root !== project.peek()) return []
  const isNamed = (path: string) => has(nameOf(path), wanted)
  const named = (await savedPaths(root)).filter(path => (whole ? isNamed(path) : has(path, wanted))).slice(0, MOST)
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
