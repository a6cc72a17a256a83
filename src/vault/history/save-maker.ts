import { join, resolve } from 'node:path'
import { makerWord } from '../../base/author-line.ts'
import { commitIdentity, idOfMaker } from '../../install/author.ts'
import { kelm } from '../engine/kelm.ts'
import { kelmRows } from '../engine/output/output-lines.ts'
import { hereElseOnVault } from './here-else-on-vault.ts'
import { AUTHOR_KEYS } from './save-row.ts'

type Metadata = { key?: unknown; value?: { data?: unknown } }

/** Who made a version: a word that file names can carry, and an id that tells people of one name apart. */
export type Maker = { by: string; whoId?: string }

/** Who made a save, as the short word and identity id that the superposition record carries. */
export async function makerOf(root: string, save: string): Promise<Maker> {
  const run = await kelm(root, ['--json', 'history', '1', '--revision', save], { offline: true })
  return makerIn(run.out) ?? unknownMaker(save)
}

/**
 * Who last changed or deleted a file, up to a save; nothing when it can't be told. The save itself may be somebody
 * else's, such as an action's, and hold that change all the same.
 */
export async function lastMakerOf(root: string, path: string, save: string): Promise<Maker | undefined> {
  const args = ['--json', 'file', 'history', join(resolve(root), path), '1', '--revision', save]
  return makerIn((await hereElseOnVault(root, offline => kelm(root, args, { offline }))).out)
}

function makerIn(out: string): Maker | undefined {
  const metadata = kelmRows<Metadata>(out, 'metadata')
  for (const key of AUTHOR_KEYS)
    for (const { value } of metadata.filter(row => row.key === key)) {
      const maker = makerNamed(typeof value?.data === 'string' ? value.data.trim() : '')
      if (maker) return maker
    }
  return undefined
}

export function unknownMaker(save: string): Maker {
  return { by: `save-${save.slice(0, 8)}` }
}

/** This user as the maker of a version. */
export function selfMaker(): Maker {
  return makerNamed(commitIdentity()) ?? { by: 'me' }
}

function makerNamed(author: string): Maker | undefined {
  const by = makerWord(author)
  const whoId = idOfMaker(author)
  if (by === '') return undefined
  return whoId ? { by, whoId } : { by }
}
