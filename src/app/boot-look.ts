import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonOr } from '../base/json-file.ts'
import { asFields } from '../base/json-of.ts'
import { replaceFile } from '../base/replace-file.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'

/** How the page looks, for what is drawn before it is there. */
export type BootLook = {
  theme: string
  bg: string
  ink: string
  monoLook?: string
  lightCodeEditor?: string
  graphiteWhiteBody?: boolean
  graphiteContrast?: string
}

const DEFAULT_BOOT_PAINT = { bg: '#E9EEF2', ink: '#1C2831' }

/** Undefined until the file was read. */
let known: BootLook | null | undefined

export function readBootLook(): BootLook | null {
  if (known === undefined) known = cleanLook(readJsonOr<unknown>(lookFile(), null))
  return known
}

/** The colours of the connecting page. */
export function bootPaint(): { bg: string; ink: string } {
  const { bg, ink } = readBootLook() ?? DEFAULT_BOOT_PAINT
  return { bg, ink }
}

/** Whether the page is light or dark, where it says so in these words. */
export function lightOrDark(): 'light' | 'dark' | undefined {
  const theme = readBootLook()?.theme
  return theme === 'light' || theme === 'dark' ? theme : undefined
}

/** Keeps what the page says of its look. Nothing that is no look, and no look twice. */
export function keepBootLook(given: unknown): void {
  const look = cleanLook(given)
  if (!look || JSON.stringify(look) === JSON.stringify(readBootLook())) return
  known = look
  try {
    replaceFile(lookFile(), JSON.stringify(look), { flush: false })
  } catch {}
}

export function forgetBootLook(): void {
  known = null
  try {
    rmSync(lookFile(), { force: true })
  } catch {}
}

/** The parts of a look that are what they should be, always in the same order; null without the needed ones. */
export function cleanLook(given: unknown): BootLook | null {
  const from = asFields(given)
  const [bg, ink] = [from.bg, from.ink].map(colour => (typeof colour === 'string' ? colour.trim() : ''))
  if (!isWord(from.theme) || !isColour(bg!) || !isColour(ink!)) return null
  return {
    theme: from.theme,
    bg: bg!,
    ink: ink!,
    ...(isWord(from.monoLook) && { monoLook: from.monoLook }),
    ...(isWord(from.lightCodeEditor) && { lightCodeEditor: from.lightCodeEditor }),
    ...(typeof from.graphiteWhiteBody === 'boolean' && { graphiteWhiteBody: from.graphiteWhiteBody }),
    ...(isWord(from.graphiteContrast) && { graphiteContrast: from.graphiteContrast }),
  }
}

function isWord(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z][a-z0-9-]{0,31}$/.test(value)
}

const COLOURS = [
  /^#[0-9a-f]{3,8}$/i,
  /^rgba?\(\s*[\d.]+%?\s*(?:,\s*[\d.]+%?\s*){2,3}\)$/i,
  /^color\(srgb(?:\s+[\d.]+){3}(?:\s*\/\s*[\d.]+)?\s*\)$/i,
]
/** Nothing else of what a style takes: it is written into the connecting page. */
function isColour(text: string): boolean {
  return COLOURS.some(form => form.test(text))
}

function lookFile(): string {
  return join(getBaseDataDir(), 'boot-look.json')
}

export function resetForTests(): void {
  known = undefined
}
