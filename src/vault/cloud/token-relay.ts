export const NEXT_VAR = 'VELLORAN_VAULT_JWT_NEXT'

export type RelayOptions = {
  dir: string
  remint: () => Promise<string | null>
  now?: () => number
  setTimer?: (run: () => void, ms: number) => unknown
  clearTimer?: (timer: unknown) => void
}

/** Keeps an engine run that outlives its token supplied with successors; answers what stops it. */
export function relayToken(_token: string, _options: RelayOptions): () => void {
  throw new Error('not built yet')
}

export function successorName(_token: string): string {
  throw new Error('not built yet')
}

export function expiryOf(_token: string): number | null {
  throw new Error('not built yet')
}

/** Deletes successors nobody can still need. */
export function sweepSuccessors(_dir: string, _now?: number): void {
  throw new Error('not built yet')
}
