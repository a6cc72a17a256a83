import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { commitIdentity } from '../../install/author.ts'
import type { ProjectNews } from '../team/since.ts'
import { encodeCursor } from '../team/since-start.ts'
import { newsFor } from './hook-answer.ts'
import { hookAskCount, hookFeed, hookRing, hookSince, pumpFeed, resetForTests, savesMadeHere } from './news-feed.ts'

const { projectSince } = vi.hoisted(() => ({ projectSince: vi.fn() }))
vi.mock('../team/since.ts', () => ({ projectSince }))
vi.mock('../history/position.ts', () => ({ branchIdOf: async () => null }))
vi.mock('../history/saves-here.ts', () => ({ savesHeld: async (_: string, ids: string[]) => new Set(ids) }))

const ROOT = '/p'
const READ_MS = 100
const BRANCH = 'b'.repeat(32)
const cursorAt = (number: number) =>
  encodeCursor({ branch: BRANCH, revision: 'a'.repeat(64), number, tags: 0, threads: 0 })
let save = 0

/** Each reading takes a moment and tells of one more save, of a.txt. */
function readNews(): Promise<Partial<ProjectNews>> {
  const number = ++save
  const news: Partial<ProjectNews> = {
    ...{ ok: true, branch: BRANCH, cursor: cursorAt(number), tags: [], threads: { entries: [], clocks: [] } },
    saves: [{ number, signature: `s${number}`, message: 'm', by: 'Bob', at: 0 }],
    files: [{ path: 'a.txt', action: 'modify' }],
  }
  return new Promise(resolve => setTimeout(resolve, READ_MS, news))
}

async function readNewsNow(): Promise<Partial<ProjectNews>> {
  const reading = readNews()
  await vi.advanceTimersByTimeAsync(READ_MS)
  return reading
}

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 })
  save = 0
  projectSince.mockReset().mockImplementation(readNews)
  resetForTests()
})
afterEach(() => void vi.useRealTimers())

const event = { client: 'codex', harness: 'codex', event: 'x', kind: 'prompt', session: 's', cwd: ROOT } as const

/** A session that touched a file, and the count of its project's rings. */
function session(file: string) {
  const own = { touched: [`${ROOT}/${file}`] }
  return async (rings: number) => {
    const lines = newsFor(ROOT, event, { sessions: [], own, rings: () => rings })
    await vi.advanceTimersByTimeAsync(READ_MS)
    return (await lines).filter(line => line.startsWith('- save'))
  }
}

test('sessions hear each news of their files once, from when they came', async () => {
  const [first, other] = [session('a.txt'), session('b.txt')]
  expect(await first(0)).toEqual([])
  expect(await other(0)).toEqual([])
  await vi.advanceTimersByTimeAsync(1000)
  expect(await first(1)).toEqual(['- save 2 by Bob: "m"'])
  expect(await first(1)).toEqual([])
  expect(await other(1)).toEqual([])
  expect(await session('a.txt')(1)).toEqual([])
  expect(hookAskCount()).toBe(2)
})

test('nobody else is said to have changed what an agent saved itself', async () => {
  const own = { touched: [`${ROOT}/a.txt`] }
  const hear = async (rings: number) => {
    await vi.advanceTimersByTimeAsync(1000)
    const lines = newsFor(ROOT, event, { sessions: [], own, rings: () => rings })
    await vi.advanceTimersByTimeAsync(READ_MS)
    return lines
  }
  await hear(0)
  const { saves, ...news } = await readNewsNow()
  const mine = { ...saves![0]!, number: 9, ai: { session: event.session } }
  projectSince.mockResolvedValueOnce({ ...news, saves: [mine, ...saves!] })
  expect(await hear(1)).toEqual([
    '- save 2 by Bob: "m"',
    '- files you touched that those saves or ones made here changed: a.txt (modify)',
  ])
})

