import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { NO_WORK_FOLDERS } from '../../base/folder-tree.ts'
import { fewAtATime, inSteps, pause } from '../../base/pause.ts'
import { realOf } from '../../base/real-of.ts'
import { within } from '../../base/time-limit.ts'
import { isRecent } from '../../base/times.ts'
import { isInFolder } from '../../install/path-key.ts'
import { projectsNow } from '../../vault/projects/projects-file.ts'
import { isSkipped } from '../matching/where-to-search.ts'
import type { Wanted } from './tool-lines.ts'

const READS_AT_ONCE = 16
/** Who types asks several times a second. */
const KEPT_MS = 5000
/** Where there are very many files, those made just now are found a little later. */
const FRESH_WAIT_MS = 300
/** A list takes tens of megabytes where there are very many files. */
const FORGOTTEN_MS = 600_000
const MOST_PATHS = 300_000
const NOT_ENTERED = new Set([...NO_WORK_FOLDERS, 'AppData'])

/** What lies below a folder, as the last walk found it; the time is absent while a new one is under way. */
type Walked = { paths: Promise<string[]>; at?: number }
const walked = new Map<string, Walked>()

/** Windows has no tool for it: looks through the folders that were named, or the home folder and all projects. */
export async function findFilesRawWindows({ folders = ownFolders(), fits, most }: Wanted): Promise<string[]> {
  const found: string[] = []
  for (const paths of await Promise.all(folders.map(pathsBelow)))
    await inSteps(paths, path => {
      if (found.length < most && fits(path)) found.push(path)
    })
  return found
}

function ownFolders(): string[] {
  const home = homedir()
  const projects = projectsNow().projects.map(({ path }) => path)
  // People move "Documents" to another drive and leave a link, which the walk does not follow.
  return [home, ...projects.filter(path => !isInFolder(realOf(path), realOf(home)))]
}

function pathsBelow(folder: string): Promise<string[]> {
  const known = walked.get(folder)
  if (known && (known.at === undefined || isRecent(known.at, KEPT_MS))) return known.paths
  const walking = walk(folder)
  const paths = known ? within(walking, FRESH_WAIT_MS).then(fresh => fresh ?? known.paths) : walking
  walked.set(folder, { paths })
  void walking.then(() => walked.set(folder, { paths: walking, at: Date.now() }))
  setTimeout(() => walked.delete(folder), FORGOTTEN_MS).unref()
  return paths
}

/** Level by level: where there is too much, what lies deepest is left out. */
async function walk(root: string): Promise<string[]> {
  const all: string[] = []
  for (let folders = [root]; folders.length > 0 && all.length < MOST_PATHS; ) {
    const below = await fewAtATime(folders, READS_AT_ONCE, async folder => {
      const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
      await pause()
      const entered: string[] = []
      for (const entry of entries) {
        if (isSkipped(entry.name)) continue
        const path = join(folder, entry.name)
        all.push(path)
        if (entry.isDirectory() && !NOT_ENTERED.has(entry.name)) entered.push(path)
      }
      return entered
    })
    folders = below.flat()
  }
  return all
}
