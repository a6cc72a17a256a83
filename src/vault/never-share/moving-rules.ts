import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { savedPlace } from '../../base/stored-path.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { droppedNeverShare, keepNeverShare } from './keep-never-share.ts'
import { processLists, setProcessList } from './process-lists.ts'

const MOVING_RULES_DIR = 'velloran-moving-rules'

/**
 * Notes the never-share rules that an operation may take out of a project's list, until it has put them back; answers
 * what ends the note. A process that dies in between would leave files open to the next save.
 */
export function noteMovingRules(root: string, rules: readonly string[]): () => void {
  const id = `${process.pid}-${randomBytes(6).toString('hex')}`
  const note = (texts: readonly string[]) => {
    if (existsSync(join(root, QUARN_DIR))) setProcessList(notesFolder(root), id, texts)
  }
  note(rules)
  return () => note([])
}

/** Puts back what operations whose process died took out of the never-share list. */
export function putBackMovingRules(root: string): void {
  processLists(notesFolder(root), rules => {
    keepNeverShare(root, rules)
    return droppedNeverShare(root, rules).length === 0
  })
}

/** Lists of dead processes are removed: a link in a folder that somebody sent could have any folder emptied. */
function notesFolder(root: string): string {
  return savedPlace(root, `${QUARN_DIR}/${MOVING_RULES_DIR}`)
}
