import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonOr, writeJsonAtomic } from '../../src/base/json-file.ts'
import {
  childrenOf,
  countTypes,
  type FolderIndex,
  type NameSearch,
  searchNames,
  searchTexts,
  type TextSearch,
} from './search.ts'

export type Service = { index: FolderIndex; kept: KeptState }
export type Asked = { cmd: string; [field: string]: unknown }
type Asker = {
  /** Whether the same connection asked for another search in texts meanwhile. */
  isReplaced(): boolean
  tellPart(part: object): void
}

/** The answer to a request; a verb that there is none of is told so. */
export async function answerTo(service: Service, asked: Asked, asker: Asker): Promise<object> {
  const verb = Object.hasOwn(VERBS, asked.cmd) ? VERBS[asked.cmd] : undefined
  if (!verb) return { error: `no such command: ${asked.cmd}` }
  try {
    return await verb(service, asked, asker)
  } catch (error) {
    return { error: (error as Error).message }
  }
}

/** The searches that were told of when the count was last taken. */
let drained = 0

type Verb = (service: Service, asked: Asked, asker: Asker) => object | Promise<object>

const VERBS: Record<string, Verb> = {
  listChildren({ index }, { path, sortBy, offset = 0, limit = 300 }) {
    if (!index.inFolder.has(String(path))) return { error: `not in the index: ${path}` }
    const children = childrenOf(index, String(path), sortBy)
    const from = Number(offset)
    return { children: children.slice(from, from + Number(limit)), totalChildren: children.length }
  },
  search({ index, kept }, asked) {
    kept.change({ searches: kept.read().searches + 1 })
    const begun = process.hrtime.bigint()
    const results = searchNames(index, asked as unknown as NameSearch)
    return { results, _searchNs: Number(process.hrtime.bigint() - begun) }
  },
  find_in_files({ index, kept }, asked, { isReplaced, tellPart }) {
    if (!kept.read().hasTextIndex) return { error: 'no content index' }
    return searchTexts(index, asked as unknown as TextSearch, isReplaced, part => tellPart({ partial: true, ...part }))
  },
  hobnarl_status({ index, kept }) {
    const { hasTextIndex } = kept.read()
    const memoryMB = { privateBytes: process.memoryUsage().rss / 1024 ** 2 }
    const counts = hasTextIndex ? { fileCount: index.fileCount, ngramCount: index.fileCount * 100 } : {}
    return { state: hasTextIndex ? 'ready' : 'no_index', memoryMB, ...counts }
  },
  hobnarl_build({ index, kept }) {
    kept.change({ hasTextIndex: true })
    const { fileCount } = index
    return { status: 'ok', filesTotal: fileCount, fileCount, ngramCount: fileCount * 100, totalMs: 1 }
  },
  content_state: ({ kept }) => ({ state: kept.read().hasTextIndex ? 'installed' : 'absent' }),
  content_install({ kept }) {
    kept.change({ hasTextIndex: true })
    return { status: 'installing' }
  },
  content_remove({ kept }) {
    kept.change({ hasTextIndex: false })
    return { status: 'removed' }
  },
  access_get: ({ kept }) => kept.read().access,
  access_set({ kept }, { cmd, ...switches }) {
    return { ok: true, ...kept.change({ access: { ...kept.read().access, ...switches } }).access }
  },
  vault_key_get({ kept }, { createIfMissing }) {
    const key = kept.read().captureKey ?? (createIfMissing === true ? newKey() : undefined)
    if (!key) return { ok: false, notReady: true }
    return { ok: true, key: kept.change({ captureKey: key }).captureKey }
  },
  type_census: ({ index }) => ({ exts: countTypes(index) }),
  type_census_under: ({ index }, { path, skip }) => ({ exts: countTypes(index, String(path), skip as string[]) }),
  telemetry_drain({ kept }) {
    const { searches } = kept.read()
    drained = searches
    return { usage: searches > 0 ? JSON.stringify({ searches }) : '' }
  },
  /** Only what was told goes; what was counted since stays. */
  telemetry_ack({ kept }) {
    kept.change({ searches: kept.read().searches - drained })
    drained = 0
    return { ok: true }
  },
}

/** What the service keeps over a restart. */
type Kept = {
  access: Record<'mcp' | 'cli' | 'pipe' | 'census', boolean>
  /** Of the capture library; made when somebody first wants one. */
  captureKey?: string
  hasTextIndex: boolean
  /** Searches since the count was last taken. */
  searches: number
}
type KeptState = { read(): Kept; change(part: Partial<Kept>): Kept }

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

const newKey = () => randomBytes(32).toString('hex')
