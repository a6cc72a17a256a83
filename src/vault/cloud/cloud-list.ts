export type CloudProjectEntry = {
  id: string
  name: string
  slug: string
  received: boolean
  permission: string | null
  updatedAt: number | null
  bytes: number | null
}

export type SharesEntry = {
  repositoryId?: string
  name?: string
  displayName?: string
  permission?: string
  updatedAt?: number
  since?: number
  bytes?: number
}

/** The site's list of the projects an account can open. */
export type Shares = { projects?: SharesEntry[]; received?: SharesEntry[] }

export type ListMode = 'none' | 'fresh' | 'cached'
export type ListAnswer = { body: Shares | null; at: number | null; error?: string }
export type CloudLister = { get(mode: ListMode): Promise<ListAnswer> }

/** Reads the account's cloud projects from the site; throws what the site answers. */
export function fetchShares(_credential: string): Promise<Shares> {
  throw new Error('not built yet')
}

/** The cloud projects that have no copy on this machine. */
export function cloudOnlyOf(_shares: Shares | null, _idsHere: ReadonlySet<string>): CloudProjectEntry[] {
  throw new Error('not built yet')
}

/** An address without the tail that made it unique. */
export function friendlyOf(_address: string): string {
  throw new Error('not built yet')
}

/** The one lister of this process. */
export const cloudList: CloudLister = { get: () => Promise.reject(new Error('not built yet')) }
