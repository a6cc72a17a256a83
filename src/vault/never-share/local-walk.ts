import { join, resolve } from 'node:path'
import { entriesOf, entriesRead } from '../../base/files-and-folders.ts'
import { inSteps } from '../../base/pause.ts'
import type { PathTest } from '../rules/never-share-rules.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { neverSharedTest } from './is-never-shared.ts'
import { DOT_IGNORE } from './never-share-list.ts'

/** Per project and folder asked, the files found below it. */
const walked = new Map<string, Map<string, readonly string[]>>()

/**
 * A project's walk: the paths of every file below a folder ("" for the whole project), never-shared files left out.
 * What it found is remembered until `forgetWalk`.
 */
export function localWalk(root: string): (folder: string) => readonly string[] {
  return cachedWalk(root, neverSharedTest(root))
}

/** Every file of the project as it lies when called, whatever an earlier walk found. */
export function localFiles(root: string): () => Promise<readonly string[]> {
  return async () => {
    const files: string[] = []
    await inSteps(filesByFolder(root, '', neverSharedTest(root)), some => void files.push(...some))
    return files
  }
}

function cachedWalk(root: string, skip: PathTest): (folder: string) => readonly string[] {
  const project = resolve(root)
  return folder => {
    const folders = walked.get(project) ?? new Map<string, readonly string[]>()
    walked.set(project, folders)
    const files = folders.get(folder) ?? walkFiles(root, folder, skip)
    folders.set(folder, files)
    return files
  }
}

/** Something in the project changed: its next walk reads the folders again. */
export function forgetWalk(root: string): void {
  walked.delete(resolve(root))
}

/**
 * The paths of every regular file below a folder of a project, but those the test keeps out. Links and folders that
 * can't be read are passed over, and told to `passedOver`.
 */
export function walkFiles(root: string, sub: string, skip: PathTest, passedOver?: (path: string) => void): string[] {
  return [...filesByFolder(root, sub, skip, passedOver)].flat()
}

export function* filesByFolder(
  root: string,
  sub: string,
  skip: PathTest,
  passedOver?: (path: string) => void,
): Generator<string[]> {
  const folders = [realCase(root, sub)]
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const files: string[] = []
    const entries = entriesRead(join(root, folder))
    if (!entries) passedOver?.(folder)
    for (const entry of entries ?? []) {
      if (folder === '' && (entry.name === QUARN_DIR || entry.name === DOT_IGNORE)) continue
      const path = folder === '' ? entry.name : `${folder}/${entry.name}`
      if (entry.isDirectory() && !skip(path, true)) folders.push(path)
      else if (entry.isFile() && !skip(path, false)) files.push(path)
      else if (entry.isSymbolicLink() && !skip(path, false)) passedOver?.(path)
    }
    yield files
  }
}

/** A path spelled as the disk spells it; parts that aren't there stay as written. */
function realCase(root: string, path: string): string {
  const parts: string[] = []
  for (const part of path.split('/').filter(Boolean)) {
    const names = entriesOf(join(root, ...parts)).map(entry => entry.name)
    const alike = names.find(name => name.toLowerCase() === part.toLowerCase())
    parts.push(names.includes(part) ? part : (alike ?? part))
  }
  return parts.join('/')
}
