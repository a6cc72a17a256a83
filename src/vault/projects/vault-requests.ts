export type VaultAnswer = { status: number; text: string }

/** Asks one of a repository's routes on the vault. Throws "sign in first" and what the network throws. */
export function vaultGet(
  _repository: string,
  _route: string,
  _signal?: AbortSignal,
): Promise<VaultAnswer & { etag: string | null }> {
  throw new Error('not built yet')
}

/** Sends to one of a repository's routes on the vault; fails as `vaultGet` does. */
export function vaultSend(_repository: string, _method: string, _route: string, _body?: unknown): Promise<VaultAnswer> {
  throw new Error('not built yet')
}

/** Whether the vault's repository at an address is this one. */
export function vaultHoldsAddress(_repository: string, _address: string): Promise<boolean> {
  throw new Error('not built yet')
}