test('an agent that goes to another project and back hears the news of each', async () => {
  const own = { touched: [`${ROOT}/a.txt`, '/q/a.txt'] }
  const hear = async (root: string, rings: number) => {
    await vi.advanceTimersByTimeAsync(1000)
    const lines = newsFor(root, event, { sessions: [], own, rings: () => rings })
    await vi.advanceTimersByTimeAsync(READ_MS)
    return (await lines)[0]
  }
  await hear(ROOT, 0)
  for (let rings = 1; rings <= 3; rings++) expect(await hear(ROOT, rings)).toContain(`save ${rings + 1} `)
  expect(await hear('/q', 0)).toBeUndefined()
  expect(await hear('/q', 1)).toContain('save 6 ')
  expect(await hear(ROOT, 3)).toBeUndefined()
})

test('a burst of rings costs one reading a second, and its news come with a later event', async () => {
  const hear = session('a.txt')
  await hear(0)
  for (let rings = 1; rings <= 5; rings++) hookRing(ROOT, rings)
  expect(await hear(5)).toEqual([])
  await vi.advanceTimersByTimeAsync(1000)
  expect(hookAskCount()).toBe(2)
  hookRing(ROOT, 6)
  await vi.advanceTimersByTimeAsync(2000)
  expect(await hear(6)).toEqual(['- save 2 by Bob: "m"', '- save 3 by Bob: "m"'])
})

test('who heard nothing for 500 readings is told that there was more', async () => {
  const own = { touched: [`${ROOT}/a.txt`] }
  const feed = hookFeed(ROOT)
  feed.heard.set(own, 0)
  for (let rings = 0; rings <= 501; rings++) {
    feed.want = rings
    const read = pumpFeed(ROOT, feed)
    await vi.advanceTimersByTimeAsync(1000 + READ_MS)
    await read
  }
  expect([feed.log.length, feed.from]).toEqual([500, 2])
  const lines = await newsFor(ROOT, event, { sessions: [], own, rings: () => 501 })
  expect(lines[0]).toBe('- more moved than is kept here: `quarn since` for all of it')
})

test('nobody asks for a project whose agents are long gone, or of a vault that fails', async () => {
  await session('a.txt')(0)
  await vi.advanceTimersByTimeAsync(660_000)
  hookRing(ROOT, 1)
  expect(hookAskCount()).toBe(1)

  projectSince.mockResolvedValue({ ok: false, error: 'away' })
  const hear = session('a.txt')
  await hear(2)
  await vi.advanceTimersByTimeAsync(10_000)
  const whileInUse = hookAskCount()
  expect(whileInUse).toBeGreaterThan(5)
  await vi.advanceTimersByTimeAsync(3_600_000)
  const later = hookAskCount()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(hookAskCount()).toBe(later)
})

test('everything since the last sync is read once for as many rings, and again when that failed', async () => {
  const since = async (rings: number | null) => {
    const answer = hookSince(ROOT, rings)
    await vi.advanceTimersByTimeAsync(READ_MS)
    const news = await answer
    return news.ok ? news.saves[0]!.number : null
  }
  expect(await since(1)).toBe(1)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await since(1)).toBe(1)
  expect(await since(null)).toBe(2)
  expect(await since(null)).toBe(2)
  projectSince.mockResolvedValueOnce({ ok: false, error: 'away' })
  expect(await since(2)).toBeNull()
  expect(await since(2)).toBe(3)
  projectSince.mockReturnValue(new Promise(() => {}))
  const hanging = hookSince(ROOT, 3)
  await vi.advanceTimersByTimeAsync(5000)
  expect(await hanging).toEqual({ ok: false })
})

test('what moved before a copy met the vault is no news after it', async () => {
  const root = tempFolder('copy')
  const ask = async () => {
    const asked = hookSince(root, 0)
    await vi.advanceTimersByTimeAsync(READ_MS)
    await asked
    return hookAskCount()
  }
  expect([await ask(), await ask()]).toEqual([1, 1])
  mkdirSync(join(root, '.quarn'))
  writeFileSync(join(root, '.quarn', 'velloran-since'), '{}')
  expect(await ask()).toBe(2)
})

test('what another agent of this person saved here is news', async () => {
  const save = { number: 1, message: '', by: commitIdentity(), at: 0 }
  const made = await savesMadeHere('/p', [
    { ...save, signature: 'mine' },
    { ...save, signature: 'other', ai: { session: 's' } },
  ])
  expect([...made]).toEqual(['mine'])
})
