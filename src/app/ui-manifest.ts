import { asFields } from '../base/json-of.ts'
import { compareVersions } from '../vault/cloud/update-required.ts'
import { isSignedBy, keyId, manifestPayload, retiredPayload, type UiManifest } from '../vault/rules/signed-ui.ts'

/** The public keys that are trusted: some sign interfaces, the root key only the list of keys that no longer may. */
export type UiTrust = { signing: readonly string[]; root: string }

/** Why an interface is not taken for one of its makers', or null. */
export function manifestRefusal(
  manifest: UiManifest | null,
  keys: readonly string[],
  retired: ReadonlySet<string> = new Set(),
): string | null {
  if (!manifest || typeof manifest.sig !== 'string' || manifest.sig === '') return 'the manifest is not signed'
  if (!isSequence(manifest.seq)) return 'the manifest names no sequence (N45: every signed bundle carries one)'
  if (!/^[a-z\d+/]+={0,2}$/i.test(manifest.sig)) return "the manifest's signature is not base64"
  const signature = Buffer.from(manifest.sig, 'base64')
  if (signature.length !== 64) return "the manifest's signature is not an ed25519 signature"
  const payload = manifestPayload(manifest)
  const trusted = keys.filter(key => !retired.has(keyId(key)))
  if (trusted.some(key => isSignedBy(key, payload, signature))) return null
  return trusted.length < keys.length
    ? "the manifest's signature does not verify against a key this app still trusts (one is retired)"
    : "the manifest's signature does not verify against this app's key"
}

/** What this machine has had already: the newest interface used here, and the one that was installed. */
type UiFacts = { lastSeq: number; bundledSeq: number; appVersion: string }

/** Why an interface would be a step back here, or is not for this version; or null. */
export function rollbackRefusal(manifest: UiManifest, { lastSeq, bundledSeq, appVersion }: UiFacts): string | null {
  const { build, minAppVersion, maxAppVersion } = manifest
  const seq = Number(manifest.seq)
  if (!isSequence(seq)) return `${build} names no sequence`
  if (seq < bundledSeq) return `${build} is older than the UI this app's installer carries (${seq} < ${bundledSeq})`
  if (seq < lastSeq) return `${build} is older than the UI last applied here (${seq} < ${lastSeq})`
  if (minAppVersion && compareVersions(appVersion, minAppVersion) < 0) {
    return `${build} needs app ${minAppVersion} or newer`
  }
  if (maxAppVersion && compareVersions(appVersion, maxAppVersion) > 0) {
    return `${build} was made for apps up to ${maxAppVersion}, and this one is newer (${appVersion})`
  }
  return null
}

/** The ids in a published list of retired keys, or null when the root key did not sign it or one of them is none. */
export function retiredIds(document: unknown, rootKey: string): string[] | null {
  const { v, retired, sig } = asFields(document)
  if (v !== 1 || !Array.isArray(retired) || typeof sig !== 'string') return null
  const ids = retired.map(id => String(id).toLowerCase())
  if (!ids.every(id => /^[0-9a-f]{16}$/.test(id))) return null
  return isSignedBy(rootKey, retiredPayload(ids), Buffer.from(sig, 'base64')) ? ids : null
}

function isSequence(seq: unknown): boolean {
  return Number.isInteger(Number(seq)) && Number(seq) >= 1
}
