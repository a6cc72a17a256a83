import { existsSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { dropEmptyFolders } from '../../../base/drop-empty-folders.ts'
import { sameBytes } from '../../../base/file-sha256.ts'
import { dropBesideCopy, keepAsOwn, keepOrLeave } from '../beside/kept-copies.ts'
import type { SwapsRecord } from '../beside/swaps-record.ts'
import { copyInto, moveInto, readyCopy } from '../files/scratch.ts'
import type { SettlePlan } from './settle-plan.ts'

/**
 * Puts the chosen bytes in place and clears away what belonged to the clash. Text that would be lost with its file is
 * kept as a copy of the person's own, noted in `swaps`. Answers the paths to stage.
 */
export function applySettling(root: string, plan: SettlePlan, swaps: SwapsRecord): string[] {
  const { path, onto, both, swap, entry } = plan
  const stage = new Set<string>()
  placeChosen(root, plan, swaps)
  if (onto && existsSync(join(root, onto))) stage.add(onto)
  // A file that others deleted or moved away is not deleted by this settling.
  if (existsSync(join(root, path)) || !plan.wasGone) stage.add(path)
  for (const { from, to } of both) {
    copyInto(root, join(root, from), join(root, to))
    stage.add(to)
  }

  const targets = both.map(({ to }) => to)
  const landed = [path, ...(onto ? [onto] : []), ...targets]
  for (const { at } of entry.versions) {
    if (!at) continue
    clearAway(root, at, plan, landed, swaps)
    stage.add(at)
  }
  for (const copy of swap.beside ?? [])
    if (!targets.includes(copy)) dropBesideCopy(root, copy, swap.besideHash?.[copy], path, swaps)
  for (const file of plan.viewFiles) if (!targets.includes(file)) clearAway(root, file, plan, landed, swaps)
  for (const touched of [path, ...stage]) dropEmptyFolders(root, dirname(join(root, touched)))
  return [...stage]
}

function placeChosen(root: string, plan: SettlePlan, swaps: SwapsRecord): void {
  const { path, side, kept, onto, swap } = plan
  if (!side) return
  const place = onto ?? path
  const file = join(root, place)
  const replaces = side.deleted || side.kind === 'version' || kept !== undefined
  // The edits of a version shown at the path lie in its own file already, but for what was typed this moment.
  const shown = place === path && swap.at !== undefined
  const from = side.at ? join(root, side.at) : kept
  const text = from && readyCopy(root, from)
  const isLost = shown ? !sameBytes(file, join(root, swap.at!)) && existsSync(file) : plan.unsaved(place)
  if (replaces && isLost) keepAsOwn(root, place, place, swaps, `${path} was settled`)
  if (side.deleted || kept === null) rmSync(file, { force: true })
  else if (text) moveInto(text, file, false)
}

function clearAway(root: string, path: string, plan: SettlePlan, landed: string[], swaps: SwapsRecord): void {
  const file = join(root, path)
  const lost = plan.unsaved(path) && !landed.some(place => sameBytes(file, join(root, place)))
  if (lost) keepOrLeave(root, path, plan.path, swaps)
  else rmSync(file, { force: true })
}
