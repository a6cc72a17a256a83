import { homedir } from 'node:os'
import { liveGate, type SearchReadFilter } from '../macos-access.ts'
import { longest } from '../matching/matches-query.ts'
import { nameWith, toolLines, type Wanted } from './tool-lines.ts'

const CONTENT_TYPES: Record<string, string> = {
  video: 'public.movie',
  audio: 'public.audio',
  image: 'public.image',
  document: 'public.composite-content',
  spreadsheet: 'public.spreadsheet',
  presentation: 'public.presentation',
}

/** Asks Spotlight for paths, and walks the home folder where it knows none, or the folders that were named. */
export async function findFilesRawMacOS({ words, folders, fits, most }: Wanted, type?: string): Promise<string[]> {
  const { lines } = await toolLines('mdfind', [spotlightPredicate(words, type)], { most, fits, limitMs: 15_000 })
  if (lines.length > 0) return lines
  const line = macHomeWalk(longest(words), most, homedir(), liveGate(), folders)
  return (await toolLines('/bin/sh', ['-c', line], { most, fits, limitMs: 20_000 })).lines
}

export function spotlightPredicate(words: string[], type?: string): string {
  const clauses = words.map(word => `kMDItemFSName ==[cd] '*${word.replace(/['\\]/g, '\\$&')}*'`)
  const content = CONTENT_TYPES[type?.toLowerCase() ?? '']
  if (content) clauses.push(`kMDItemContentTypeTree == '${content}'`)
  return clauses.join(' && ')
}

/** The shell's line that looks through the home folder, leaving out what may not be read. */
export function macHomeWalk(
  word: string,
  most: number,
  home: string,
  filter: SearchReadFilter,
  folders = [home, ...filter.extraRoots],
): string {
  const roots = folders.filter(filter.mayRead).map(quoted).join(' ')
  if (!roots) return ':'
  const pruned = filter.prune.map(root => `-path ${quoted(root)}`).join(' -o ')
  const leaveOut = pruned && `\\( ${pruned} \\) -prune -o `
  const found = `\\( -type f -o -type d \\) -iname ${quoted(nameWith(word))} -print`
  return `find ${roots} ${leaveOut}${found} 2>/dev/null | head -n ${most}`
}

const quoted = (text: string) => `'${text.replaceAll("'", "'\\''")}'`
