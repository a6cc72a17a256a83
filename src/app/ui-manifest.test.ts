/*
 * Checks who may sign a downloaded interface, which keys are retired, and whether a build fits
 * this application. Manifests are signed with fresh ed25519 keys, and some are altered afterwards.
 * Mind the meaning of null: from `manifestRefusal` and `rollbackRefusal` it means accepted, from
 * `retiredIds` that the list does not count.
 */
import { generateKeyPairSync, type KeyObject } from 'node:crypto'
import { expect, test } from 'vitest'
import { keyId, signManifest, signRetired, type UiManifest } from '../vault/rules/signed-ui.ts'
import { manifestRefusal, retiredIds, rollbackRefusal } from './ui-manifest.ts'

const keyPair = () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  // The public half is given as base64 of its DER form, the private half stays a key object for
  // signing.
  return { open: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'), secret: privateKey }
}
const [ours, other, root] = [keyPair(), keyPair(), keyPair()]
const plain = { build: 'b7', url: 'b7.zip', sha256: 'ab'.repeat(32), seq: 7 }
/**
 * What is passed in `more` is covered by the signature; what a row spreads over the result is
 * changed after signing.
 */
const signed = (more: Partial<UiManifest> = {}, key: KeyObject = ours.secret) =>
  signManifest({ ...plain, ...more }, key)

// The digest's case and the sequence's type may change after signing, the address and the version
// window may not. `abcd` is valid base64 but decodes to 3 bytes, where an ed25519 signature has
// 64.
test.each<[string, UiManifest, string | null]>([
  ['as signed', signed(), null],
  ['with its digest in capitals', { ...signed(), sha256: plain.sha256.toUpperCase() }, null],
  ['with its sequence as a text', { ...signed(), seq: '7' }, null],
  ['with another address', { ...signed(), url: 'evil.zip' }, "does not verify against this app's key"],
  ['with a wider window', { ...signed({ maxAppVersion: '1.0.0' }), maxAppVersion: '9' }, "against this app's key"],
  ['by somebody else', signed({}, other.secret), "against this app's key"],
  ['without a sequence', signed({ seq: 0 }), 'names no sequence'],
  ['unsigned', { ...signed(), sig: '' }, 'is not signed'],
  ['with half a signature', { ...signed(), sig: 'abcd' }, 'is not an ed25519 signature'],
  ['with no signature', { ...signed(), sig: '?!' }, 'is not base64'],
])('a manifest %s: %s', (_what, manifest, refusal) => {
  // The first entry is no key at all, and must not keep the second from being tried.
  const said = manifestRefusal(manifest, ['no key', ours.open])
  if (refusal === null) expect(said).toBe(null)
  else expect(said).toContain(refusal)
})

test('a key that was taken back signs nothing any more', () => {
  const retired = new Set([keyId(ours.open)])
  expect(manifestRefusal(signed(), [ours.open], retired)).toContain('(one is retired)')
  // Retiring one key leaves the other's signatures valid.
  expect(manifestRefusal(signed({}, other.secret), [ours.open, other.open], retired)).toBe(null)
})

test('the list of retired keys counts only whole, and signed by the root key', () => {
  const list = signRetired([keyId(ours.open).toUpperCase(), keyId(other.open)], root.secret)
  expect(retiredIds(list, root.open)).toEqual([keyId(ours.open), keyId(other.open)].sort())
  expect(retiredIds(list, ours.open)).toBe(null)
  // Emptying a signed list gives null, not an empty list that would read as "nothing is retired".
  expect(retiredIds({ ...list, retired: [] }, root.open)).toBe(null)
  // Rightly signed, but `abc` is no key id, and one bad entry voids the list.
  expect(retiredIds(signRetired(['abc'], root.secret), root.open)).toBe(null)
  expect(retiredIds(null, root.open)).toBe(null)
})

// Versions compare part by part as numbers: 2.9.9 lies below 2.10.0, though as text it would sort
// above. A maximum of `2.10` still admits 2.10.0, and a sequence equal to the last one applied
// passes.
test.each<[Partial<UiManifest>, object, string | null]>([
  [{}, {}, null],
  [{ minAppVersion: '2.9.9', maxAppVersion: '2.10' }, {}, null],
  [{}, { lastSeq: 8 }, 'older than the UI last applied here (7 < 8)'],
  [{}, { bundledSeq: 9 }, "older than the UI this app's installer carries (7 < 9)"],
  [{ minAppVersion: '2.10.1' }, {}, 'b7 needs app 2.10.1 or newer'],
  [{ maxAppVersion: '2.9.9' }, {}, 'made for apps up to 2.9.9, and this one is newer (2.10.0)'],
])('%j where %j is known: %s', (more, facts, refusal) => {
  // `facts` comes last, so a row replaces just the values it names.
  const said = rollbackRefusal(signed(more), { lastSeq: 7, bundledSeq: 0, appVersion: '2.10.0', ...facts })
  if (refusal === null) expect(said).toBe(null)
  else expect(said).toContain(refusal)
})
