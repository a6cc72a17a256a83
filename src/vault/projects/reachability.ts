/** Whether the host of a project's vault answers at all. True also when its address is one that no run would use. */
export async function vaultReachable(_root: string): Promise<boolean> {
  throw new Error('being written')
}

/** Why the last look for a project's vault failed. */
export function unreachableWhy(_root: string): string | undefined {
  throw new Error('being written')
}
