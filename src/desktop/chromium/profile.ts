import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { asFields } from '../../base/json-of.ts'
import { readableText } from '../../base/readable-text.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { withAllMessages } from '../all-messages.ts'

/**
 * Settles what the browser takes from the last time: `folder` holds its data, and it must not run yet. It shows people each
 * change of the zoom, so pages had better begin with the one they will get: that of the last time, or `firstZoom`. The
 * console of its developer tools shows every message again. People are asked where a download goes: no page lays a program
 * among their files unseen. Nothing that people type is kept: it would lie there for everybody to read.
 */
export function prepareProfile(folder: string, firstZoom?: number): void {
  const profile = join(folder, 'Default')
  const file = join(profile, 'Preferences')
  try {
    const preferences = asFields(JSON.parse(readableText(file) ?? '{}'))
    const zoom = Number(readableText(join(folder, 'zoom'))) || firstZoom
    if (zoom) {
      // The browser counts zoom in steps of a fifth, for each kind of storage; "x" is the usual one.
      const { per_host_zoom_levels: _, ...partition } = asFields(preferences.partition)
      preferences.partition = { ...partition, default_zoom_level: { x: Math.log(zoom) / Math.log(1.2) } }
    }
    const tools = asFields(preferences.devtools)
    preferences.devtools = { ...tools, preferences: withAllMessages(asFields(tools.preferences)) }
    preferences.credentials_enable_service = false
    preferences.autofill = { ...asFields(preferences.autofill), profile_enabled: false }
    preferences.download = { ...asFields(preferences.download), prompt_for_download: true }
    mkdirSync(profile, { recursive: true })
    // Whole or not at all: on a full disk those of the last time stay.
    replaceFile(file, JSON.stringify(preferences), { flush: false })
  } catch {
    // Then people see the zoom being set.
  }
}

export function keepZoom(folder: string, factor: number): void {
  try {
    writeFileSync(join(folder, 'zoom'), String(factor))
  } catch {
    // Without it the next start begins with another zoom, and people see it being set.
  }
}
