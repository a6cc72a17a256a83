import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Facts } from '../../desktop/desktop.ts'
import { writeFilmKeys } from './film-keys.ts'
import { type FilmWindow, filmWindows } from './film-window.ts'
import { findControls, findMpv } from './find-mpv.ts'
import type { Handle, windowsCalls } from './windows-calls.ts'

/** What films in the page need of this computer. */
export type FilmMeans = {
  mpv: string
  windowIn(parent: Handle): FilmWindow | undefined
  /** The file that says what keys do. */
  keys: string
  /** The script that draws the buttons, and a moment of film that readies mpv. */
  controls?: string
  clip?: string
}

/** Nothing when something is missing: films then play in the page itself, or not at all. */
export function filmMeans(facts: Facts, calls: typeof windowsCalls): FilmMeans | undefined {
  const mpv = findMpv(facts)
  if (!mpv) return undefined
  try {
    const keys = writeFilmKeys()
    const controls = findControls(facts)
    const clip = controls && join(dirname(controls), 'warm.mkv')
    return { mpv, windowIn: filmWindows(calls()), keys, controls, clip: clip && existsSync(clip) ? clip : undefined }
  } catch (error) {
    console.warn(`[media] films can't be shown in the window: ${(error as Error).message}`)
    return undefined
  }
}
