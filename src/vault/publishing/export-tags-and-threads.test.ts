/*
 * Runs exports against a test cloud and compares both the returned counts and the JSON file with
 * what was posted. One hosted project with two files is made before the tests and shared by them.
 * The first test fills its tags and threads, the second goes through refusals.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { boardFetch } from '../cloud/team-requests.ts'
import { vaultSend } from '../cloud/vault-requests.ts'
import type { BoardThread } from '../team/board-records.ts'
import { projectExport } from './export-tags-and-threads.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const team = cloud.team('Writers', 'ann@example.com:admin')
/**
 * Filled in by beforeAll, so its fields may be read only inside the tests.
 */
const project = { root: '', id: '' }

beforeAll(async () => {
  const files = { 'a.txt': 'one\n', 'docs/b.txt': 'two\n' }
  const { folder, id } = await hostedProject(cloud, ann, 'Field Notes', files, { team })
  Object.assign(project, { root: folder, id })
})

test('an export holds the tags of the project and every entry of its threads, and of no others', async () => {
  const tag = (op: string, paths: string[], add: string[]) => ({ op, paths, add, remove: [] })
  const calls = [tag('1', ['a.txt'], ['draft', 'mine']), tag('2', ['docs'], ['old'])]
  expect(await vaultSend(project.id, 'POST', 'tags', { calls })).toMatchObject({ status: 200 })
  const say = (text: string, on: object) => ({ op: `${text} ${JSON.stringify(on)}`, on, text, at: Date.now() })
  // 505 entries are more than the 500 that the export asks for at a time, so this thread takes a
  // second page.
  const said = Array.from({ length: 505 }, (_, at) => String(at))
  const posts = [
    ...said.map(text => say(text, { project: project.id, path: 'a.txt' })),
    say('on the project', { project: project.id }),
    say('on the team', {}),
  ]
  // splice empties the list as it sends: 507 posts go out as seven calls of 64 and one of 59.
  while (posts.length > 0) await boardFetch(team, { method: 'POST', body: { calls: posts.splice(0, 64) } })

  const exported = await projectExport(project.root)
  const file = join(dirname(project.root), `Field Notes-memory-${new Date().toISOString().slice(0, 10)}.json`)
  // Two words on a.txt and one on docs make 3 tags; 505 entries and the one on the project make
  // 506, without the team's.
  expect(exported).toMatchObject({ ok: true, file, tags: 3, threads: 2, entries: 506 })
  const memory = JSON.parse(readFileSync(file, 'utf8'))
  expect(memory).toMatchObject({ v: 1, project: { id: project.id, name: 'Field Notes' }, tags: { version: 2 } })
  const onFile = memory.threads.find(({ thread }: { thread: BoardThread }) => thread.label === 'a.txt')
  // Equal order shows that the pages were joined oldest first.
  expect(onFile.entries.map(({ text }: { text: string }) => text)).toEqual(said)
})

test('an export says why it cannot be made', async () => {
  const inside = join(project.root, 'memory.json')
  const error = "write the export outside the project's folder: a file there would be shared at the next save"
  expect(await projectExport(project.root, { out: inside })).toEqual({ ok: false, error })
  // Set only now, because the refused export above reads the tags too and would have used up the
  // single failure.
  await cloud.rule({ path: '/tags', times: 1, status: 500, json: { message: 'not now' } })
  expect(await projectExport(project.root)).toEqual({
    ok: false,
    error: 'the vault answered 500 reading the tags: not now',
  })
  const local = tempFolder('local')
  mkdirSync(join(local, 'notes'))
  expect(await projectExport(local)).toMatchObject({ error: expect.stringContaining('push it first') })
})
