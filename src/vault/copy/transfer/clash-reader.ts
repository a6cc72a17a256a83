import type { ProjectRuntime } from '../../projects/runtime.ts'

/** Looks for a clash after a merge; true when the project is left in conflict. */
type ClashReader = (root: string, runtime: ProjectRuntime) => Promise<boolean>

let reader: ClashReader | undefined

/** Clashes are read by a part above transfers, which itself pushes. */
export function joinClashReader(work: ClashReader): void {
  reader = work
}

export async function clashLeft(root: string, runtime: ProjectRuntime): Promise<boolean> {
  if (!reader) throw new Error('nobody reads clashes: the vault was not started')
  return reader(root, runtime)
}

export function resetForTests(): void {
  reader = undefined
}
