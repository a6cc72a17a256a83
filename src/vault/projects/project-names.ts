import { basename, dirname } from 'node:path'
import { plainLine } from '../../base/plain-text.ts'
import type { ProjectsFile } from './project-record.ts'

const TRIES = 999

/** A project's name as a person gave it, cut where it is too long. */
export function givenName(name: string, most = 60): string {
  return [...name.trim()].slice(0, most).join('')
}

/**
 * The name as it stands, unless a project has it: two people may call theirs the same, and commands go by the name. Then
 * the project's folder and the one around it tell which is which, where that is given, else a number.
 */
export function freeNameIn(file: Readonly<ProjectsFile>, name: string, folder?: string): string {
  const [own, around] = folder === undefined ? [] : [folder, dirname(folder)].map(path => plainLine(basename(path)))
  const isFree = (name: string) => !file.projects.some(record => record.name.toLowerCase() === name.toLowerCase())
  const names = own ? [name, own, `${own} (${around})`] : [name]
  return names.find(isFree) ?? uniqueNameIn(file, name)
}

/** The name, or the first made of it that no project has. */
export function uniqueNameIn(file: Readonly<ProjectsFile>, name: string): string {
  const wanted = givenName(name, 56) || 'project'
  const taken = new Set(file.projects.map(record => record.name.toLowerCase()))
  if (!taken.has(wanted.toLowerCase())) return wanted
  for (let n = 2; n <= TRIES; n++) if (!taken.has(`${wanted}-${n}`.toLowerCase())) return `${wanted}-${n}`
  return `${wanted}-${Date.now().toString(36)}`
}
