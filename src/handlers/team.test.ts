/*
 * Runs the team handlers as a page would call them, against a test cloud and a shared project. The
 * tests share that project and the process environment, which is set to look like an agent's
 * terminal. They check that the page's writing is credited to the person, that malformed thread
 * targets are refused, and that pin changes are announced to the page.
 */
import { expect, test } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { startCloud } from '../../test/support/cloud.ts'
import { become } from '../../test/support/person.ts'
import { RESIDENT_ENGINE } from '../../test/support/real-copy.ts'
import { teamProject } from '../../test/support/shared-project.ts'
import { teamChannels } from '../channels/team.ts'
import { startVault } from '../vault/index.ts'
import { teamHandlers } from './team.ts'

const cloud = await startCloud()
Object.assign(process.env, RESIDENT_ENGINE, { VELLORAN_MIN_FREE_BYTES: '0' })
startVault()
const files = { 'a.txt': 'a', 'docs/b.txt': 'b', '.quarnignore': 'build/\n' }
/**
 * The project belongs to Ann and Bob, but only the first copy is used, and the process acts as Ann
 * from here on.
 */
const [ann] = await teamProject(cloud, 'Pumps', files, 'Ann', 'Bob')
become(ann!)
const { root } = ann!
// As in a terminal of an AI agent, from which the application was started.
Object.assign(process.env, { CLAUDECODE: '1', VELLORAN_MCP_CLIENT: 'claude-code', VELLORAN_MCP_SESSION: 'one' })

const page = askingPage()
page.has(teamChannels, teamHandlers)

type Threads = { threads: { thread: object; entries: object[] }[] }
type Read = { entries: { id: string; text: string; author: object }[] }

test('what the page writes is the person’s, whoever started the application', async () => {
  // The page claims person: false on purpose. The handler spreads its own value after the options,
  // so the entry must still have the author kind 'person', despite the agent's variables above.
  const options = { person: false, title: ' Pumps ' }
  expect(await page.ask('vault:thread-write', root, { path: 'a.txt' }, 'leaks', options)).toMatchObject({ ok: true })
  const read = await page.ask<Read>('vault:thread-read', root, { path: 'a.txt' })
  expect(read.entries).toMatchObject([{ text: 'leaks', author: { kind: 'person' } }])
  expect(await page.ask('vault:claim', root, 'docs', false)).toMatchObject({ ok: true })
  expect(await page.ask('vault:claims', root)).toMatchObject({ claims: [{ kind: 'person', mine: true }] })
  const tags = ['vault:tag-set', root, ['docs/*', 'none/*'], ['draft'], [], { expires: 3_600_000 }] as const
  expect(await page.ask(...tags)).toMatchObject({ ok: true, changed: 1 })
  expect(await page.ask('vault:tag-counts', root)).toMatchObject({ tags: [{ tag: 'draft' }] })
  expect(await page.ask('vault:tag-parents', root)).toMatchObject({ parents: [] })
  expect(await page.ask('vault:tag-defaults')).toEqual({ parents: [], source: null, agent: null })
})

test('a thread that is named wrongly is not taken for the team’s own, which would be deleted', async () => {
  const { team } = await page.ask<{ team: { id: string } }>('vault:board', root)
  await page.ask('vault:team-thread-write', team.id, {}, 'for everybody')
  // An empty target means the team's own thread, so these must throw and not be read as empty.
  for (const wrong of [{ place: { level: 'planet', key: 'x' } }, { project: 5 }]) {
    await expect(page.ask('vault:team-thread-delete', team.id, wrong, null)).rejects.toThrow('no thread')
  }
  // Names the thread that was written with {} above; its post must have outlived both failed
  // deletions.
  const read = await page.ask<Read>('vault:team-thread-read', team.id, { place: { level: 'planet' } })
  expect(read.entries).toMatchObject([{ text: 'for everybody' }])
  const { threads } = await page.ask<Threads>('vault:team-threads', team.id)
  expect(threads).toHaveLength(2)
  // 'loud' is no rule: the call succeeds, but the mode is 'files'.
  expect(await page.ask('vault:swarm', root, 'loud')).toMatchObject({ ok: true, mode: 'files' })
  expect(await page.ask('vault:team-rules', team.id, 'full')).toEqual({ ok: true, swarm: 'full' })
})

test('pins that another process sets reach the page', async () => {
  await page.ask('vault:pins-change', root, { op: 'toggle', sig: 'ab12', by: 'agent', who: 'Ada' })
  // The event comes some time after the answer, so it is polled for.
  await expect.poll(() => page.heard('pins:changed').length).toBeGreaterThan(0)
  expect(await page.ask('vault:pins', root)).toMatchObject({ pins: [{ sig: 'ab12', by: 'agent', who: 'Ada' }] })
  const refused = { ok: false, pins: [], error: 'a pin change is toggle, add or remove' }
  // An unknown op is answered in the shape of a normal result with an empty list, and does not
  // reject.
  expect(await page.ask('vault:pins-change', root, { op: 'drop' })).toEqual(refused)
})
