import { join } from 'node:path'
import { DOT_IGNORE, neverShareLines, textOrEmpty, writeNeverShare } from './never-share-list.ts'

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
