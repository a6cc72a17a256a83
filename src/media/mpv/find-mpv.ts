import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { systemProgram } from '../../base/system-program.ts'
import type { Facts } from '../../desktop/desktop.ts'

type Places = Pick<Facts, 'resourcesFolder' | 'applicationFolder'>

/** The film player's program: ours, else one that the person installed. */
export function findMpv({ resourcesFolder, applicationFolder }: Places): string | undefined {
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
export function findControls({ resourcesFolder, applicationFolder }: Places): string | undefined {
  return [
    join(resourcesFolder, 'velloran', 'mpv-ui'),
    join(applicationFolder, 'resources', 'mpv-ui'),
    // Sources and built programs alike lie three folders deep in a checkout.
    join(import.meta.dirname, '../../../resources', 'mpv-ui'),
  ]
    .map(folder => join(folder, 'velloran_controls.lua'))
    .find(file => existsSync(file))
}
