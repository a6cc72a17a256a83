export const DOWNLOAD_LIMIT_DEFAULT = 100 * 1024 ** 3

export function engineSettingsPath(): string {
  throw new Error('not built yet')
}

export function readEngineSettings(): Record<string, unknown> {
  throw new Error('not built yet')
}

/** The most bytes a download may bring without being asked; null when the limit is off. */
export function downloadLimitGet(): { limit: number | null; isDefault: boolean } {
  throw new Error('not built yet')
}

export function downloadLimitSet(
  _limit: number | null,
): { ok: true; limit: number | null } | { ok: false; limit: null; error: string } {
  throw new Error('not built yet')
}

/** The free space below which a download of unknown size is refused. */
export function unknownSizeFloor(_disk: number | null): number {
  throw new Error('not built yet')
}
