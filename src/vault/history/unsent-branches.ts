import type { BranchGraph, BranchNode } from '../engine/history-records.ts'
import type { UnsentBranch } from '../projects/project-record.ts'
import { changeProject, isPublished, projectOf, projectsNow } from '../projects/projects-file.ts'
import { readPosition } from './position.ts'
import { type BranchList, branchGraph, readBranchListVault } from './read-branches.ts'
import { savesApart } from './saves-apart.ts'

export type { UnsentBranch } from '../projects/project-record.ts'

/**
 * The copy's branches, also the one it stands on, with saves that no branch of the vault has. Null when the vault did not
 * tell its branches. The answer is kept for those who can't wait for the vault.
 */
export async function lookForUnsent(root: string): Promise<UnsentBranch[] | null> {
  const listed = await readBranchListVault(root).catch(() => null)
  return listed && unsentIn(root, listed)
}

/** The same from a list of branches that was read for somebody else. */
export async function unsentIn(root: string, { graph, fromVault }: BranchList): Promise<UnsentBranch[] | null> {
  if (!fromVault || graph.size === 0) return null
  const sent = new Set([...graph.values()].flatMap(({ remoteLatest }) => remoteLatest ?? []))
  const unsent: UnsentBranch[] = []
  for (const [name, node] of graph)
    if (!(await isSent(root, node, graph, sent)))
      unsent.push({ name, ...(node.deletedOnVault && { deleted: true as const }) })
  keepUnsent(root, unsent)
  return unsent
}

/** What was last known of the copy's other branches with unsent saves, and of its own where somebody deleted that. */
export async function unsentBranches(root: string): Promise<UnsentBranch[]> {
  const known = projectOf(projectsNow(), root)?.unsentBranches ?? []
  if (known.length === 0) return known
  const here = (await readPosition(root))?.branchName
  return known.filter(({ name, deleted }) => name !== here || deleted)
}

/** Notes the saves that wait on the branch which the copy is about to leave: from then on only this tells of them. */
export async function noteUnsentHere(root: string): Promise<void> {
  if (!isPublished(root)) return
  const position = await readPosition(root)
  if (!position || position.tip === position.remote) return
  const { branchName: name, tip, remote } = position
  if (remote && (await leads(root, tip, remote))) return
  const graph = await branchGraph(root)
  if (!remote && hasNoOwn(graph.get(name), graph)) return
  const known = projectOf(projectsNow(), root)?.unsentBranches ?? []
  if (!known.some(branch => branch.name === name)) keepUnsent(root, [...known, { name }])
}

export function keepUnsent(root: string, unsent: readonly UnsentBranch[]): void {
  const known = projectOf(projectsNow(), root)?.unsentBranches ?? []
  if (JSON.stringify(known) === JSON.stringify(unsent)) return
  changeProject(root, record => {
    if (unsent.length > 0) record.unsentBranches = [...unsent]
    else delete record.unsentBranches
  })
}

async function isSent(root: string, branch: BranchNode, graph: BranchGraph, sent: ReadonlySet<string>) {
  const { latest, remoteLatest } = branch
  if (!latest || sent.has(latest) || hasNoOwn(branch, graph)) return true
  if (remoteLatest && (await leads(root, latest, remoteLatest))) return true
  for (const newest of sent) if (newest !== remoteLatest && (await leads(root, latest, newest))) return true
  return false
}

/** A branch without a save of its own has what its parent has. */
function hasNoOwn(branch: BranchNode | undefined, graph: BranchGraph): boolean {
  if (!branch || branch.latest !== branch.parentSig) return false
  return [...graph.values()].some(({ id }) => id === branch.parentId)
}

/** The vault's newest saves need not be in this copy. */
async function leads(root: string, older: string, newer: string): Promise<boolean> {
  return (await savesApart(root, older, newer))?.one.length === 0
}
