import { shellWord } from '../../../base/shell-word.ts'
import { firstFew } from '../../../base/texts.ts'
import type { PushRun } from '../../engine/output/push-output.ts'
import { refreshIncoming } from '../../history/incoming.ts'
import { tellsOfClashes } from '../../rules/own-folders.ts'
import { type ClashEntry, readSuperposed } from '../clashes/beside/superposition-record.ts'

/**
 * What a refused push would bring back of what was erased, and how it goes on without that. A version that waits beside its
 * file counts as that file: nobody knows of its place.
 */
export async function erasedComingBack(
  root: string,
  { paths, words }: NonNullable<PushRun['broughtBack']>,
): Promise<{ paths: string[]; error: string }> {
  if (paths.length === 0) return { paths, error: words }
  const open = Object.entries(readSuperposed(root).paths)
  const clashes = open.flatMap(([path, clash]) => (placesOf(clash).some(at => paths.includes(at)) ? [path] : []))
  const versions = new Set(open.flatMap(([, clash]) => placesOf(clash)))
  const files = paths.filter(path => !versions.has(path))
  const named = [...new Set([...files, ...clashes])]
  const hold = (names: string[]) =>
    `${firstFew(names)} ${names.length > 1 ? 'hold' : 'holds'} text that was erased from history`
  const incoming = await refreshIncoming(root)
  // The others' save that deletes them may take them away here, too.
  if (incoming.ok && incoming.incoming.length > 0)
    return { paths: named, error: `${hold(named)}: get what others sent first (\`quarn pull\`)` }
  // It goes first, and what clashes there need not clash here.
  if (files.some(tellsOfClashes))
    return {
      paths: named,
      error: `${hold(['a version of a file on the branch that this one began on'])}: settle it there`,
    }
  const ways = [
    files.length > 0 && `${hold(files)}: delete ${files.length > 1 ? 'them' : 'it'} and save, and the rest is sent`,
    ...clashes.map(
      path => `${hold([`a version of ${path}`])}: \`quarn resolve kept ${shellWord(path)}\` goes on without it`,
    ),
  ]
  return { paths: named, error: ways.filter(Boolean).join('; ') }
}

/** The same files as the vault knows them: with the places of the versions that wait beside them. */
export function withVersions(root: string, paths: readonly string[]): string[] {
  const open = readSuperposed(root).paths
  return paths.flatMap(path => [path, ...(open[path] ? placesOf(open[path]) : [])])
}

const placesOf = ({ versions }: ClashEntry) => versions.flatMap(({ at }) => at ?? [])
