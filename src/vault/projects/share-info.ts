export type ShareInfo = {
  url: string
  host: string
  hostedUrl?: string
  cloudDeletedAt?: number
  cloudDeletedUntil?: number
  remoteGoneAt?: number
  vaultAt?: number
  region?: string
  homeRegion?: string
}

/** Where a project is, or would be, in the cloud; undefined when there is no such project. */
export function getShareInfo(_path: string): ShareInfo | undefined {
  throw new Error('not built')
}
