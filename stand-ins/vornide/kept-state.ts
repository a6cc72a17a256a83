import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonOr, writeJsonAtomic } from '../../src/base/json-file.ts'

/** What the service keeps over a restart. */
type Kept = {
  access: Record<'mcp' | 'cli' | 'pipe' | 'census', boolean>
  /** Of the capture library; made when somebody first wants one. */
  captureKey?: string
  hasTextIndex: boolean
  /** Searches since the count was last taken. */
  searches: number
}
export type KeptState = { read(): Kept; change(part: Partial<Kept>): Kept }

export function keptState(folder: string): KeptState {
  mkdirSync(folder, { recursive: true })
  const file = join(folder, 'kept.json')
  let kept = readJsonOr<Kept>(file, {
    access: { mcp: true, cli: true, pipe: true, census: true },
    hasTextIndex: true,
    searches: 0,
  })
  return {
    read: () => kept,
    change(part) {
      kept = { ...kept, ...part }
      writeJsonAtomic(file, kept, { flush: false })
      return kept
    },
  }
}

export const newKey = () => randomBytes(32).toString('hex')
