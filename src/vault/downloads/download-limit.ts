import { GIB } from '../../base/sizes.ts'
import { keepEngineSetting, readEngineSettings } from '../../install/engine-settings.ts'

export const DOWNLOAD_LIMIT_DEFAULT = 100 * GIB

/** The most bytes that a download may bring without being asked; null when the limit is off. */
export function downloadLimitGet(): { limit: number | null; isDefault: boolean } {
  const { downloadLimit } = readEngineSettings()
  if (downloadLimit === undefined) return { limit: DOWNLOAD_LIMIT_DEFAULT, isDefault: true }
  return { limit: downloadLimit === null ? null : Number(downloadLimit), isDefault: false }
}

export function downloadLimitSet(
  limit: number | null,
): { ok: true; limit: number | null } | { ok: false; limit: null; error: string } {
  if (limit !== null && !(Number.isFinite(limit) && limit >= 0)) {
    return { ok: false, limit: null, error: 'a download limit is a size, or off' }
  }
  keepEngineSetting('downloadLimit', limit)
  return { ok: true, limit }
}

/** The free space below which a download of unknown size is refused. */
export function unknownSizeFloor(disk: number | null): number {
  return Math.max(2 * GIB, disk !== null && Number.isFinite(disk) ? Math.floor(disk * 0.05) : 0)
}
