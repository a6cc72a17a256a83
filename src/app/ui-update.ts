import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { readJsonOr } from '../base/json-file.ts'
import { asFields, asList } from '../base/json-of.ts'
import { paced } from '../base/pace.ts'
import { removeWhole } from '../base/remove-whole.ts'
import { moveFolderInTime, replaceFile } from '../base/replace-file.ts'
import { byText } from '../base/texts.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { desktopPlatform } from '../install/desktop-platform.ts'
import { wholeText } from '../vault/cloud/ask-cloud.ts'
import { clientHeaders, clientVersion } from '../vault/cloud/client-identity.ts'
import { isDevelopmentBuild, uiManifestUrl } from '../vault/cloud/origins.ts'
import { compareVersions } from '../vault/cloud/update-required.ts'
import { isSignedBy, keyId, manifestPayload, retiredPayload, type UiManifest } from '../vault/rules/signed-ui.ts'
import { activeBuildId, folderOf, isKnownBroken, servedUi, writePointer } from './ui-launch.ts'
import { extractZip } from './ui-zip.ts'

const FIRST_CHECK_MS = 300_000
const CHECK_INTERVAL_MS = 900_000
const MAX_BUNDLE_BYTES = 150 * 1024 * 1024
/** A bundle may come over a slow line; a manifest is a few lines. */
const BUNDLE_MS = 3_600_000
const MANIFEST_MS = 30_000
const MAX_MANIFEST_BYTES = 1024 * 1024

/** The public keys that are trusted: some sign interfaces, the root key only the list of keys that no longer may. */
type UiTrust = { signing: readonly string[]; root: string }

type UiUpdate = { updated: false } | { updated: true; build: string }
const NOTHING: UiUpdate = { updated: false }

let timer: NodeJS.Timeout | undefined

/** Looks for a newer interface from now on, again and again. */
export function startUiUpdateLoop(): void {
  if (timer) return
  const after = (ms: number) => {
    timer = setTimeout(
      async () => {
        const mine = timer
        await checkForUiUpdate()
        if (timer === mine) after(CHECK_INTERVAL_MS)
      },
      paced(jitter(ms)),
    ).unref()
  }
  after(FIRST_CHECK_MS)
}

export function stopUiUpdateLoop(): void {
  clearTimeout(timer)
  timer = undefined
}

/** So that not all computers ask at once. */
function jitter(ms: number): number {
  return Math.round(ms * (0.8 + Math.random() * 0.4))
}

/** Fetches the newest interface, if it is the makers' own and no step back, for the next start to serve. */
export async function checkForUiUpdate(trust: UiTrust = uiTrust()): Promise<UiUpdate> {
  const manifest = await fetchManifest(trust)
  if (!manifest || manifest.build === activeBuildId() || isKnownBroken(manifest.build)) return NOTHING
  const refusal = rollbackRefusal(manifest, {
    lastSeq: appliedSeq(),
    bundledSeq: bundledSeq(),
    appVersion: clientVersion(),
  })
  if (refusal) {
    console.log(`[ui-update] ${refusal}; skipping`)
    return NOTHING
  }
  const staging = join(getBaseDataDir(), 'ui-next')
  const target = join(getBaseDataDir(), folderOf(manifest.build))
  try {
    if (servedUi() !== target || !existsSync(join(target, 'index.html'))) {
      await removeWhole(staging)
      const bundle = await fetchBundle(manifest)
      if (!bundle || !(await isUnpacked(bundle, staging, target))) return NOTHING
    }
    return point(manifest)
  } catch (error) {
    console.error('[ui-update] failed:', error)
    return NOTHING
  } finally {
    await removeWhole(staging).catch(() => {})
  }
}

declare const __UI_SIGNING_KEYS__: string | undefined
declare const __UI_ROOT_KEY__: string | undefined

/**
 * The makers' public keys, written into a release when it is built, several with commas between them. A build without
 * them takes an interface from nobody; one for development from the cloud that it was pointed at.
 */
export function uiTrust(): UiTrust {
  const { VELLORAN_UI_SIGNING_KEYS: signing, VELLORAN_UI_ROOT_KEY: root } = isDevelopmentBuild() ? process.env : {}
  const built = typeof __UI_SIGNING_KEYS__ === 'string' ? __UI_SIGNING_KEYS__ : ''
  const builtRoot = typeof __UI_ROOT_KEY__ === 'string' ? __UI_ROOT_KEY__ : ''
  return { signing: (signing ?? built).split(',').filter(Boolean), root: root ?? builtRoot }
}

async function fetchManifest(trust: UiTrust): Promise<UiManifest | null> {
  try {
    const manifest = (await freshJson(uiManifestUrl())) as UiManifest | null
    if (!manifest) return null
    const { build, url, sha256 } = asFields(manifest)
    if (!isText(build) || !isText(url) || !/^[0-9a-f]{64}$/i.test(String(sha256))) {
      console.warn('[ui-update] manifest missing build/url/sha256, ignoring')
      return null
    }
    const refusal = manifestRefusal(manifest, trust.signing, await retiredKeys(trust.root))
    if (!refusal) return manifest
    console.warn(`[ui-update] ${refusal}; ignoring it`)
  } catch {}
  return null
}

