import { resolve } from 'node:path'
import { nameOfAuthor } from '../../../base/author-line.ts'
import type { Unsavable } from '../../engine/output/unsavable.ts'
import { readPositionNow, refreshVersionCount } from '../../history/position.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { saveAt } from '../../history/save-named.ts'
import { inTurn, type NotHad, underSaveLock } from '../../turns/holding-copy.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { exceptHeldOut, type HeldOut, heldOutAmong, heldOutOfAll } from '../clashes/beside/held-out-of-saves.ts'
import { scheduleCycle } from './automatic-saves.ts'
import { putBackWhole, restorePartialBackups, takeAway, writeInPart } from './commit/files-in-part.ts'
import { heldBackOf, heldBackWords } from './commit/held-back.ts'
import { dropLeftStaged, readLeftOut, readParts, readPick, writeLeftOut, writePick } from './commit/staging-list.ts'
import type { CycleOutcome } from './cycle-outcome.ts'
import { massDeleteWords } from './mass-delete.ts'
import { sendMade, versionCycleHeld } from './one-save.ts'
import { changesWait } from './quiet-time.ts'
import { SAVED_BY_YOU } from './save-message.ts'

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
  /** Why it was not sent, where the project sends its saves by itself. */
  notSent?: string
  /** Tells where files went that were in the way as the copy came up to its newest save. */
  aside?: string
  /** Which private keys stayed out of it. */
  heldBack?: string
  heldOut?: HeldOut[]
  /** What lies in the folder and can be in no save. */
  unsavable?: Unsavable[]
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
  /** The project paths to save, as though these alone were staged, and whole. */
  ticked?: readonly string[]
  /** The project paths to save; what else is staged stays so. */
  only?: readonly string[]
  /** Those of `only` that leave the project and stay on this disk. */
  leaving?: readonly string[]
  /** The save may delete a great many files. */
  yes?: boolean
  /** The copy stands on an older save, and the person was just told what a save of everything takes back. */
  takesBack?: boolean
  /** Where the project sends its saves by itself, the answer does not wait for that: the caller hears of it as it goes. */
  sendsLater?: boolean
}

