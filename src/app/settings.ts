import { statfsSync } from 'node:fs'
import { replaceFile } from '../base/replace-file.ts'
import { GIB } from '../base/sizes.ts'
import type { KeyStore } from '../desktop/desktop.ts'
import { velloranPaths } from '../install/base-data-folder.ts'
import { isOfKind, mainSettingsOf, nodeIo, readSettingsFile, type SettingsIo } from './settings-file.ts'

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
  const text = readSettingsFile(velloranPaths().settingsStore, settingsIo())
  settings = text === null ? defaults() : mainSettingsOf(text, defaults())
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
  return readSettingsFile(pageStore(name), settingsIo())
}

export function writePageStore(name: unknown, text: string | undefined): void {
  const file = pageStore(name)
  if (text === undefined) throw new Error('not saved: the text did not arrive')
  writeLocked(file, text)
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

function defaults(): AppSettings {
  return { ...DEFAULT_SETTINGS, captureBlobCapBytes: defaultBlobCapBytes() }
}

function settingsIo(): SettingsIo {
  const store = keyStore?.available() ? keyStore : undefined
  return nodeIo(store && (bytes => store.unlock(bytes)))
}

/** Encrypted wherever the system can. */
function writeLocked(file: string, text: string): void {
  const content = keyStore?.available() ? keyStore.lock(text) : text
  replaceFile(file, content, { temporary: `${file}.tmp`, mode: 0o600 })
}

export function resetForTests(): void {
  settings = undefined
  keyStore = undefined
}
