import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { isLeftLocked } from '../../base/file-lock.ts'
import { asFields } from '../../base/json-of.ts'
import { type Note, noteInHand, notesIn } from '../../base/process-notes.ts'
import { dropLeftTemporaries } from '../../base/replace-file.ts'
import { vaultDir } from '../engine/vault-paths.ts'
import { keptOutside } from '../never-share/kept-outside.ts'
import { IN_HAND, QUARN_DIR } from '../rules/own-folders.ts'

/** The file whose lock says that a process has a copy in hand. */
export const saveLockOf = (root: string) => join(root, QUARN_DIR, 'velloran-save')

/** Takes up one kind of thing that somebody left half done in a copy, with its turn. */
export type TakeUp = { name: string; takeUp(root: string): Promise<unknown> | unknown }

let takeUps: readonly TakeUp[] = []

/** Sets what is taken up, the whole list at once and in this order, when the program starts. */
export function setTakeUps(list: readonly TakeUp[]): void {
  takeUps = list
}

/** Whether a process that was killed in the middle, or found no room on the disk, left something half done in a copy. */
export function isCutShort(root: string): boolean {
  const notes = [...notesIn(root, IN_HAND), ...notesOutside(root)]
  return isLeftLocked(saveLockOf(root)) || notes.some(({ isLeft }) => isLeft)
}

/** What processes that are gone had noted of one kind. */
export function notesLeft(root: string, kind: string) {
  return notesIn(root, IN_HAND, kind).filter(({ isLeft }) => isLeft)
}

const OUTSIDE = 'in-hand'

/** Notes what a process has in hand that may leave a copy without the folder in which all else is noted. */
export function noteOutside<What extends { root: string }>(kind: string, what: What): Note {
  return noteInHand(vaultDir(), OUTSIDE, kind, what)
}

export function notesOutside(root: string, kind?: string) {
  return notesIn(vaultDir(), OUTSIDE, kind).filter(({ what }) => asFields(what).root === root)
}

let takeUpHere = async (_root: string): Promise<void> => {}

/** Sets how this program takes it up: one that only reads has another do so. */
export function setTakeUpHere(takeUp: (root: string) => Promise<void>): void {
  takeUpHere = takeUp
}

/** Takes up what somebody left half done in a copy, for whoever is about to look at it. */
export async function takeUpLeft(root: string): Promise<void> {
  if (!isCutShort(root)) return
  try {
    await takeUpHere(root)
  } catch (error) {
    // As on a full disk, or one that can only be read: whoever only looks goes on.
    console.warn(`[vault] a command was cut short in ${root}, and can't be taken up yet: ${(error as Error).message}`)
  }
}

/** Clears away what killed processes were writing in a copy. */
export function clearTemporaries(root: string): void {
  for (const folder of [QUARN_DIR, IN_HAND]) dropLeftTemporaries(join(root, folder))
}

/** Takes up all of it. Where that fails, whoever comes next tries again what a note tells of. */
export async function takeUpAll(root: string): Promise<void> {
  for (const { name, takeUp } of takeUps) {
    try {
      await takeUp(root)
    } catch (error) {
      console.warn(`[vault] ${root}: what was cut short (${name}) was not taken up: ${(error as Error).message}`)
    }
  }
}

/** The notes that end with the turn of this process, by the copy. */
const ofTurn = new Map<string, Note[]>()

/** Notes what this process is about to move in a copy. Once its turn ends, its own answer tells of that. */
export function noteForTurn(folder: string, kind: string, what: unknown): void {
  const root = resolve(folder)
  if (existsSync(join(root, QUARN_DIR)))
    ofTurn.set(root, [...(ofTurn.get(root) ?? []), noteInHand(root, IN_HAND, kind, what)])
}

/** So long an answer may take to reach the person once the turn is over. */
const TOLD_MS = 5000

/** Notes whose answer is on its way. */
const answering = new Set<Note>()

const endAnswered = () => {
  for (const note of answering) note.end()
}

/** Ends the notes of a turn. One that failed has no answer: whoever comes next takes up what it had in hand. */
export function endTurnNotes(root: string, hasFailed: boolean): void {
  const notes = ofTurn.get(root) ?? []
  ofTurn.delete(root)
  for (const note of notes) {
    if (hasFailed) note.leave()
    else answering.add(note)
  }
  if (notes.length === 0 || hasFailed) return
  // Who is killed before that has told nobody.
  process.off('exit', endAnswered).once('exit', endAnswered)
  setTimeout(() => {
    for (const note of notes) if (answering.delete(note)) note.end()
  }, TOLD_MS).unref()
}

/** Tells whoever comes next something about the copy, as nobody heard the end of what was cut short. */
export function tellNext(root: string, words: string): void {
  untold(root).write([...new Set([...(untold(root).read() ?? []), words])])
}

/** What there is to tell of a copy, once. */
export function takeToldNext(root: string): string[] {
  const words = untold(root).read() ?? []
  try {
    if (words.length > 0) untold(root).write([])
  } catch {
    // It is told again.
  }
  return words
}

/** Not in the copy's own folder: whoever sent that could have us say anything, also to AI agents. */
const untold = (root: string) => keptOutside(root, 'untold')
