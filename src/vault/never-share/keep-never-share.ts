import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { DOT_IGNORE, neverShareLines, textOrEmpty, writeNeverShare } from './never-share-list.ts'
import { processLists, setProcessList } from './process-lists.ts'

/**
 * Puts back the rules that `.quarnignore` held before an operation rewound it, and answers them. Lines that bring
 * files back ("!") stay gone.
 */
export function keepNeverShare(root: string, before: readonly string[] | null): string[] {
  const missing = droppedNeverShare(root, before)
  if (missing.length === 0) return []
  try {
    const text = textOrEmpty(join(root, DOT_IGNORE))
    writeNeverShare(root, `${text}${/[^\n]$/.test(text) ? '\n' : ''}${missing.join('\n')}\n`)
    return missing
  } catch (error) {
    console.error(
      `ALARM [never-share] the rules a rewind took from ${root} could not be written back (${missing.join(', ')}): ${(error as Error).message}`,
    )
    return []
  }
}

/** The rules held before that `.quarnignore` lacks now; nothing is written. */
export function droppedNeverShare(root: string, before: readonly string[] | null): string[] {
  const now = new Set(neverShareLines(root))
  return [...new Set(before)].filter(line => !line.startsWith('!') && !now.has(line))
}

/**
 * Notes the never-share rules that an operation may take out of a project's list, until it has put them back; answers
 * what ends the note. A process that dies in between would leave files open to the next save.
 */
export function noteMovingRules(root: string, rules: readonly string[]): () => void {
  const id = `${process.pid}-${randomBytes(6).toString('hex')}`
  const note = (texts: readonly string[]) => {
    if (existsSync(join(root, QUARN_DIR))) setProcessList(root, 'velloran-moving-rules', id, texts)
  }
  note(rules)
  return () => note([])
}

/** Puts back what operations whose process died took out of the never-share list. */
export function putBackMovingRules(root: string): void {
  processLists(root, 'velloran-moving-rules', rules => {
    keepNeverShare(root, rules)
    return droppedNeverShare(root, rules).length === 0
  })
}
