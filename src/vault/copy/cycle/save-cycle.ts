import { resolve } from 'node:path'
import { engineSaid } from '../../engine/said.ts'
import type { Unheld } from '../../engine/unheld.ts'
import { readPositionNow } from '../../history/position.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { saveAt } from '../../history/save-at.ts'
import { refreshVersionCount } from '../../history/version-count.ts'
import { heldBackOf, heldBackWords } from '../../never-share/held-back.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { type ProjectRuntime, runtimeOf, waitForCycleSlot } from '../../turns/runtime.ts'
import { CYCLE_LOCKED, underSaveLock } from '../../turns/save-lock.ts'
import { heldOutOfSaves } from '../record/held-out-of-saves.ts'
import { markedViews } from '../record/marked-views.ts'
import { type HeldOut, heldOutWhy } from '../saving/held-out.ts'
import { readParts, readPick, writePick } from '../saving/pick.ts'
import { CYCLE_BUSY } from './held-cycle.ts'
import { putBackWhole, restorePartialBackups, writeInPart } from './partial-save.ts'
import { versionCycle } from './version-cycle.ts'

/** The answer of a save that a person or another operation asked for. */
export type SaveResult = {
  /** It ran to its end without a refusal. */
  ok: boolean
  saved?: boolean
  /** Into how many saves it was cut, when more than one. */
  parts?: number
  /** How many files it was asked to take, when it was asked for some. */
  staged?: number
  number?: number
  signature?: string
  /** Which private keys stayed out of it. */
  heldBack?: string
  heldOut?: HeldOut[]
  /** What lies in the folder and can be in no save. */
  unheld?: Unheld[]
  code?: 'not_changed' | 'mass_delete' | 'already_saved'
  /** Names that selected nothing. */
  unknown?: string[]
  deleting?: number
  of?: number | null
  message?: string
  error?: string
}

export type SaveOptions = {
  /** Empties the staging list first, so that every change is saved. */
  all?: boolean
  /** The project paths to save; the staging list stays as it is. */
  only?: readonly string[]
  /** The save may delete a great many files. */
  yes?: boolean
}

const MORE_TRIES = 20
const STILL_WORKING: SaveResult = {
  ok: false,
  error: 'still working on this project, the version will land when it finishes',
}

/** One save of what is staged, or of every change when nothing is. */
export function saveNow(root: string, message?: string, options: SaveOptions = {}): Promise<SaveResult> {
  return saveCycle(root, message, { all: options.all === true, yes: options.yes === true })
}

/** One save of the files named. */
export function saveTheseFiles(
  root: string,
  message: string | undefined,
  only: readonly string[],
  yes = false,
): Promise<SaveResult> {
  return saveCycle(root, message, { only, yes })
}

/** Waits for its turn, makes one save, and turns what it did into an answer. */
export async function saveCycle(root: string, message = '', options: SaveOptions = {}): Promise<SaveResult> {
  try {
    return await saveInTurn(resolve(root), message, options)
  } catch (error) {
    // The folder refuses even the save lock, as on a full disk.
    return { ok: false, error: `could not save: ${(error as Error).message}` }
  }
}

async function saveInTurn(folder: string, message: string, options: SaveOptions): Promise<SaveResult> {
  const project = runtimeOf(folder)
  if (!(await waitForCycleSlot(folder))) return STILL_WORKING
  if (options.all) writePick(folder, [])
  const asked = filesAsked(folder, options.only)
  if (asked.paths?.length === 0) return nothingToSave(asked.heldOut)

  const words = message.trim() || 'saved by you'
  const attempt = () => underSaveLock(folder, () => saveOnce(folder, project, words, asked, options.yes === true))
  let answer = await attempt()
  for (let tries = 0; answer === CYCLE_BUSY && tries < MORE_TRIES; tries++) {
    if (!(await waitForCycleSlot(folder))) break
    answer = await attempt()
  }
  if (answer === CYCLE_BUSY) return STILL_WORKING
  if (answer === CYCLE_LOCKED)
    return {
      ok: false,
      error:
        "another save of this folder is still running (an agent's or the app's): nothing was saved; save again in a moment",
    }
  if (answer) return answer
  // The cycle knows the number of its save; a push may have moved the copy on.
  if (isPublished(folder) || project.versionCount === undefined) await refreshVersionCount(folder)
  const result = await resultOf(folder, project, asked)
  return asked.heldOut.length > 0 ? { ...result, heldOut: asked.heldOut } : result
}

