import { idOfMaker, type Maker, makerWord } from '../../../install/author.ts'
import { kelm } from '../../engine/kelm.ts'
import { kelmRows } from '../../engine/kelm-rows.ts'

const AUTHOR_KEYS = ['created-by', 'creator', 'author', 'user', 'identity', 'committed-by', 'committer', 'owner']

type Metadata = { key?: unknown; value?: { data?: unknown } }

/** Who made a save, as the short word and identity id that the superposition record carries. */
export async function makerOf(root: string, save: string): Promise<Maker> {
  const run = await kelm(root, ['--json', 'history', '1', '--revision', save], { offline: true, timeoutMs: 30_000 })
  const metadata = kelmRows<Metadata>(run.out, 'metadata')
  for (const key of AUTHOR_KEYS)
    for (const { value } of metadata.filter(row => row.key === key)) {
      const line = typeof value?.data === 'string' ? value.data.trim() : ''
      const by = makerWord(line)
      const whoId = idOfMaker(line)
      if (by !== '') return whoId ? { by, whoId } : { by }
    }
  return unknownMaker(save)
}

export function unknownMaker(save: string): Maker {
  return { by: `save-${save.slice(0, 8)}` }
}
