/*
 * Publishes one user interface as a signed bundle and looks after the keys that vouch for it.
 * Publishing zips a folder, hashes the bundle, signs a manifest with the newest signing key and
 * replaces the stored row, which newestInterface then reads. Retiring appends a fresh key, so the
 * last place in the list means in use and the earlier places mean retired. The root key signs the
 * list of retired ids, apart from the keys that it speaks about.
 */
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join, sep } from 'node:path'
import {
  keyId,
  type RetiredKeys,
  signManifest,
  signRetired,
  type UiManifest,
} from '../../../src/vault/rules/signed-ui.ts'
import { type ArchivedFile, archiveFrom } from '../archive/archive.ts'
import { zipOf } from '../archive/zip.ts'
import { type CloudState, putSetting, setting } from './cloud-state.ts'
import { type KeyPair, newKeyPair, privateKeyOf } from './key-pairs.ts'

/** The keys that sign interfaces, the newest last, and the one that signs which of them were taken back. */
function interfaceKeys(state: CloudState): { signing: KeyPair[]; root: KeyPair } {
  const signing = setting(state, 'interface-keys', () => JSON.stringify([newKeyPair()]))
  return { signing: JSON.parse(signing), root: JSON.parse(setting(state, 'interface-root-key', newRootKey)) }
}

/** Tells an application in development whose interfaces it may take. */
export function interfaceTrust(state: CloudState): Record<string, string> {
  const { signing, root } = interfaceKeys(state)
  return {
    VELLORAN_UI_SIGNING_KEYS: signing.map(key => key.public).join(','),
    VELLORAN_UI_ROOT_KEY: root.public,
  }
}

/** Packs the page in a folder, signs it, and has it take the place of the one before. */
export function publishInterface(state: CloudState, folder: string): UiManifest {
  const archive = zipOf(filesIn(folder), Date.now())
  if (!archive) throw new Error('the page is too large for a bundle')
  const bundle = Buffer.concat([...archiveFrom(archive, 0)])
  const sha256 = createHash('sha256').update(bundle).digest('hex')
  const build = sha256.slice(0, 12)
  // The number is read before the old row is deleted below, so it keeps rising: a stored 4 gives
  // 5, and an empty table gives 1.
  const seq = Number(state.prepare('SELECT max(seq) FROM interfaces').pluck().get() ?? 0) + 1
  const newest = interfaceKeys(state).signing.at(-1)!
  const manifest = signManifest({ build, url: `bundles/${build}.zip`, sha256, seq }, privateKeyOf(newest))
  state.prepare('DELETE FROM interfaces').run()
  state
    .prepare('INSERT INTO interfaces (seq, manifest, bundle) VALUES (?, ?, ?)')
    .run(seq, JSON.stringify(manifest), bundle)
  return manifest
}

export function newestInterface(state: CloudState): { manifest: UiManifest; bundle: Buffer } | undefined {
  const row = state.prepare('SELECT manifest, bundle FROM interfaces').get() as
    | { manifest: string; bundle: Buffer }
    | undefined
  return row && { manifest: JSON.parse(row.manifest), bundle: row.bundle }
}

/** Takes the key that signs back, for another one; answers the id of the old. */
export function retireInterfaceKey(state: CloudState): string {
  const { signing } = interfaceKeys(state)
  // Old keys stay in the list, because retiredInterfaceKeys knows them by standing before the last
  // one. The stored interface keeps its old signature until the next publish.
  putSetting(state, 'interface-keys', JSON.stringify([...signing, newKeyPair()]))
  return keyId(signing.at(-1)!.public)
}

/**
 * With keys A, B and C in the list, the answer names A and B; before the first retirement it names
 * none.
 */
export function retiredInterfaceKeys(state: CloudState): RetiredKeys {
  const { signing, root } = interfaceKeys(state)
  return signRetired(
    signing.slice(0, -1).map(key => keyId(key.public)),
    privateKeyOf(root),
  )
}

function newRootKey(): string {
  return JSON.stringify(newKeyPair())
}

function filesIn(folder: string): ArchivedFile[] {
  const entries = readdirSync(folder, { withFileTypes: true, recursive: true }).filter(entry => entry.isFile())
  return entries.map(entry => {
    const file = join(entry.parentPath, entry.name)
    const bytes = readFileSync(file)
    // Joining with the separator normalizes the folder and ends it with exactly one, so for `/ui`
    // the file `/ui/js/a.js` loses four characters and becomes `js/a.js`.
    const path = file.slice(join(folder, sep).length).replaceAll(sep, '/')
    return { path, size: bytes.length, read: (start, end) => bytes.subarray(start, end) }
  })
}
