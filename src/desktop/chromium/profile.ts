import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

type Preferences = { partition?: { default_zoom_level?: Record<string, number>; per_host_zoom_levels?: unknown } }

/**
 * The browser shows people each change of the zoom, so pages had better begin with the one they will get: that of the last
 * time, or `first`. `folder` holds the browser's data, and the browser must not run yet.
 */
export function beginWithLastZoom(folder: string, first?: number): void {
  const profile = join(folder, 'Default')
  const file = join(profile, 'Preferences')
  const factor = Number(read(join(folder, 'zoom'))) || first
  if (!factor) return
  try {
    const preferences = JSON.parse(read(file) ?? '{}') as Preferences
    // The browser counts zoom in steps of a fifth, for each kind of storage; "x" is the usual one.
    preferences.partition = { ...preferences.partition, default_zoom_level: { x: Math.log(factor) / Math.log(1.2) } }
    delete preferences.partition.per_host_zoom_levels
    mkdirSync(profile, { recursive: true })
    writeFileSync(file, JSON.stringify(preferences))
  } catch {
    // Then people see the zoom being set.
  }
}

export function keepZoom(folder: string, factor: number): void {
  const file = join(folder, 'zoom')
  if (read(file) !== String(factor)) writeFileSync(file, String(factor))
}

function read(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}
