import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonOr } from '../../../../base/json-file.ts'
import { asFields, textOf, textsIn } from '../../../../base/json-of.ts'
import { replaceFile } from '../../../../base/replace-file.ts'
import { readPositionNow } from '../../../history/position.ts'
import { leadsTo } from '../../../history/saves-apart.ts'
import { versionDiffQuiet } from '../../../history/version-diff.ts'
import { QUARN_DIR } from '../../../rules/own-folders.ts'
import type { ProjectRuntime } from '../../../turns/runtime.ts'
import { savedHere } from '../../files/unsaved-edits.ts'
import { type Clash, noteClash } from './detect-conflict.ts'
import { superposeClash } from './superpose-clash.ts'

/**
 * Files in which the person's text lies over others' changes of the same lines: their edits came along from an older save.
 * The next save that has them is to keep both versions.
 */
type CarriedClashes = {
  /** The save that the edits began on. */
  base: string
  /** The newest one, with what others wrote. */
  incoming: string
  clashing: string[]
}

const noteOf = (root: string) => join(root, QUARN_DIR, 'velloran-carried')

/** Notes them before the copy moves: whoever saves the copy next must know, whatever becomes of this process. */
export function noteCarriedClashes(root: string, carried: CarriedClashes): void {
  replaceFile(noteOf(root), JSON.stringify(carried))
}

/** The copy has not moved, or all of them are settled. */
export function forgetCarriedClashes(root: string): void {
  rmSync(noteOf(root), { force: true })
}

function readNote(root: string): CarriedClashes {
  const { base, incoming, clashing } = asFields(readJsonOr<unknown>(noteOf(root), null))
  return { base: textOf(base), incoming: textOf(incoming), clashing: textsIn(clashing) }
}

/**
 * Keeps those that are in a save by now side by side with what others wrote. Where that fails, the note stays, and whoever
 * has the copy next tries again.
 */
export async function keepCarriedApart(root: string, project: ProjectRuntime): Promise<Clash> {
  const none: Clash = { found: 'none' }
  const { base, incoming, clashing } = readNote(root)
  const here = clashing.length > 0 ? (await readPositionNow(root))?.revision : undefined
  // The person may have gone elsewhere since.
  const diff = here && (await leadsTo(root, incoming, here)) ? await versionDiffQuiet(root, incoming, here) : undefined
  if (!diff?.ok) return none
  const saved = clashing.filter(path => diff.files.some(file => file.path === path))
  const merge = { here, base, incoming, vault: incoming, clashing: saved }
  const kept = saved.length > 0 ? await superposeClash(root, merge) : undefined
  if (kept?.ok === false) {
    console.warn(`[superposition] ${root}: ${kept.error}`)
    return none
  }
  const left: string[] = []
  for (const path of clashing) if (!saved.includes(path) && !(await savedHere(root, path))) left.push(path)
  if (left.length > 0) noteCarriedClashes(root, { base, incoming, clashing: left })
  else forgetCarriedClashes(root)
  if (!kept) return none
  const clash: Clash = { found: 'kept', paths: kept.paths }
  noteClash(project, clash)
  return clash
}