/** Which files a save was asked to take: those named, those on the staging list, or (none) every change. */
type Asked = { by: 'name' | 'list' | 'none'; paths?: string[]; heldOut: HeldOut[] }

function filesAsked(root: string, only: readonly string[] = []): Asked {
  if (only.length > 0) return { by: 'name', paths: [...only], heldOut: [] }
  const pick = readPick(root)
  if (pick.length === 0) return { by: 'none', heldOut: heldOutWhy(root, markedViews(root)) }
  const held = new Set(heldOutOfSaves(root).map(path => path.toLowerCase()))
  const isHeld = (path: string) => held.has(path.toLowerCase())
  return { by: 'list', paths: pick.filter(path => !isHeld(path)), heldOut: heldOutWhy(root, pick.filter(isHeld)) }
}

/** The answer when every file asked for is held out of saves. */
export function nothingToSave(heldOut: HeldOut[]): SaveResult {
  const list = heldOut.map(({ path, why, how }) => `${path} is held out (${why}: ${how})`).join('; ')
  return { ok: false, code: 'not_changed', heldOut, error: `nothing to save: ${list}` }
}

/** Runs one version cycle, with the files that are staged in part written so for its length. */
async function saveOnce(
  root: string,
  project: ProjectRuntime,
  message: string,
  asked: Asked,
  yes: boolean,
): Promise<SaveResult | typeof CYCLE_BUSY | typeof CYCLE_LOCKED | undefined> {
  if (project.busy) return CYCLE_BUSY
  project.busy = true
  try {
    await restorePartialBackups(root)
    const written = await writeInPart(root, partsAsked(root, asked))
    if (!written.ok) return written
  } finally {
    // The cycle takes the slot before anybody else can.
    project.busy = false
  }
  try {
    return await versionCycle(root, null, message, asked.paths, { yes })
  } finally {
    putBackWhole(root)
  }
}

function partsAsked(root: string, { by, paths = [] }: Asked) {
  if (by !== 'list') return []
  const parts = readParts(root)
  return paths.flatMap(path => (parts[path] ? [[path, parts[path]] as const] : []))
}

async function resultOf(root: string, project: ProjectRuntime, { by, paths }: Asked): Promise<SaveResult> {
  const { refusal, lastSave, lastParts = 1, unheld, status, detail } = project
  if (refusal) return { ok: false, ...refusal, error: detail ?? 'this save would delete a great many files' }
  const held = heldBackOf(root)
  const heldBack = heldBackWords(held)
  const failed = status === 'conflict' || (status === 'error' && !engineSaid(detail ?? '', 'nothing to save'))
  if (by === 'name' && !lastSave && !failed && !heldBack) return alreadySaved(root, project, paths ?? [])
  if (status === 'conflict' || status === 'error') return { ok: false, error: detail ?? status }

  if (by === 'list') {
    // Read afresh: a file staged meanwhile stays on the list.
    const done = new Set(lastSave ? paths : held?.keys)
    writePick(
      root,
      readPick(root).filter(path => !done.has(path)),
    )
  }
  return {
    ok: true,
    saved: lastSave !== undefined,
    ...(lastSave && lastParts > 1 && { parts: lastParts }),
    ...(paths && { staged: paths.length }),
    ...lastSave,
    heldBack,
    ...(unheld?.length && { unheld }),
  }
}

/** Files that were asked for by name and had no change left: somebody saved them a moment before. */
async function alreadySaved(root: string, project: ProjectRuntime, paths: readonly string[]): Promise<SaveResult> {
  if (project.status === 'error') {
    project.status = 'ready'
    delete project.detail
  }
  const named = new Set(paths)
  const changes = await projectStatusQuiet(root)
  const left = changes.ok ? changes.files.filter(file => named.has(file.rel)).map(file => file.rel) : []
  // A name with a line end reaches the engine as two.
  if (left.length > 0) return { ok: false, error: `${left.join(', ')} can't be saved by name: save every change` }

  const answer: SaveResult = { ok: true, saved: false, code: 'already_saved' }
  const position = await readPositionNow(root)
  const save = position && (await saveAt(root, position.tip, { localOnly: true }))
  if (!save) return { ...answer, message: 'already saved: nothing of these files was left to save' }
  const name = save.author?.split('<', 1)[0]?.trim()
  const whose = name && name !== 'someone' ? `${name}'s save` : 'another save'
  return {
    ...answer,
    message: `already saved in #${save.version} (${whose})`,
    number: save.version,
    signature: save.signature,
  }
}
