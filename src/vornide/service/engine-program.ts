import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { desktopPlatform } from '../../install/desktop-platform.ts'
import { identity } from '../../install/install-identity.ts'

/** The search service's program as it came with the application, or null. A development run may name another one. */
export function getVornideExePath(): string | null {
  const platform = desktopPlatform()
  const named = platform?.isPackaged ? '' : (process.env.VELLORAN_VORNIDE_EXE ?? '').trim()
  const shipped = platform ? join(platform.resourcesPath, 'velloran', identity().engineExe) : ''
  return [named, shipped].find(path => path !== '' && existsSync(path)) ?? null
}
