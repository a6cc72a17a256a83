import { isHash } from '../../src/base/ids.ts'
import { needSave, type Save, SaveNotHere, saveByNumber, savesByPrefix } from '../store/saves.ts'
import type { Copy } from './copy.ts'
import { Failure } from './output/failure.ts'
import { positionOf } from './position.ts'

/**
 * The save that a word names: its id or the first digits of it, a number on the current branch, or `@LATEST`. One that
 * is not here may be on the vault, so that an online run looks there.
 */
export function findSave(copy: Copy, word: string): Save {
  const { branch } = positionOf(copy)
  if (word === '@LATEST') {
    if (branch.latest === undefined) throw new Failure('this branch holds no save yet')
    return needSave(copy.store, branch.latest)
  }
  const number = /^@?(\d{1,15})$/.exec(word)?.[1]
  for (const end of number === undefined ? [] : [branch.latest, branch.remote]) {
    const numbered = saveByNumber(copy.store, end, Number(number))
    if (numbered) return numbered
  }
  const digits = word.toLowerCase()
  if (isHash(digits)) return needSave(copy.store, digits)
  const found = /^[0-9a-f]{6,63}$/.test(digits) ? savesByPrefix(copy.store, digits) : []
  if (found.length > 1) throw new Failure(`more than one save begins with ${word}`)
  if (!found[0] && !/^@?[0-9a-f]+$/.test(digits)) throw new Failure(`"${word}" names no save`)
  if (!found[0]) throw new SaveNotHere(word)
  return found[0]
}
