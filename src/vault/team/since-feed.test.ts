import { expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { member } from '../../../test/support/member.ts'
import { projectParentCounts } from '../tags/project-tag-reads.ts'
import { projectSince } from './since-feed.ts'
import { threadRead } from './thread-read.ts'
import { threadWrite } from './thread-write.ts'

test('something odd among the news of the cloud hides none of the others, now or later', async () => {
  const cloud = await startCloud()
  const ann = member(cloud, 'Ann')
  const team = cloud.team('Odd', 'ann@example.com:admin')
  const { folder, id } = await hostedProject(cloud, ann, 'odd', { 'src/a.txt': 'a\n' }, { team })
  await threadWrite(folder, { project: true }, 'a post')

  const thread = { tk: 't', level: 'project', key: id }
  const entries = [null, { text: 'without an id' }, { id: 'e1', at: 1, text: 'kept', author: null }]
  const posts = entries.map(entry => ({ thread, entry }))
  const folders = [null, { path: 'src', parented: [null, { tags: ['draft'] }] }, { tags: ['lost'] }]
  await cloud.rule({ path: '/board', status: 200, json: { message: 'back soon' }, times: 1 })
  expect(await projectSince(folder)).toEqual({ ok: false, error: 'the answer for the board has no version' })
  await cloud.rule({ path: '/board', status: 200, json: { version: 9, thread, entries: posts }, times: 1 })
  await cloud.rule({ path: '/tags', status: 200, json: { version: 9, folders } })
  expect(await projectSince(folder)).toMatchObject({
    tags: [{ path: 'src', parented: [{ tags: ['draft'] }] }],
    threads: { entries: [{ entry: { text: 'kept' } }] },
  })
  await cloud.rule({ path: '/board', status: 200, json: { thread, entries } })
  expect(await threadRead(folder, { project: true })).toMatchObject({ entries: [{ text: 'kept' }] })
  expect(await projectParentCounts(folder)).toMatchObject({ bare: [{ tag: 'draft', folders: 1 }] })
  await cloud.rule({ path: '/history', status: 403, json: { message: 'no' } })
  expect(await projectSince(folder)).toMatchObject({ ok: false })
})
