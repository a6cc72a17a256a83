/** The account's bearer credential; empty when signed out. */
export function currentShareCredential(): string {
  throw new Error('not built yet')
}

export const uploadToken = currentShareCredential

/** Sets or clears the credential that stands before every other source. */
export function setUploadToken(_token: string | null): void {
  throw new Error('not built yet')
}

/** Sets a function that gives the credential at every read, for hosts that keep their own. */
export function setUploadTokenSource(_source: (() => string | null | undefined) | null): void {
  throw new Error('not built yet')
}

/** The token that the sign-in left for every program of this person on this machine. */
export function machineLogin(): string {
  throw new Error('not built yet')
}

/** Names a credential without telling it: the key under which its tokens are kept. */
export function loginFingerprint(_credential: string = currentShareCredential()): string {
  throw new Error('not built yet')
}

/** Tells when the credential in force is no longer the one last read. */
export function onCredentialChanged(_listener: () => void): () => void {
  throw new Error('not built yet')
}