/** One save of what is staged, or of every change when nothing is. */
export function saveNow(root: string, message?: string, options: SaveOptions = {}): Promise<SaveResult> {
  const { all, yes, takesBack } = options
  return saveCycle(root, message, { all: all === true, yes: yes === true, takesBack: takesBack === true })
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

/** Makes one save of the files asked for, once nobody else has the copy, and tells what it came to. */
export async function saveCycle(folder: string, message = '', options: SaveOptions = {}): Promise<SaveResult> {
  const root = resolve(folder)
  let made: CycleOutcome | undefined
  const save = async (project: ProjectRuntime): Promise<SaveResult> => {
    const ticked = options.all ? [] : (options.ticked ?? [])
    if (options.all || ticked.length > 0) writePick(root, [])
    if (ticked.length > 0) await dropLeftStaged(root)
    const asked = await filesAsked(root, options.only, ticked)
    const { paths: namedPaths, heldOut } = asked
    if (namedPaths?.length === 0) return nothingToSave(heldOut)
    await restorePartialBackups(root)
    const written = await writeInPart(root, partsAsked(root, asked))
    if (!written.ok) return written
    takeAway(root, options.leaving)
    const { leaving, yes } = options
    const takesBack = options.takesBack === true && !namedPaths
    const toSave = { message: message.trim() || SAVED_BY_YOU, namedPaths, leaving, yes, takesBack }
    const outcome = await versionCycleHeld(root, project, toSave).finally(() => putBackWhole(root))
    made = outcome
    if (project.versionCount === undefined) await refreshVersionCount(root)
    const result = await resultOf(root, outcome, asked)
    if (result.saved) await noteLeftOut(root, asked)
    return heldOut.length > 0 ? { ...result, heldOut } : result
  }
  try {
    const result = await inTurn(root, project => underSaveLock(root, () => save(project)))
    if (typeof result === 'string') return { ok: false, error: NOT_HAD[result] }
    // What an automatic save left to the person may have been settled by this one.
    if (changesWait(root)) scheduleCycle(root, [])
    const sending = made && sendMade(root, made)
    if (options.sendsLater) return result
    const sent = await sending
    if (sent?.outcome !== 'saved' || !sent.toSend) return result
    // It may have moved the copy on.
    await refreshVersionCount(root)
    const notSent = sent.clash?.words ?? sent.notSent
    return notSent === undefined ? result : { ...result, notSent }
  } catch (error) {
    // The folder refuses even the save lock, as on a full disk.
    return { ok: false, error: `could not save: ${(error as Error).message}` }
  }
}

const NOT_HAD: Record<NotHad, string> = {
  busy: 'still working on this project, the version will land when it finishes',
  locked:
    "another save of this folder is still running (an agent's or the app's): nothing was saved; save again in a moment",
}

/** Which files a save was asked to take: those named, those on the staging list, or (none) every change. */
type Asked = { by: 'name' | 'list' | 'none'; paths?: string[]; heldOut: HeldOut[] }

async function filesAsked(root: string, only: readonly string[] = [], ticked: readonly string[] = []): Promise<Asked> {
  if (only.length > 0) return { by: 'name', paths: [...only], heldOut: [] }
  const pick = ticked.length > 0 ? [...ticked] : readPick(root)
  if (pick.length === 0) return { by: 'none', heldOut: await heldOutOfAll(root) }
  const heldOut = await heldOutAmong(root, pick)
  return { by: 'list', paths: exceptHeldOut(pick, heldOut), heldOut }
}

/** The answer when every file asked for is held out of saves. */
export function nothingToSave(heldOut: HeldOut[]): SaveResult {
  const list = heldOut.map(({ path, why, how }) => `${path} is held out (${why}: ${how})`).join('; ')
  return { ok: false, code: 'not_changed', heldOut, error: `nothing to save: ${list}` }
}

/** What is changed still after a save of what was staged is left out, until another save takes it. */
async function noteLeftOut(root: string, { by, paths = [] }: Asked): Promise<void> {
  if (by === 'list') {
    const left = await projectStatusQuiet(root)
    return writeLeftOut(root, left.ok ? left.files.map(({ rel }) => rel) : [])
  }
  const before = readLeftOut(root)
  if (before.length > 0) writeLeftOut(root, by === 'none' ? [] : before.filter(path => !paths.includes(path)))
}

function partsAsked(root: string, { by, paths = [] }: Asked) {
  if (by !== 'list') return []
  const parts = readParts(root)
  return paths.flatMap(path => (parts[path] ? [[path, parts[path]] as const] : []))
}

async function resultOf(root: string, cycle: CycleOutcome, { by, paths }: Asked): Promise<SaveResult> {
  const { outcome } = cycle
  if (outcome === 'refused') {
    const { deleting, of } = cycle
    return { ok: false, code: 'mass_delete', deleting, of, error: massDeleteWords(root, deleting, of) }
  }
  if (outcome === 'failed') return { ok: false, error: cycle.error }
  if (outcome === 'clash') return { ok: false, error: cycle.clash.words }
  const isSaved = outcome === 'saved'
  // The save is made, whatever the push after it met.
  const notSent = isSaved ? (cycle.clash?.words ?? cycle.notSent) : undefined
  const held = heldBackOf(root)
  const heldBack = heldBackWords(held)
  if (by === 'name' && !isSaved && !heldBack) return alreadySaved(root, paths ?? [])

  if (paths) {
    // Read afresh: a file staged meanwhile stays on the list. What was saved by its name has no change left to stage.
    const done = new Set(isSaved ? paths : held?.keys)
    writePick(
      root,
      readPick(root).filter(path => !done.has(path)),
    )
  }
  const { unsavable } = cycle
  return {
    ok: true,
    saved: isSaved,
    ...(isSaved && cycle.parts > 1 && { parts: cycle.parts }),
    ...(paths && { staged: paths.length }),
    ...(isSaved && cycle.save),
    ...(notSent !== undefined && { notSent }),
    ...(isSaved && cycle.aside !== undefined && { aside: cycle.aside }),
    heldBack,
    ...(unsavable.length > 0 && { unsavable }),
  }
}

/** Files that were asked for by name and had no change left: somebody saved them a moment before. */
async function alreadySaved(root: string, paths: readonly string[]): Promise<SaveResult> {
  const named = new Set(paths)
  const changes = await projectStatusQuiet(root)
  const left = changes.ok ? changes.files.filter(file => named.has(file.rel)).map(file => file.rel) : []
  if (left.length > 0) return { ok: false, error: `${left.join(', ')} can't be saved by name: save every change` }

  const answer: SaveResult = { ok: true, saved: false, code: 'already_saved' }
  const position = await readPositionNow(root)
  const save = position && (await saveAt(root, position.tip, { localOnly: true }))
  if (!save) return { ...answer, message: 'already saved: nothing of these files was left to save' }
  const name = nameOfAuthor(save.author)
  const whose = name && name !== 'someone' ? `${name}'s save` : 'another save'
  return {
    ...answer,
    message: `already saved in #${save.version} (${whose})`,
    number: save.version,
    signature: save.signature,
  }
}
