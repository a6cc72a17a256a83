import { isFresh } from '../../store/fresh.ts'
import { hashOf } from '../../store/hashes.ts'
import { type FileLooks, isFile, lookIn, looksOf } from './file-looks.ts'

/**
 * How many entries a folder has and a hash of how they look, and the looks of its files. No print where a file is so fresh
 * that another change could leave it looking the same.
 */
export function printOfFolder(
  place: string,
  names: readonly string[],
): { print: string | undefined; looks: FileLooks } {
  const looks = looksOf(place, names)
  const now = Date.now()
  let isSure = true
  for (let at = 0; at < names.length; at++) {
    const look = lookIn(looks, at)
    if (!look || (isFile(look) && isFresh(look, now))) isSure = false
  }
  const text = names.join('\0')
  return { print: isSure ? `${names.length} ${hashOf(text)}${hashOf(new Uint8Array(looks.buffer))}` : undefined, looks }
}
