/*
 * Keeps named settings as one JSON object in the user-data folder; a write reads that object,
 * changes one name and replaces the whole file.
 */
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readFields } from '../base/json-file.ts'
import { replaceFile } from '../base/replace-file.ts'
import { vaultHost } from './vault-host.ts'

/** The settings of this machine that hold for every project. */
export function engineSettingsPath(): string {
  return join(vaultHost().userDataDir(), 'engine-settings.json')
}

export function readEngineSettings(): Record<string, unknown> {
  return readFields(engineSettingsPath())
}

export function keepEngineSetting(name: string, value: unknown): void {
  const path = engineSettingsPath()
  mkdirSync(dirname(path), { recursive: true })
  // An undefined value removes its name, since JSON.stringify leaves it out.
  replaceFile(path, JSON.stringify({ ...readEngineSettings(), [name]: value }, null, 2))
}
