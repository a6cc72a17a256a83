import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { extname, join, resolve, sep } from 'node:path'
import { keyId, type RetiredKeys, signManifest, signRetired, type UiManifest } from '../../src/vault/rules/signed-ui.ts'
import { hashOf } from '../store/hashes.ts'
import { type ArchivedFile, archiveFrom, zipOf } from './archives.ts'
import type { Cloud } from './cloud-context.ts'
import { type CloudState, putSetting, setting } from './cloud-state.ts'
import { type Answer, refuse } from './http/answer.ts'
import { open, type Route } from './http/routes.ts'
import { type KeyPair, newKeyPair, privateKeyOf } from './keys.ts'

/** The page of the application, as it fetches it: signed, and with the keys that sign no more. */
export const interfaces: Route[] = [
  open('site', 'GET', '/ui/latest.json', cloud => {
    const newest = newestInterface(cloud.state)
    return newest ? { status: 200, json: newest.manifest } : refuse(404, 'not_found', 'no interface was published')
  }),
  open('site', 'GET', '/ui/ui-retired.json', cloud => ({ status: 200, json: retiredInterfaceKeys(cloud.state) })),
  open('site', 'GET', '/ui/bundles/:name', (cloud, ask) => bundle(cloud, ask.params.name!)),
  // For an install that lacks its own copy. Its files are named beside the address, which must end as a folder's.
  open('site', 'GET', '/app', () => ({ status: 302, headers: { location: '/app/' } })),
  open('site', 'GET', '/app/*', (_, ask) => file(ask.params.rest || 'index.html')),
]

function bundle(cloud: Cloud, name: string): Answer {
  const newest = newestInterface(cloud.state)
  if (newest?.manifest.url !== `bundles/${name}`) return refuse(404, 'not_found', 'there is no such bundle')
  const headers = { 'content-type': 'application/zip', 'content-length': String(newest.bundle.length) }
  return { status: 200, headers, bytes: [newest.bundle] }
}

/** Where the build puts it: beside this program. */
const FOLDER = resolve(import.meta.dirname, '..', 'page', 'app')
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.woff2': 'font/woff2',
}
const POLICY =
  "default-src 'self'; img-src 'self' data: http://127.0.0.1:*; media-src http://127.0.0.1:*; style-src 'self' 'unsafe-inline'; object-src 'none'; base-uri 'none'; frame-ancestors 'none'"

function file(path: string): Answer {
  const place = join(FOLDER, path)
  const isThere = place.startsWith(FOLDER + sep) && existsSync(place) && statSync(place).isFile()
  if (!isThere) return refuse(404, 'not_found', 'the page has no such file')
  const type = TYPES[extname(place)] ?? 'text/plain; charset=utf-8'
  const headers = { 'content-type': type, 'content-security-policy': POLICY, 'cache-control': 'no-cache' }
  return { status: 200, headers, bytes: [readFileSync(place)] }
}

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
  const sha256 = hashOf(bundle)
  const build = sha256.slice(0, 12)
  const seq = Number(state.prepare('SELECT max(seq) FROM interfaces').pluck().get() ?? 0) + 1
  const newest = interfaceKeys(state).signing.at(-1)!
  const manifest = signManifest({ build, url: `bundles/${build}.zip`, sha256, seq }, privateKeyOf(newest))
  state.prepare('DELETE FROM interfaces').run()
  state
    .prepare('INSERT INTO interfaces (seq, manifest, bundle) VALUES (?, ?, ?)')
    .run(seq, JSON.stringify(manifest), bundle)
  return manifest
}

function newestInterface(state: CloudState): { manifest: UiManifest; bundle: Buffer } | undefined {
  const row = state.prepare('SELECT manifest, bundle FROM interfaces').get() as
    | { manifest: string; bundle: Buffer }
    | undefined
  return row && { manifest: JSON.parse(row.manifest), bundle: row.bundle }
}

/** Takes the key that signs back, for another one; answers the id of the old. */
export function retireInterfaceKey(state: CloudState): string {
  const { signing } = interfaceKeys(state)
  putSetting(state, 'interface-keys', JSON.stringify([...signing, newKeyPair()]))
  return keyId(signing.at(-1)!.public)
}

function retiredInterfaceKeys(state: CloudState): RetiredKeys {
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
    const path = file.slice(join(folder, sep).length).replaceAll(sep, '/')
    return { path, size: bytes.length, read: (start, end) => bytes.subarray(start, end) }
  })
}
