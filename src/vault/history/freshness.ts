export type Freshness = {
  state: 'local' | 'failed' | 'offline' | 'up-to-date' | 'behind' | 'ahead' | 'diverged'
  behind: number
  ahead: number
  branch?: string
  error?: string
  checkedAt: number
  ms: number
}

/** How the copy stands against the vault. */
export async function projectFreshness(copy: string): Promise<Freshness> {
  throw new Error('not built')
}
