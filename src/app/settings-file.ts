import { readFileSync, renameSync } from 'node:fs'
import { asFields, isRecord, jsonOf } from '../base/json-of.ts'

/** What reading a settings file does outside of it. */
export type SettingsIo = {
  read(path: string): Uint8Array
  rename(from: string, to: string): void
  /** Absent while the system's key store is not available. */
  decrypt?: (bytes: Uint8Array) => string
  log(line: string): void
  now(): number
}

export function nodeIo(decrypt?: (bytes: Uint8Array) => string): SettingsIo {
  return {
    read: readFileSync,
    rename: renameSync,
    ...(decrypt && { decrypt }),
    log: line => console.error(line),
    now: Date.now,
  }
}

/**
 * The JSON text of a settings file, plain or encrypted; null when there is none. One that can't be read is kept under
 * another name, so that the next change does not write over it.
 */
export function readSettingsFile(path: string, io: SettingsIo): string | null {
  const read = textOf(path, io)
  if (read === null) return null
  if ('text' in read) return read.text
  const aside = `${path}.unreadable-${io.now()}`
  const what = `ALARM settings: ${path} could not be read: ${read.problem}`
  try {
    io.rename(path, aside)
    io.log(`${what}; kept as ${aside}, the defaults used, and a new file written on the next change`)
  } catch (error) {
    io.log(`${what}, and it could not be kept aside (${(error as Error).message})`)
  }
  return null
}

/** The defaults, with what the file says for each of their keys. */
export function mainSettingsOf<Settings extends object>(text: string, defaults: Settings): Settings {
  const stored = asFields(jsonOf(text))
  const known = Object.entries(defaults).filter(([key, usual]) => isOfKind(stored[key], usual))
  return { ...defaults, ...Object.fromEntries(known.map(([key]) => [key, stored[key]])) }
}

/** Whether a value can stand in the place of the usual one: a number for a number, a record for a record. */
export function isOfKind(value: unknown, usual: unknown): boolean {
  if (typeof usual === 'number') return Number.isFinite(value)
  return typeof usual === 'object' ? isRecord(value) : typeof value === typeof usual
}

function textOf(path: string, io: SettingsIo): { text: string } | { problem: string } | null {
  let bytes: Uint8Array
  try {
    bytes = io.read(path)
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return code === 'ENOENT' ? null : { problem: `it could not be read (${message})` }
  }
  if (bytes.length === 0) return { problem: 'it is empty' }
  let text: string
  // What the key store locks begins with neither.
  if ('{['.includes(String.fromCharCode(bytes[0]!))) text = Buffer.from(bytes).toString('utf8')
  else if (!io.decrypt) return { problem: "it is encrypted and this system's key store is not available" }
  else {
    try {
      text = io.decrypt(bytes)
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
