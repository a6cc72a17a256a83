import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { numberedSibling } from '../../clashes/beside/names-beside.ts'

/**
 * A free place next to a file for a text that it held before: "notes.md.before-partial-save". An earlier one that lies
 * there may be all that is left of somebody's text, and stays.
 */
export function placeForTextBefore(root: string, path: string, what: string): string {
  const beside = `${path}.before-${what}`
  const taken = lstatSync(join(root, beside), { throwIfNoEntry: false }) !== undefined
  return taken ? numberedSibling(root, beside, new Set()) : beside
}
