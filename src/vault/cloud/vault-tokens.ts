/** The token for a repository, or for the whole account when no 32-hex id is given; null when none can be had. */
export function vaultJwt(_repository?: string | null): Promise<string | null> {
  throw new Error('not built yet')
}

/** The token for a team's board. */
export function boardJwt(_team: string): Promise<string | null> {
  throw new Error('not built yet')
}

export type MintBody = Record<string, unknown>

/** The token kept or minted for one scope. */
export function scopedVaultJwt(_key: string, _body?: MintBody): Promise<string | null> {
  throw new Error('not built yet')
}

/** A token that covers a repository and those linked into it; never kept. */
export function vaultJwtAlso(_repository: string, _also: string[]): Promise<string | null> {
  throw new Error('not built yet')
}

/** A fresh token whatever is kept, for a run that outlives its own. */
export function remintVaultJwt(_repository?: string | null, _also?: string[]): Promise<string | null> {
  throw new Error('not built yet')
}

/** Drops the token of a scope, and the account-wide one, here and in the shared file. */
export function forgetVaultJwt(_key?: string | null): void {
  throw new Error('not built yet')
}

export function forgetBoardJwt(_team: string): void {
  throw new Error('not built yet')
}

/** Drops every token and every remembered refusal. */
export function clearVaultJwt(): void {
  throw new Error('not built yet')
}

/** Whether the hub refused the credential now in force. */
export function signInRefused(): boolean {
  throw new Error('not built yet')
}

/** Whether the credential mints now; null when that is not known. */
export function checkSignIn(): Promise<boolean | null> {
  throw new Error('not built yet')
}

/** Whether the hub lately refused a scope to this credential, other than for a take-down. */
export function mintRefused(_key: string): boolean {
  throw new Error('not built yet')
}

export function mintTakenDown(_key: string): string | null {
  throw new Error('not built yet')
}
