/*
 * Names those of the unknown paths that don't exist under the root, or gives undefined if there
 * are none.
 */
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { shown } from './answer.ts'

/** A mistyped name has not changed either. */
export function nowhereWords(root: string, unknown: string[] = []): string | undefined {
  const nowhere = unknown.filter(path => !existsSync(resolve(root, path)))
  return nowhere.length > 0 ? `  nothing here is named ${nowhere.map(shown).join(', ')}` : undefined
}
