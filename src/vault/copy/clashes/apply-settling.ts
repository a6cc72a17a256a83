import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sameBytes } from '../../../base/file-sha256.ts'
import { dropEmptyFolders } from '../../../base/files-and-folders.ts'
import { asFields, textsIn } from '../../../base/json-of.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { SUPERPOSED_FILE, VERSIONS_DIR } from '../../rules/own-folders.ts'
import { noteForTurn, notesLeft } from '../../turns/left-behind.ts'
import { copyInto, fileStamp, readyCopy, replaceUnedited } from '../files/put-in-place.ts'
import { savedHere } from '../files/unsaved-edits.ts'
import { dropBesideCopy } from './beside/copies-beside.ts'
import { settledSides, unionSettled } from './beside/join-records.ts'
import { keepAsOwn, keepOrLeave } from './beside/kept-copies.ts'
import { changingHands, keepShownEdits, replaceShown } from './beside/shown-version.ts'
import { readSuperposed, writeSuperposed } from './beside/superposition-record.ts'
import { type SwapsRecord, writeSwaps } from './beside/swaps-record.ts'
import type { SettlePlan } from './settle-plan.ts'

/**
 * Settles the files one by one, so that a failure leaves the others open and whole. What belonged to a clash goes only once it
 * is on record as settled: killed before, this process leaves it open with all its versions.
 */
export function applyAll(root: string, plans: SettlePlan[]): string[] {
  // The person may have gone on writing while the plans were made.
  keepShownEdits(
    root,
    plans.map(plan => plan.path),
  )
  const staged = [SUPERPOSED_FILE]
  const record = readSuperposed(root)
  for (const plan of plans) {
    const swaps = changingHands(root, plan.path)
    try {
      staged.push(...placeAll(root, plan, swaps))
      record.settled = unionSettled(record, { v: 1, paths: {}, settled: settledSides(plan.entry) })
      delete record.paths[plan.path]
      noteForTurn(root, SETTLED, { versions: plan.entry.versions.flatMap(({ at }) => at ?? []) })
      writeSuperposed(root, record)
      staged.push(...clearClash(root, plan, swaps))
      delete swaps.paths[plan.path]
    } finally {
      writeSwaps(root, { ...swaps, lifter: undefined })
    }
  }
  return staged
}

/** Puts the chosen bytes in place, and beside it what stays as a file of its own. Answers the paths to stage. */
function placeAll(root: string, plan: SettlePlan, swaps: SwapsRecord): string[] {
  const { path, onto, both } = plan
  const stage = new Set<string>()
  placeChosen(root, plan, swaps)
  if (onto && existsSync(join(root, onto))) stage.add(onto)
  // A file that others deleted or moved away is not deleted by this settling.
  if (existsSync(join(root, path)) || !plan.wasGone) stage.add(path)
  for (const { from, to } of both) {
    copyInto(root, join(root, from), join(root, to))
    stage.add(to)
  }
  return [...stage]
}

function placeChosen(root: string, plan: SettlePlan, swaps: SwapsRecord): void {
  const { path, side, kept, onto, swap } = plan
  if (!side) return
  const place = onto ?? path
  const file = join(root, place)
  const goes = side.deleted || kept === null
  const from = side.at ? join(root, side.at) : kept
  if (!goes && !from) return
  const text = goes ? null : readyCopy(root, from!)
  const replaces = side.deleted || side.kind === 'version' || kept !== undefined
  // The version shown at the path has a file of its own. Where the clash's file was moved, nothing is left for its old place.
  if (swap.at !== undefined) replaceShown(root, path, swap.at, place === path ? text : null)
  if (swap.at !== undefined && place === path) return
  // Whoever types on while a large text is compared has typed something else by then.
  for (let isPlaced = false; !isPlaced; ) {
    const seen = fileStamp(file)
    // It lies there already where this was cut short before.
    const isLost = replaces && plan.unsaved(place) && !(text && sameBytes(text, file))
    if (isLost) keepAsOwn(root, place, place, swaps, `${path} was settled`)
    else isPlaced = replaceUnedited(root, text, file, seen)
  }
}

/**
 * Clears away what belonged to the clash. Text that would be lost with its file is kept as a copy of the person's own, noted
 * in `swaps`. Answers the paths to stage.
 */
function clearClash(root: string, plan: SettlePlan, swaps: SwapsRecord): string[] {
  const { path, onto, both, swap, entry } = plan
  const stage: string[] = []
  const targets = both.map(({ to }) => to)
  const landed = [path, ...(onto ? [onto] : []), ...targets]
  for (const { at } of entry.versions) {
    if (!at) continue
    clearAway(root, at, plan, landed, swaps)
    stage.push(at)
  }
  for (const copy of swap.beside ?? [])
    if (!targets.includes(copy)) dropBesideCopy(root, copy, swap.besideHash?.[copy], path, swaps)
  for (const file of plan.viewFiles) if (!targets.includes(file)) clearAway(root, file, plan, landed, swaps)
  for (const touched of [...landed, ...stage]) dropEmptyFolders(root, dirname(join(root, touched)))
  return stage
}

function clearAway(root: string, path: string, plan: SettlePlan, landed: string[], swaps: SwapsRecord): void {
  const file = join(root, path)
  const seen = fileStamp(file)
  const lost = plan.unsaved(path) && !landed.some(place => sameBytes(file, join(root, place)))
  if (lost || !replaceUnedited(root, null, file, seen)) keepOrLeave(root, path, plan.path, swaps)
}

const SETTLED = 'settled-versions'

/** Clears versions away whose clash was settled by somebody who was killed before they could: each save would take them along. */
export async function clearSettledVersions(root: string): Promise<void> {
  for (const { what, end } of notesLeft(root, SETTLED)) {
    const open = Object.values(readSuperposed(root).paths).flatMap(({ versions }) => versions.map(({ at }) => at))
    for (const path of textsIn(asFields(what).versions)) {
      // The note came with the project's folder, which may be somebody else's work.
      if (!path.startsWith(`${VERSIONS_DIR}/`) || open.includes(path)) continue
      const file = savedPlace(root, path)
      const seen = fileStamp(file)
      if (seen === 'none' || !(await savedHere(root, path)) || !replaceUnedited(root, null, file, seen)) continue
      dropEmptyFolders(root, dirname(file))
    }
    end()
  }
}
