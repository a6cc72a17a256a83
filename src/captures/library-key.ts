/** Held for this run alone: the search service keeps it. */
let key: Buffer | undefined

export function holdKey(bytes: Buffer): void {
  key = bytes
}

export function isKeyHeld(): boolean {
  return key !== undefined
}

export function getOrCreateMasterKey(): Buffer {
  if (!key) throw new Error("[vault] locked: the Velloran service hasn't provided the key yet")
  return key
}

export function forgetCachedKey(): void {
  key?.fill(0)
  key = undefined
}
