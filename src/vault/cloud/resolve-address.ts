/** What a project's address stands for. */
export type HostedAddress =
  | { ok: true; repository: string; slug?: string; publicLink: boolean; manages: boolean }
  | { ok: false; code: AddressMiss; error: string; restoreUntil?: number }

export type AddressMiss = 'bad' | 'deleted' | 'unknown' | 'taken_down' | 'offline'

/** Asks the share site what an address, or a repository id, stands for. */
export function resolveHostedAddress(_address: string): Promise<HostedAddress> {
  throw new Error('not built yet')
}

/** The same, with the repository's token minted on the way. */
export function resolveAndMint(_address: string): Promise<HostedAddress> {
  throw new Error('not built yet')
}
