import { identityIds } from '../../src/install/author.ts'
import type { Person } from './person.ts'
import { type RealCopy, realCopy } from './real-copy.ts'

export const ASIDE = '.velloran/versions/a~ann.txt'

/**
 * A copy of Ann's in which `a.txt` is open in two versions: Bob's is kept at the path, her own is set aside. Both came
 * from "first".
 */
export function clashingCopy(ann: Person, name: string): RealCopy {
  const copy = realCopy(ann, name)
  const base = copy.save('first', { 'a.txt': 'first\n' })
  const hers = copy.save('hers', { 'a.txt': 'hers\n' })
  const his = copy.save('his', { 'a.txt': 'his\n' })
  const kept = { by: 'bob', whoId: identityIds('Bob')[0], save: his }
  const version = { by: 'ann', whoId: identityIds('Ann')[0], save: hers, at: ASIDE, base, against: his }
  const record = { v: 1, paths: { 'a.txt': { kept, versions: [version] } } }
  copy.save('superposition', { [ASIDE]: 'hers\n', '.velloran/superposed': JSON.stringify(record) })
  return copy
}
