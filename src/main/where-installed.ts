import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** Where this application lies. */
export type Install = {
  isPackaged: boolean
  version: string
  /** Holds `assets/`. */
  applicationFolder: string
  /** Holds `ui/` and `velloran/`. */
  resourcesFolder: string
}

declare const __VERSION__: string

/** Built programs lie three folders deep. */
const HOUSE = join(import.meta.dirname, '../../..')

export function thisInstall(): Install {
  // Electron sets both; the second one only where it runs a folder of sources.
  const { resourcesPath, defaultApp } = process as { resourcesPath?: string; defaultApp?: boolean }
  const isPackaged = resourcesPath !== undefined && !defaultApp
  return {
    isPackaged,
    version: __VERSION__,
    applicationFolder: HOUSE,
    resourcesFolder: isPackaged ? resourcesPath : join(HOUSE, 'resources'),
  }
}

/** The script of the command-line tool, which also runs the background service; null where it is missing. */
export function shareCliScript(install: Install): string | null {
  return scriptPlaces(install, 'share-cli.js').find(existsSync) ?? null
}

/** Where a script that ships with the application may lie: installed, else as the checkout built it. */
export function scriptPlaces({ resourcesFolder, applicationFolder }: Install, name: string): string[] {
  return [join(resourcesFolder, 'velloran', name), join(applicationFolder, 'dist', 'quarn', 'program', name)]
}
