import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { safeSegment } from '../../base/file-names.ts'
import { realPlace } from '../../install/path-key.ts'
import { givenName } from './project-names.ts'

/** The folder where projects live that the system makes. */
export function managedRoot(): string {
  return realPlace(join(homedir(), 'Velloran'))
}

/** A folder for a new project of this name that does not exist yet. */
export function uniqueHome(name: string): string {
  const home = join(managedRoot(), safeSegment(name))
  let free = home
  for (let n = 2; existsSync(free); n++) free = `${home}-${n}`
  return free
}

/** The folder a new project gets when the person names none. */
export function defaultHome(name: string): string {
  return uniqueHome(givenName(name) || 'project')
}

/** Where received projects are placed. */
export function receiveParentFor(): string {
  return managedRoot()
}

/** A folder name for a received project, from its cloud address, or its name where that has letters which no address takes. */
export function folderNameFor(address: string, name = ''): string {
  if (/[^\0-\x7f]/.test(name)) return name.trim()
  return address.replace(/-[a-z0-9]{12}$/, '') || address
}
