import { rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { readFields } from '../../base/json-file.ts'
import { asFields } from '../../base/json-of.ts'
import { dropLeftTemporaries, privateDir, writePrivate } from '../../base/replace-file.ts'
import { isRecent } from '../../base/times.ts'
import { getBaseDataDir } from '../../install/base-data-folder.ts'

/** Tokens are reused only while they have more than this left. */
const REUSE_MARGIN_MS = 120_000
const MOST_KEPT = 4096
const REFUSAL_MS = 5 * 60_000

type Entry = { jwt: string; expiresAt: number }
type Refusal = { at: number; login: string; takenDown?: string }

/** What `vault-tokens.json` holds: the tokens made from one login, named by its fingerprint. */
type TokenFile = { fp: string; tokens: Record<string, Entry> }

const tokens = new Map<string, Entry & { login: string }>()
const refusals = new Map<string, Refusal>()
/** The token last dropped of each scope: a file that cannot be changed, as on a full disk, still offers it. */
const dropped = new Map<string, string>()

/** A token of this login that is still worth using, from memory or from the file that all processes share. */
export function keptToken(key: string, login: string): string | null {
  const inMemory = tokens.get(key)
  if (inMemory?.login === login && isFresh(inMemory)) return inMemory.jwt
  const file = readTokenFile()
  const onDisk = file?.fp === login && Object.hasOwn(file.tokens, key) ? file.tokens[key] : undefined
  if (!onDisk || !isFresh(onDisk) || dropped.get(key) === onDisk.jwt) return null
  tokens.set(key, { ...onDisk, login })
  return onDisk.jwt
}

export function keepMinted(key: string, entry: Entry, login: string): void {
  tokens.set(key, { ...entry, login })
  changeTokenFile(file => {
    const others = file?.fp === login ? Object.entries(file.tokens) : []
    const live = [...others, [key, entry] as const].filter(([, { expiresAt }]) => expiresAt > Date.now())
    return { fp: login, tokens: Object.fromEntries(live) }
  })
  if (tokens.size > MOST_KEPT) tokens.clear()
}

/** Drops the tokens and remembered refusals of some scopes. */
export function dropTokens(keys: string[]): void {
  const onDisk = new Map(Object.entries(readTokenFile()?.tokens ?? {}))
  for (const key of keys) {
    tokens.delete(key)
    refusals.delete(key)
    if (onDisk.has(key)) dropped.set(key, onDisk.get(key)!.jwt)
  }
  if (!keys.some(key => onDisk.has(key))) return
  changeTokenFile(file => {
    if (!file) return null
    return {
      fp: file.fp,
      tokens: Object.fromEntries(Object.entries(file.tokens).filter(([key]) => !keys.includes(key))),
    }
  })
}

/** Drops every token and every remembered refusal. */
export function clearVaultJwt(): void {
  tokens.clear()
  refusals.clear()
  try {
    rmSync(tokenFile(), { force: true })
    dropLeftTemporaries(dirname(tokenFile()))
  } catch {}
}

export function keepRefusal(key: string, login: string, begun: number, takenDown?: string): void {
  if (refusals.size > MOST_KEPT) refusals.clear()
  refusals.set(key, { at: begun, login, ...(takenDown === undefined ? {} : { takenDown }) })
}

export function keptRefusal(key: string, login: string): { takenDown?: string } | null {
  const refusal = refusals.get(key)
  return refusal?.login === login && isRecent(refusal.at, REFUSAL_MS) ? refusal : null
}

function isFresh(entry: Entry): boolean {
  return entry.expiresAt - Date.now() > REUSE_MARGIN_MS
}

function tokenFile(): string {
  return join(getBaseDataDir(), 'vault-tokens.json')
}

function readTokenFile(): TokenFile | null {
  const { fp, tokens: given } = readFields(tokenFile())
  if (typeof fp !== 'string') return null
  const entries = Object.entries(asFields(given)).flatMap(([key, value]) => {
    const { jwt, expiresAt } = asFields(value)
    return typeof jwt === 'string' && typeof expiresAt === 'number' ? [[key, { jwt, expiresAt }] as const] : []
  })
  return { fp, tokens: Object.fromEntries(entries) }
}

/** The file only spares other processes a request: when it cannot be changed, memory serves. */
function changeTokenFile(change: (file: TokenFile | null) => TokenFile | null): void {
  const path = tokenFile()
  try {
    privateDir(getBaseDataDir())
    withFileLock(path, () => {
      const changed = change(readTokenFile())
      if (changed) writePrivate(path, JSON.stringify(changed), { flush: false })
    })
  } catch {}
}

export function resetForTests(): void {
  for (const kept of [tokens, refusals, dropped]) kept.clear()
}
