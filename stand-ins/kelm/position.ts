import { type Branch, branchById, keepBranch } from '../store/branches.ts'
import { fact, setFact } from '../store/database.ts'
import { EMPTY_LIST } from '../store/file-lists.ts'
import { mergeLinks } from '../store/merge-saves.ts'
import { holds, type Link, needSave, type Save } from '../store/saves.ts'
import type { Copy } from './copy.ts'
import { damagedStore } from './output/failure.ts'

/** Where a copy stands: on a branch, and on the save that its working files are those of. */
type Position = { branch: Branch; save: Save | undefined }

export function positionOf(copy: Copy): Position {
  const branch = branchById(copy.store, fact(copy.store, 'branch') ?? '')
  if (!branch) throw damagedStore()
  const save = fact(copy.store, 'save')
  return { branch, save: save === undefined ? undefined : needSave(copy.store, save) }
}

/** What is known of the vault stays as it is: a push or a status beside this run may have learnt more. */
export function setPosition(copy: Copy, branch: Branch, save: string | undefined): void {
  const { remote } = branchById(copy.store, branch.id) ?? branch
  keepBranch(copy.store, { ...branch, remote })
  setFact(copy.store, 'branch', branch.id)
  setFact(copy.store, 'save', save)
}

/** The file list of the working save. */
export function workingFiles(copy: Copy): string {
  return positionOf(copy).save?.files ?? EMPTY_LIST
}

/** The links of this copy: those of the working save, or those changed since. */
export function linksNow(copy: Copy): Link[] {
  const changed = fact(copy.store, 'links')
  return changed === undefined ? (positionOf(copy).save?.links ?? []) : (JSON.parse(changed) as Link[])
}

/** The links of this copy once it has come to others: what was changed since the working save stays so. */
export function linksAfter(copy: Copy, others: Link[]): Link[] {
  return mergeLinks(positionOf(copy).save?.links ?? [], linksNow(copy), others)
}

/**
 * What a merge follows, and what comes in from the side. Saves that the vault has are known to people by their numbers and
 * keep them, so that its line goes first.
 */
export function mergeParents(copy: Copy, working: string, incoming: string): string[] {
  const { remote } = positionOf(copy).branch
  const isPull = holds(copy.store, remote, incoming) && !holds(copy.store, remote, working)
  return isPull ? [incoming, working] : [working, incoming]
}

/** A merge that waits for its clashes to be settled. */
type WaitingMerge = { incoming: string; message: string | undefined }

export function waitingMerge(copy: Copy): WaitingMerge | undefined {
  const text = fact(copy.store, 'merge')
  return text === undefined ? undefined : (JSON.parse(text) as WaitingMerge)
}
