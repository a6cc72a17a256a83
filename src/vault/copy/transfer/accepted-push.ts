/** While a copy has this mark, the vault has taken its push but not merged it yet. */
export function markPending(root: string, save: string | null): void {
  throw new Error(`not built: ${root} ${save}`)
}

export function pendingRevision(root: string): string | null {
  throw new Error(`not built: ${root}`)
}

export function pendingMarked(root: string): boolean {
  throw new Error(`not built: ${root}`)
}

export function clearPending(root: string): void {
  throw new Error(`not built: ${root}`)
}

/** Whether the accepted save has reached the vault's branch. */
export async function pendingLanded(root: string): Promise<boolean> {
  throw new Error(`not built: ${root}`)
}
