import { resolve } from 'node:path'
import { branchGraph } from '../../history/read-branches.ts'
import { lastMakerOf } from '../../history/save-maker.ts'
import { saveAt } from '../../history/save-named.ts'
import type { KeptVersion, OtherVersion } from './beside/superposition-record.ts'

/**
 * Names the sides of a clash after the people who last changed them. Sides of one name are called after their branches,
 * as where somebody merges their own, and get their save's number where that doesn't tell them apart.
 */
export async function clashLabels(
  root: string,
  path: string,
  kept: KeptVersion,
  versions: OtherVersion[],
): Promise<LabelledSides> {
  const sides = [kept, ...versions]
  const names = await Promise.all(
    sides.map(side => (side.deleted ? side.by : changedBy(root, path, side.save, side.by).catch(() => side.by))),
  )
  const rows = await Promise.all(
    sides.map(({ save }, at) =>
      sharedAt(names, at) ? saveAt(root, save, { localOnly: true }).catch(() => null) : undefined,
    ),
  )
  const graph = rows.some(row => row?.branchId) ? await branchGraph(root) : new Map()
  const branchNames = new Map(Array.from(graph, ([name, { id }]) => [id, name]))
  const branches = rows.map(row => branchNames.get(row?.branchId) ?? '')
  const numbered = sides.map(({ save }, at) => {
    if (!sharedAt(names, at)) return names[at]!
    const isOnOwn = branches[at] !== '' && !sharedAt(branches, at)
    return isOnOwn ? branches[at]! : `${names[at]} #${rows[at]?.version ?? save.slice(0, 8)}`
  })
  const labels = sides.map(({ save }, at) =>
    sharedAt(numbered, at) ? `${names[at]} #${save.slice(0, 6)}` : numbered[at]!,
  )
  return {
    kept: { ...kept, label: labels[0]! },
    versions: versions.map((version, at) => ({ ...version, label: labels[at + 1]! })),
  }
}

/** A side of a clash with a name that tells it from the others. */
type Labelled<Side> = Side & { label: string }

export type LabelledSides = { kept: Labelled<KeptVersion>; versions: Labelled<OtherVersion>[] }

const MOST_MEMOS = 5000

/** The makers who last changed a file up to a save, by folder, path and save; the oldest first. */
const changedByMemo = new Map<string, string>()

/** The maker of the save that last changed a file up to a save. */
async function changedBy(root: string, path: string, save: string, fallback: string): Promise<string> {
  const key = [resolve(root), path, save].join('|')
  const known = changedByMemo.get(key)
  if (known !== undefined) return known
  const by = (await lastMakerOf(root, path, save))?.by
  if (by === undefined) return fallback
  if (changedByMemo.size >= MOST_MEMOS) changedByMemo.delete(changedByMemo.keys().next().value!)
  changedByMemo.set(key, by)
  return by
}

function sharedAt(names: string[], at: number): boolean {
  return names.some((name, other) => other !== at && name === names[at])
}
