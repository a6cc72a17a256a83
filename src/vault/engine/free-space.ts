import { existsSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { dirname } from 'node:path'
import { Refusal } from '../../base/refused.ts'
import { fmtSize } from '../../base/sizes.ts'
import { isRecent } from '../../base/times.ts'
import { type Verb, writesDisk } from './verbs.ts'

const FREE_SPACE_TTL_MS = 4000
const FLOOR_BYTES = 512 * 1024 ** 2

const freeSpaceMemo = new Map<string, { at: number; free: number | null }>()
let floor: number | undefined

/** Bytes free to this user on the drive that holds a path, or null when that cannot be told. */
export async function freeBytesFor(path: string): Promise<number | null> {
  const set = process.env.VELLORAN_FREE_BYTES
  if (set && Number.isFinite(Number(set))) return Number(set)
  const folder = freeSpacePathFor(path)
  const kept = freeSpaceMemo.get(folder)
  if (kept && isRecent(kept.at, FREE_SPACE_TTL_MS)) return kept.free
  const free = await measure(folder)
  freeSpaceMemo.set(folder, { at: Date.now(), free })
  return free
}

async function measure(folder: string): Promise<number | null> {
  try {
    const { bavail, bsize } = await statfs(folder)
    const free = bavail * bsize
    return Number.isFinite(free) ? free : null
  } catch {
    return null
  }
}

/** The path itself, or the nearest folder above it that exists. */
export function freeSpacePathFor(path: string): string {
  let at = path
  while (!existsSync(at) && dirname(at) !== at) at = dirname(at)
  return at
}

/** Why a run that writes may not start on the drive of a folder, or null. */
export async function diskRefusal(root: string, run: Verb): Promise<string | null> {
  return writesDisk(run) ? fullDriveRefusal(root) : null
}

/** The same for work of several steps, which asks before the first one: the engine would only refuse a later one. */
export async function fullDriveRefusal(root: string): Promise<string | null> {
  const least = minFreeBytes()
  if (least <= 0) return null
  const free = await freeBytesFor(root)
  if (free === null || free >= least) return null
  return `this drive has ${fmtSize(free)} free and needs at least ${fmtSize(least)} to write safely. Nothing was changed. Clear some space and try again.`
}

/** Whether such work would be refused now, whatever was measured a moment ago. */
export async function isDriveFull(folder: string): Promise<boolean> {
  freeSpaceMemo.clear()
  return (await fullDriveRefusal(folder)) !== null
}

/** Ends such work where it throws its refusals. */
export async function needRoom(root: string): Promise<void> {
  const full = await fullDriveRefusal(root)
  if (full) throw new Refusal(full)
}

function minFreeBytes(): number {
  if (floor === undefined) {
    const set = process.env.VELLORAN_MIN_FREE_BYTES
    const bytes = set ? Number(set) : Number.NaN
    floor = Number.isFinite(bytes) && bytes >= 0 ? bytes : FLOOR_BYTES
  }
  return floor
}

export function resetForTests(): void {
  freeSpaceMemo.clear()
  floor = undefined
}
