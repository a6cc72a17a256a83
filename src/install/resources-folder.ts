import { basename, dirname, join } from 'node:path'
import { desktopPlatform } from './desktop-platform.ts'

/**
 * The folder in which `velloran/` holds what ships beside the application: the engine, and which install this is. Without
 * the desktop runtime a program finds it from its own place, so that all programs of an install take the same.
 */
export function resourcesFolder(): string {
  return desktopPlatform()?.resourcesPath ?? fromOwnPlace()
}

/** Programs lie three folders deep in the application, or beside it. */
function fromOwnPlace(): string {
  const here = import.meta.dirname
  if (basename(here) === 'velloran') return dirname(here)
  const application = join(here, '../../..')
  return basename(application) === 'app' ? dirname(application) : join(application, 'resources')
}
