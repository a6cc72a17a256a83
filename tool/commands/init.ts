import { existsSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Command } from 'commander'
import { foldersAbove, statAt } from '../../src/base/files-and-folders.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { firstFew } from '../../src/base/texts.ts'
import { isInFolder, realPlace } from '../../src/install/path-key.ts'
import type { Unsavable } from '../../src/vault/engine/output/unsavable.ts'
import { DOT, hasDot } from '../../src/vault/engine/vault-paths.ts'
import { calledHere, otherCopies } from '../../src/vault/folders/add-folder.ts'
import { SAVED_ELSEWHERE } from '../../src/vault/folders/first-save.ts'
import { holdingFolder, TAKEN } from '../../src/vault/folders/folder-for-copy.ts'
import { IS_PROJECT } from '../../src/vault/folders/folder-refusal.ts'
import { movedHere } from '../../src/vault/folders/move-project.ts'
import {
  addFolder,
  createProject,
  getProjectsState,
  removeProject,
  setFirstVersionMessage,
  vaultPosition,
} from '../../src/vault/index.ts'
import { ignoredIn } from '../../src/vault/never-share/is-never-shared.ts'
import { DOT_IGNORE } from '../../src/vault/never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../../src/vault/projects/manifest.ts'
import { projectOf, projectsNow } from '../../src/vault/projects/projects-file.ts'
import { hasStrangeHistory } from '../../src/vault/projects/strange-history.ts'
import { waitForCycleSlot } from '../../src/vault/turns/holding-copy.ts'
import { runtime } from '../../src/vault/turns/runtime.ts'
import { advise, answer, shown } from '../answer.ts'
import { agreed } from '../ask-person.ts'
import { unsavableWords } from '../left-out-words.ts'
import { drawProgress } from '../progress.ts'

export function init(command: Command): void {
  command
    .argument('[folder]', 'the folder; a new one when it does not exist', '.')
    .option('--name <name>', 'what the project is called; else as its folder')
    .option('-m, --message <text>', 'the message of the first save')
    .option('-y, --yes', 'also a folder that brings a history from elsewhere')
    .addHelpText('after', '\nExample:\n  quarn init plans -m "as I found it"')
    .action(async (folder: string, wish: { name?: string; message?: string; yes?: true }) => {
      if (!(await takesHistory(realPlace(folder), wish.yes))) return
      const made = await makeProject(realPlace(folder), wish)
      answer(made, ({ path, name, number }) => [
        `${shown(name)} is a project now: ${shown(path)}`,
        number ? `its files are in save #${number}` : 'it holds no files yet',
      ])
      if (made.ok) advise([unsavableWords(made.unsavable), ignoredWords(made.path), copyWords(made)])
      else if (made.error.includes(IS_PROJECT)) advise(projectsAt(realPlace(folder)))
    })
}

/** Whether a folder may become a project with the history that it brings, if any. */
async function takesHistory(folder: string, yes?: true): Promise<boolean> {
  const question = `${shown(folder)} brings a history that was made elsewhere, which this opens: only for somebody you trust`
  return !hasStrangeHistory(folder) || agreed(question, yes)
}

type Wish = { name?: string; message?: string }

type Made =
  { ok: true; path: string; name: string; number: number | null; unsavable: Unsavable[] } | { ok: false; error: string }

/** Makes a folder a project, with its first save. One that could not be saved is no project, and as it was. */
export async function makeProject(path: string, wish: Wish = {}): Promise<Made> {
  const file = [...foldersAbove(path), path].find(place => statAt(place)?.isDirectory() === false)
  if (file) return { ok: false, error: `${shown(file)} is a file: a project is a folder` }
  const made = await holdingFolder(path, () => makeHeld(path, wish))
  return made === TAKEN ? { ok: false, error: 'another program makes a project of this folder right now' } : made
}

async function makeHeld(path: string, wish: Wish): Promise<Made> {
  if (wish.message) setFirstVersionMessage(path, wish.message)
  await dropUnfinished(path)
  if (wish.name && isTaken(wish.name) && !movedHere(path, wish.name))
    return { ok: false, error: 'a project with that name exists here' }
  const called = calledHere(path, wish.name)
  const wasListed = projectOf(projectsNow(), path) !== undefined
  const putBack = asItStands(path)
  const notMade = async (error: string): Promise<Made> => {
    if (wasListed) return { ok: false, error }
    if (projectOf(projectsNow(), path)) await removeProject(path)
    await putBack()
    return { ok: false, error }
  }
  drawProgress('saving the files')
  const added = await (existsSync(path)
    ? addFolder(path, { ...called, awaitImport: true })
    : createProject(called.name, path))
  if (!added.ok) return notMade(added.error)
  await waitForCycleSlot(path)
  const entry = (await getProjectsState()).projects.find(project => project.path === path)
  // The project and its history are that program's too.
  if (entry?.detail === SAVED_ELSEWHERE) return { ok: false, error: SAVED_ELSEWHERE }
  if (entry?.status === 'error') return notMade(entry.detail ?? 'the first save could not be made')
  const position = await vaultPosition(path)
  return {
    ok: true,
    path,
    name: entry?.name ?? called.name,
    number: position?.revisionNumber || null,
    unsavable: runtime.get(path)?.unsavable ?? [],
  }
}

/** A project whose making was cut short is made anew. */
async function dropUnfinished(path: string): Promise<void> {
  const record = projectOf(projectsNow(), path)
  if (record && !record.vaultAt && !(hasDot(path) && (await vaultPosition(path))?.revisionNumber)) {
    await removeProject(record.path)
  }
}

function isTaken(name: string): boolean {
  return projectsNow().projects.some(project => project.name.toLowerCase() === name.trim().toLowerCase())
}

/** Notes what of a project a folder holds; the answer takes away what came since. */
function asItStands(root: string): () => Promise<void> {
  const missing: string[] = []
  for (let folder = root; !existsSync(folder); folder = dirname(folder)) missing.push(folder)
  const added = [DOT, DOT_IGNORE, MANIFEST_FILE].map(name => join(root, name)).filter(path => !existsSync(path))
  const manifest = join(root, MANIFEST_FILE)
  const named = statAt(manifest)?.isFile() ? readFileSync(manifest) : undefined
  return async () => {
    // The engine may still end in it.
    for (const path of added) await rm(path, { recursive: true, force: true, maxRetries: 8, retryDelay: 150 })
    if (named) writeFileSync(manifest, named)
    // Somebody may have put something into it meanwhile.
    for (const folder of missing) if (existsSync(folder) && readdirSync(folder).length === 0) rmdirSync(folder)
  }
}

/** The projects that lie at a folder, around it or in it. */
function projectsAt(folder: string): string[] {
  return projectsNow()
    .projects.filter(({ path }) => isInFolder(folder, path) || isInFolder(path, folder))
    .map(({ name, path }) => `  ${shown(name)}  ${shown(path)}`)
}

/** Whoever copied a folder to begin something else with it would send that to everybody on the first one. */
function copyWords({ path, name }: { path: string; name: string }): string | undefined {
  const [other] = otherCopies(path)
  if (!other) return undefined
  return `it is a copy of ${shown(other.name)}, and what you send from one comes to the other; \`quarn republish ${shellWord(name)}\` makes it a project of its own`
}

/** Folders that look like built ones may hold a person's own work. */
function ignoredWords(root: string): string | undefined {
  const ignored = ignoredIn(root)
  if (ignored.length === 0) return undefined
  return `left out, as ${DOT_IGNORE} there says: ${firstFew(ignored.map(shown), 8)}`
}
