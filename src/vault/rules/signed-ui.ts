import { createHash, createPublicKey, type KeyObject, sign, verify } from 'node:crypto'
import { byText } from '../../base/texts.ts'

/** What is published of an interface: where its bundle lies, and the proof that its makers meant it. */
export type UiManifest = {
  build: string
  /** Absolute, or from the manifest's own address. */
  url: string
  sha256: string
  minAppVersion?: string
  maxAppVersion?: string
  /** Counts up with each release. */
  seq: number | string
  sig: string
}
/** Signing keys that are no longer trusted, by their ids. */
export type RetiredKeys = { v: 1; retired: string[]; sig: string }

/** What a manifest's signature covers. */
export function manifestPayload(manifest: Omit<UiManifest, 'sig'>): Buffer {
  const { build, url, sha256, minAppVersion = '', maxAppVersion = '', seq = '' } = manifest
  const lines = ['velloran-ui-manifest-v2', build, url, sha256.toLowerCase(), minAppVersion, maxAppVersion, seq]
  return Buffer.from(lines.join('\n'))
}

export function retiredPayload(ids: string[]): Buffer {
  return Buffer.from(['velloran-ui-retired-v1', ...inOrder(ids)].join('\n'))
}

export function signManifest(manifest: Omit<UiManifest, 'sig'>, key: KeyObject): UiManifest {
  return { ...manifest, sig: sign(null, manifestPayload(manifest), key).toString('base64') }
}

export function signRetired(ids: string[], rootKey: KeyObject): RetiredKeys {
  return { v: 1, retired: inOrder(ids), sig: sign(null, retiredPayload(ids), rootKey).toString('base64') }
}

/** Whether a public key, given as the base64 of its DER form, made a signature. */
export function isSignedBy(key: string, payload: Buffer, signature: Buffer): boolean {
  try {
    const read = createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' })
    return read.asymmetricKeyType === 'ed25519' && verify(null, payload, read, signature)
  } catch {
    return false
  }
}

/** The name of a public key in the list of retired ones. */
export function keyId(key: string): string {
  return createHash('sha256').update(Buffer.from(key, 'base64')).digest('hex').slice(0, 16)
}

function inOrder(ids: string[]): string[] {
  return [...new Set(ids.map(id => id.toLowerCase()))].sort(byText)
}
