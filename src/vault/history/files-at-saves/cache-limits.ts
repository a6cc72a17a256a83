import { keepEngineSetting, readEngineSettings } from '../../../install/engine-settings.ts'
import { dirBytes } from './dir-bytes.ts'
import { shadowRoot } from './old-files-cache.ts'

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
  shadowBytes = undefined
  warmDepth = undefined
}
