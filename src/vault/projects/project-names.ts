import { lstatSync } from 'node:fs'
import { join, parse } from 'node:path'
import type { ProjectsFile } from './project-record.ts'

const TRIES = 999

/** A project's name as a person gave it, cut where it is too long. */
export function givenName(name: string, most = 60): string {
  return [...name.trim()].slice(0, most).join('')
}

/** The name, or the first free one made of it, for a file put into a folder. */
export function freeName(folder: string, name: string): string {
  // A link that leads nowhere takes its name too.
  const isFree = (candidate: string) => !lstatSync(join(folder, candidate), { throwIfNoEntry: false })
  if (isFree(name)) return name
  // ".env" has no extension: as "-2.env" it would be shared.
  const { name: base, ext: end } = parse(name)
  for (let n = 2; n <= TRIES; n++) {
    const next = `${base}-${n}${end}`
    if (isFree(next)) return next
  }
  return `${base}-${Date.now()}${end}`
}

/** The name, or the first made of it that no project has. */
export function uniqueNameIn(file: Readonly<ProjectsFile>, name: string): string {
  const wanted = givenName(name, 56) || 'project'
  const taken = new Set(file.projects.map(record => record.name.toLowerCase()))
  if (!taken.has(wanted.toLowerCase())) return wanted
  for (let n = 2; n <= TRIES; n++) if (!taken.has(`${wanted}-${n}`.toLowerCase())) return `${wanted}-${n}`
  return `${wanted}-${Date.now().toString(36)}`
}
