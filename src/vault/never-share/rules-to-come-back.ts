import { textsIn } from '../../base/json-of.ts'
import { notesIn } from '../../base/process-notes.ts'
import { IN_HAND } from '../rules/own-folders.ts'
import { neverShareLines } from './never-share-list.ts'

/** The kind of the notes in which operations name the rules that they may take out of the list. */
export const MOVING_RULES = 'rules'

/** The never-share rules that are off the list only until an operation, or whoever comes after it, has put them back. */
export function rulesToComeBack(root: string): string[] {
  const moving = notesIn(root, IN_HAND, MOVING_RULES).flatMap(({ what }) => textsIn(what))
  const here = new Set(moving.length > 0 ? neverShareLines(root) : [])
  return [...new Set(moving)].filter(rule => !rule.startsWith('!') && !here.has(rule))
}