/** What lies at an address now, past every cache; null when there is nothing. */
async function freshJson(address: string): Promise<unknown> {
  const answer = await ask(`${address}?t=${Date.now()}`, MANIFEST_MS)
  return answer.ok ? JSON.parse(await wholeText(answer, MAX_MANIFEST_BYTES)) : null
}

/** The keys that the makers ever took back. One that was is never trusted here again. */
async function retiredKeys(rootKey: string): Promise<ReadonlySet<string>> {
  const file = join(getBaseDataDir(), 'ui-retired.json')
  const { retired } = asFields(readJsonOr<unknown>(file, null))
  const known = new Set<string>(asList(retired).map(String))
  try {
    const news = retiredIds(await freshJson(new URL('ui-retired.json', uiManifestUrl()).href), rootKey)
    if (news?.some(id => !known.has(id))) {
      for (const id of news) known.add(id)
      replaceFile(file, JSON.stringify({ v: 1, retired: [...known].sort(byText) }))
    }
  } catch {}
  return known
}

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

/** The ids in a published list of retired keys, or null when the root key did not sign it or one of them is none. */
export function retiredIds(document: unknown, rootKey: string): string[] | null {
  const { v, retired, sig } = asFields(document)
  if (v !== 1 || !Array.isArray(retired) || typeof sig !== 'string') return null
  const ids = retired.map(id => String(id).toLowerCase())
  if (!ids.every(id => /^[0-9a-f]{16}$/.test(id))) return null
  return isSignedBy(rootKey, retiredPayload(ids), Buffer.from(sig, 'base64')) ? ids : null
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

function isSequence(seq: unknown): boolean {
  return Number.isInteger(Number(seq)) && Number(seq) >= 1
}

/** The bundle's bytes, when they are those that the manifest names. */
async function fetchBundle({ url, sha256 }: UiManifest): Promise<Buffer | undefined> {
  const answer = await ask(new URL(url, uiManifestUrl()).href, BUNDLE_MS)
  if (!answer.ok) return undefined
  const length = Number(answer.headers.get('content-length') ?? 0)
  const digest = createHash('sha256')
  const pieces: Uint8Array[] = []
  let size = 0
  if (length <= MAX_BUNDLE_BYTES) {
    for await (const piece of answer.body ?? []) {
      size += piece.length
      if (size > MAX_BUNDLE_BYTES) break
      digest.update(piece)
      pieces.push(piece)
    }
  }
  if (Math.max(length, size) > MAX_BUNDLE_BYTES) {
    await answer.body?.cancel().catch(() => {})
    console.warn(`[ui-update] bundle too large (${Math.max(length, size)}), refusing`)
    return undefined
  }
  const got = digest.digest('hex')
  if (got === sha256.toLowerCase()) return Buffer.concat(pieces)
  console.error(`[ui-update] hash mismatch, refusing (want ${sha256}, got ${got})`)
  return undefined
}

async function isUnpacked(bundle: Buffer, staging: string, target: string): Promise<boolean> {
  try {
    await extractZip(bundle, staging)
  } catch (error) {
    console.error(`[ui-update] the bundle does not unpack cleanly, refusing: ${(error as Error).message}`)
    return false
  }
  const names = await readdir(staging)
  const isWrapped = !names.includes('index.html') && names.length === 1
  const root = isWrapped ? join(staging, names[0]!) : staging
  if (!existsSync(join(root, 'index.html')) || !existsSync(join(root, 'app', 'index.html'))) {
    console.error('[ui-update] bundle has no index.html and app/index.html, refusing')
    return false
  }
  await removeWhole(target)
  await moveFolderInTime(root, target)
  return true
}

/** Has the next start serve a build. */
function point({ build, seq }: UiManifest): UiUpdate {
  writePointer({ v: 1, dir: folderOf(build), build, appVersion: clientVersion(), booting: 0 })
  try {
    replaceFile(seqFile(), JSON.stringify({ seq: Number(seq) }))
  } catch {}
  console.log(`[ui-update] staged build ${build}, active on next launch`)
  return { updated: true, build }
}

function appliedSeq(): number {
  return seqIn(seqFile())
}

/** Of the interface that came with the application. */
function bundledSeq(): number {
  const resources = desktopPlatform()?.resourcesPath
  return resources ? seqIn(join(resources, 'ui', 'ui-build.json')) : 0
}

function seqIn(file: string): number {
  const { seq } = asFields(readJsonOr<unknown>(file, null))
  return Number.isInteger(seq) && (seq as number) > 0 ? (seq as number) : 0
}

const seqFile = () => join(getBaseDataDir(), 'ui-seq.json')
const ask = (address: string, ms: number) =>
  fetch(address, { headers: clientHeaders(), signal: AbortSignal.timeout(ms) })
const isText = (value: unknown) => typeof value === 'string' && value !== ''
