import { readFileSync, renameSync, statfsSync } from 'node:fs'
import { asFields, isRecord, jsonOf } from '../base/json-of.ts'
import { replaceFile } from '../base/replace-file.ts'
import { GIB } from '../base/sizes.ts'
import type { KeyStore } from '../desktop/desktop.ts'
import { velloranPaths } from '../install/base-data-folder.ts'

type AppSettings = {
  /** Start at login, hidden. */
  autoStart: boolean
  /** The person's own keys for each way to capture; null where none shall do it. */
  captureShortcuts: Partial<Record<CaptureVerb, string[] | null>>
  zoomFactor: number
  captureQualityPreset: 'maximum' | 'balanced' | 'compact'
  captureBlobCapBytes: number
  captureDbCapBytes: number
  captureCapPolicy: string
  hasRecoveryPassphrase: boolean
}
export type CaptureVerb = 'colors' | 'screenshot' | 'snip'

export const DEFAULT_SETTINGS: Omit<AppSettings, 'captureBlobCapBytes'> = {
  autoStart: true,
  captureShortcuts: {},
  zoomFactor: 1.2,
  captureQualityPreset: 'balanced',
  captureDbCapBytes: 2 * GIB,
  captureCapPolicy: 'warn',
  hasRecoveryPassphrase: false,
}

let settings: AppSettings | undefined
let keyStore: KeyStore | undefined

/** The person's settings as they are now: the defaults, until they were loaded. */
export function appSettings(): Readonly<AppSettings> {
  settings ??= defaults()
  return settings
}

/** Called once the system's key store can be asked. */
export function loadSettings(store: KeyStore): void {
  keyStore = store
  const text = readSettingsFile(velloranPaths().settingsStore)
  settings = text === null ? defaults() : mainSettingsOf(text, defaults())
}

/** The defaults, with what the file says for each of their keys. */
function mainSettingsOf<Settings extends object>(text: string, defaults: Settings): Settings {
  const stored = asFields(jsonOf(text))
  const known = Object.entries(defaults).filter(([key, usual]) => isOfKind(stored[key], usual))
  return { ...defaults, ...Object.fromEntries(known.map(([key]) => [key, stored[key]])) }
}

/** Whether a value can stand in the place of the usual one: a number for a number, a record for a record. */
function isOfKind(value: unknown, usual: unknown): boolean {
  if (typeof usual === 'number') return Number.isFinite(value)
  return typeof usual === 'object' ? isRecord(value) : typeof value === typeof usual
}

/** Takes over what differs, and answers which settings those are. Throws when they can't be that, or be written down. */
export function changeSettings(partial: Record<string, unknown>): Set<string> {
  const now = appSettings() as Record<string, unknown>
  const given = Object.entries(partial).filter(([, value]) => value !== undefined)
  for (const [key, usual] of Object.entries(defaults())) {
    const value = partial[key]
    if (value !== undefined && !isOfKind(value, usual)) throw new Error(`not saved: ${key} can't be ${String(value)}`)
  }
  const changed = given.filter(([key, value]) => JSON.stringify(value) !== JSON.stringify(now[key]))
  if (changed.length > 0) {
    const next = { ...now, ...Object.fromEntries(given) } as AppSettings
    // One that could not be written is new again when the person tries once more.
    writeLocked(velloranPaths().settingsStore, JSON.stringify(next, null, 2))
    settings = next
  }
  return new Set(changed.map(([key]) => key))
}

/** Files that are the page's own. What it keeps there is nothing to us. */
const pageStore = (name: unknown): string => {
  if (name === 'settings') return velloranPaths().appStore
  throw new Error(`Unknown store: ${name}`)
}

export function readPageStore(name: unknown): string | null {
  return readSettingsFile(pageStore(name))
}

export function writePageStore(name: unknown, text: string | undefined): void {
  const file = pageStore(name)
  if (text === undefined) throw new Error('not saved: the text did not arrive')
  writeLocked(file, text)
}

/**
 * The JSON text of a settings file, plain or encrypted; null when there is none. One that can't be read is kept under
 * another name, so that the next change does not write over it.
 */
function readSettingsFile(path: string): string | null {
  const read = textOf(path)
  if (read === null) return null
  if ('text' in read) return read.text
  const aside = `${path}.unreadable-${Date.now()}`
  const what = `ALARM settings: ${path} could not be read: ${read.problem}`
  try {
    renameSync(path, aside)
    console.error(`${what}; kept as ${aside}, the defaults used, and a new file written on the next change`)
  } catch (error) {
    console.error(`${what}, and it could not be kept aside (${(error as Error).message})`)
  }
  return null
}

function textOf(path: string): { text: string } | { problem: string } | null {
  let bytes: Buffer
  try {
    bytes = readFileSync(path)
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return code === 'ENOENT' ? null : { problem: `it could not be read (${message})` }
  }
  if (bytes.length === 0) return { problem: 'it is empty' }
  let text: string
  // What the key store locks begins with neither.
  if ('{['.includes(String.fromCharCode(bytes[0]!))) text = bytes.toString('utf8')
  else if (!keyStore?.available()) return { problem: "it is encrypted and this system's key store is not available" }
  else {
    try {
      text = keyStore.unlock(bytes)
    } catch (error) {
      return { problem: `this system's key does not open it (${(error as Error).message})` }
    }
  }
  try {
    JSON.parse(text)
    return { text }
  } catch {
    return { problem: 'it is not JSON' }
  }
}

/** Encrypted wherever the system can. */
function writeLocked(file: string, text: string): void {
  const content = keyStore?.available() ? keyStore.lock(text) : text
  replaceFile(file, content, { temporary: `${file}.tmp`, mode: 0o600 })
}

function defaults(): AppSettings {
  return { ...DEFAULT_SETTINGS, captureBlobCapBytes: defaultBlobCapBytes() }
}

/** A tenth of the free space where captures lie, within 1 and 20 GB. */
export function defaultBlobCapBytes(folder = 'C:\\ProgramData'): number {
  try {
    const { bsize, bavail } = statfsSync(folder)
    return Math.min(20 * GIB, Math.max(GIB, Math.floor((bsize * bavail) / 10)))
  } catch {
    return 20 * GIB
  }
}

export function resetForTests(): void {
  settings = undefined
  keyStore = undefined
}
