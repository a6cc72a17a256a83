export type IgnorePreset = {
  id: string
  group?: string
  label: string
  hint: string
  shows?: string[]
  patterns: string[]
}

export const IGNORE_PRESETS: readonly IgnorePreset[] = []

/** A copy of the presets, free for the caller to change. */
export function ignorePresets(): IgnorePreset[] {
  throw new Error('not built')
}
