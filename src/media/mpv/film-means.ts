import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { systemProgram } from '../../base/run-program.ts'
import type { Facts } from '../../desktop/desktop.ts'
import { isOwnStream } from '../streaming/media-server.ts'
import { type FilmWindow, filmWindows, writeFilmKeys } from './film-window.ts'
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

const STREAMED = /^http:\/\/127\.0\.0\.1:\d{2,5}\/[0-9a-f]{48}\/s\/[0-9a-f]{32}\/[^/?#]+$/

/** A place on another computer: only to look whether it is there would tell that computer who asks. */
export const isShare = (text: string): boolean => /^[\\/]{2}/.test(text)

export const isOurStream = (text: string): boolean => STREAMED.test(text) && isOwnStream(text)

/** The player opens files of this computer and our own streams, and nothing from the net. */
export function mayPlay(source: string): boolean {
  if (source === '' || source.includes('\0')) return false
  if (isOurStream(source)) return true
  return !/^[a-z][a-z\d+.-]*:\/\//i.test(source) && !isShare(source) && existsSync(source)
}

type Places = Pick<Facts, 'resourcesFolder' | 'applicationFolder'>

/** The film player's program: ours, else one that the person installed. */
function findMpv({ resourcesFolder, applicationFolder }: Places): string | undefined {
  const installed = [process.env.ProgramFiles, process.env['ProgramFiles(x86)']].flatMap(folder =>
    folder ? [join(folder, 'MPV Player', 'mpv.exe'), join(folder, 'mpv', 'mpv.exe')] : [],
  )
  const places = [
    join(resourcesFolder, 'velloran', 'mpv', 'mpv.exe'),
    join(applicationFolder, 'resources', 'mpv', 'mpv.exe'),
    ...installed,
  ]
  return places.find(place => existsSync(place)) ?? onSearchPath()
}

function onSearchPath(): string | undefined {
  try {
    const found = execFileSync(systemProgram('where', 'win32'), ['$PATH:mpv.exe'], {
      encoding: 'utf8',
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    const [first = ''] = found.split(/\r?\n/)
    return existsSync(first) ? first : undefined
  } catch {
    return undefined
  }
}

/** The script that draws the film's buttons; its fonts and a short clip lie beside it. */
function findControls({ resourcesFolder, applicationFolder }: Places): string | undefined {
  return [
    join(resourcesFolder, 'velloran', 'mpv-ui'),
    join(applicationFolder, 'resources', 'mpv-ui'),
    // Sources and built programs alike lie three folders deep in a checkout.
    join(import.meta.dirname, '../../../resources', 'mpv-ui'),
  ]
    .map(folder => join(folder, 'velloran_controls.lua'))
    .find(file => existsSync(file))
}
