import { createHash } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  type Stats,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { safeSegment } from '../../../base/file-names.ts'
import { sha256OfLarge } from '../../../base/file-sha256.ts'
import { dirBytes, entriesOf, statAt } from '../../../base/files-and-folders.ts'
import { keepEngineSetting, readEngineSettings } from '../../../install/engine-settings.ts'
import { pathKey } from '../../../install/path-key.ts'
import { vaultDir } from '../../engine/vault-paths.ts'
import { roomTest } from '../room-on-disk.ts'

/** The most lately used folders, which are never removed. */
const SHADOW_ALWAYS_KEEP = 2
/** What was used this lately may still be written, or read by whoever asked for it. */
const IN_USE_MS = 60_000

/** Where this machine keeps files of older saves: one folder per copy and save. */
export function shadowRoot(): string {
  return join(vaultDir(), '.cache', 'shadow')
}

export function shadowFolder(root: string, save: string): string {
  return join(shadowRoot(), `${nameOf(root)}-${save.slice(0, 16)}`)
}

/** Where a file lies in a save's folder; under a name made for it where the disk has none such, or gave it to another. */
export function shadowPlace(folder: string, path: string): string {
  if (roomTest(folder)(path)) return join(folder, path)
  return join(folder, '.renamed', shortHash(path), safeSegment(basename(path)))
}

/** Files found whole by this process, as they looked then. */
const whole = new Map<string, string>()

const lookOf = ({ size, mtimeMs }: Stats) => `${size} ${mtimeMs}`
const sumPlace = (folder: string, path: string) => join(folder, '.sums', shortHash(path))

/** Notes what a file holds that was just written, as a disk may damage it before somebody looks at it again. */
export async function noteSum(folder: string, path: string): Promise<void> {
  const file = shadowPlace(folder, path)
  try {
    const sum = await sha256OfLarge(file)
    mkdirSync(join(folder, '.sums'), { recursive: true })
    writeFileSync(sumPlace(folder, path), sum)
    whole.set(file, lookOf(statSync(file)))
  } catch {
    // Without it the file is written anew the next time.
  }
}

/** Whether a file is here, and is what was written. */
export async function isShadowWhole(folder: string, path: string): Promise<boolean> {
  const file = shadowPlace(folder, path)
  const kept = statAt(file)
  if (!kept?.isFile()) return false
  if (whole.get(file) === lookOf(kept)) return true
  const sum = await readFile(sumPlace(folder, path), 'utf8').catch(() => undefined)
  const isWhole = sum !== undefined && sum === (await sha256OfLarge(file))
  if (isWhole) whole.set(file, lookOf(kept))
  return isWhole
}

/** What the folders of one copy begin with. */
export function nameOf(root: string): string {
  return shortHash(pathKey(root))
}

function shortHash(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 12)
}

/** Drops every file kept of a copy's saves. Throws when one stays. */
export function forgetShadows(root: string): void {
  if (!existsSync(shadowRoot())) return
  const own = readdirSync(shadowRoot()).filter(name => name.startsWith(`${nameOf(root)}-`))
  for (const name of own) drop(join(shadowRoot(), name))
}

/** Windows deletes no file that may only be read. */
function drop(folder: string): void {
  if (process.platform === 'win32' && statSync(folder).isDirectory()) {
    for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true }))
      if (entry.isFile()) chmodSync(join(entry.parentPath, entry.name), 0o600)
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}

export function isShadowed(root: string, path: string, save: string): boolean {
  return existsSync(shadowPlace(shadowFolder(root, save), path))
}

/** Notes that a folder was used just now. */
export function touchShadow(folder: string): void {
  try {
    utimesSync(folder, new Date(), new Date())
  } catch {
    // It only looks older than it is.
  }
}

/** The cache is measured by reading all of it, which is too much to do for each file that is looked at. */
const MEASURED_MS = 60_000
let measured = { at: 0, bytes: 0 }

/** What the cache holds; files that other processes wrote count within a minute. */
export function shadowUse(): number {
  if (Date.now() - measured.at > MEASURED_MS) measured = { at: Date.now(), bytes: dirBytes(shadowRoot()) }
  return measured.bytes
}

export function noteShadowed(bytes: number): void {
  measured.bytes += bytes
}

/** Removes the folders used longest ago until the rest is within the budget; the one just written stays. */
export function pruneShadow(written: string, budget: number): void {
  const folders = usedFolders().sort((a, b) => b.usedAt - a.usedAt)
  let total = folders.reduce((sum, folder) => sum + folder.bytes, 0)
  for (const folder of folders.slice(SHADOW_ALWAYS_KEEP).reverse()) {
    if (total <= budget) break
    if (folder.path === written || Date.now() - folder.usedAt < IN_USE_MS) continue
    try {
      drop(folder.path)
      total -= folder.bytes
    } catch {
      // The next file written tries again.
    }
  }
  measured = { at: Date.now(), bytes: total }
}

function usedFolders(): { path: string; usedAt: number; bytes: number }[] {
  return entriesOf(shadowRoot()).flatMap(({ name }) => {
    const path = join(shadowRoot(), name)
    try {
      return [{ path, usedAt: statSync(path).mtimeMs, bytes: dirBytes(path) }]
    } catch {
      return []
    }
  })
}

const SHADOW_LEAST = 64 * 1024 ** 2
const SHADOW_DEFAULT = 2 * 1024 ** 3
const WARM_MOST = 500
const WARM_DEFAULT = 25

let shadowBytes: number | undefined
let warmDepth: number | undefined

/** How many bytes of old files this machine may keep. */
export function shadowBudget(): number {
  shadowBytes ??=
    Number(process.env.VELLORAN_SHADOW_CACHE_BYTES) || Number(readEngineSettings().shadowCacheBytes) || SHADOW_DEFAULT
  return shadowBytes
}

/** For how many of the newest saves files are written ahead. */
export function warmingDepth(): number {
  warmDepth ??= Number(process.env.VELLORAN_WARM_DEPTH) || WARM_DEFAULT
  return warmDepth
}

export function cacheLimits(): { shadowBytes: number; warmDepth: number; usedBytes: number } {
  return { shadowBytes: shadowBudget(), warmDepth: warmingDepth(), usedBytes: dirBytes(shadowRoot()) }
}

/** Changes for good how many bytes of old files this machine may keep. */
export function keepCacheSize(bytes: number): ReturnType<typeof setCacheLimits> {
  const limits = setCacheLimits({ shadowBytes: bytes })
  keepEngineSetting('shadowCacheBytes', limits.shadowBytes)
  return limits
}

/** Changes the limits until this process ends; what is no number changes nothing. */
export function setCacheLimits(limits: {
  shadowBytes?: unknown
  warmDepth?: unknown
}): { ok: true } & ReturnType<typeof cacheLimits> {
  if (isNumber(limits.shadowBytes)) shadowBytes = Math.max(SHADOW_LEAST, Math.round(limits.shadowBytes))
  if (isNumber(limits.warmDepth)) warmDepth = Math.max(0, Math.min(WARM_MOST, Math.round(limits.warmDepth)))
  return { ok: true, ...cacheLimits() }
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value)
}

export function resetForTests(): void {
  whole.clear()
  shadowBytes = undefined
  warmDepth = undefined
}
