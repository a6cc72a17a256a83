/*
 * Creates an empty project from a name and an optional folder. Names and places are checked before
 * anything is made; then the folder is created, registered and handed to the import, in that
 * order, so a failed registration can still be undone.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { makeFolders } from '../../base/files-and-folders.ts'
import { refused } from '../../base/refused.ts'
import { realPlace } from '../../install/path-key.ts'
import { uniqueHome } from '../projects/new-project-folder.ts'
import { givenName } from '../projects/project-names.ts'
import type { ProjectsFile } from '../projects/project-record.ts'
import { loadProjects } from '../projects/projects-file.ts'
import { beginImport, registerProject } from './add-folder.ts'
import { IS_PROJECT, rootClash } from './folder-refusal.ts'

type Created = { ok: true; path: string } | { ok: false; error: string }

/** Makes and registers a new empty project, in the folder given or in one of its own. */
export function createProject(name: string, folder?: string): Created {
  const called = givenName(name)
  if (called === '') return refused('give the project a name')
  const file = loadProjects()
  // Case is ignored: "plans" is refused while "Plans" exists.
  if (file.projects.some(record => record.name.toLowerCase() === called.toLowerCase()))
    return refused('a project with that name exists here')
  // A blank folder counts as none given, and the project gets a home of its own.
  const chosen = folder?.trim()
  const refusal = chosen ? chosenRefusal(file, chosen) : undefined
  if (refusal) return refused(refusal)
  const path = chosen ? realPlace(chosen) : uniqueHome(called)
  let made: string | undefined
  try {
    made = makeFolders(path)
  } catch (error) {
    return refused(`could not create the folder: ${(error as Error).message}`)
  }
  const saved = registerProject(path, called)
  if (!saved.ok) {
    // `made` is unset if nothing had to be created, so an empty folder that was there before
    // stays.
    if (made) rmSync(made, { recursive: true, force: true })
    return saved
  }
  beginImport(path)
  return { ok: true, path }
}

function chosenRefusal(file: ProjectsFile, folder: string): string | undefined {
  if (!isAbsolute(folder)) return 'give a full path for the folder'
  const clash = rootClash(file, folder)
  if (clash) return clash === IS_PROJECT ? 'a project already lives in that folder' : clash
  // A folder that doesn't exist yet passes. A path to a file makes `readdirSync` throw, which
  // becomes the refusal below.
  try {
    return existsSync(folder) && readdirSync(folder).length > 0
      ? 'that folder is not empty. Switch to Existing folder to take a folder that already has files in it'
      : undefined
  } catch (error) {
    return `could not read that folder: ${(error as Error).message}`
  }
}
