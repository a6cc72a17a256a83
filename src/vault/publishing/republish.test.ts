import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { copyFolder } from '../../../test/support/folder-with.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { addFolder } from '../folders/add-folder.ts'
import { changeProject, projectOf, projectsNow } from '../projects/projects-file.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { noteOutside } from '../turns/left-behind.ts'
import { putBackHistory, republishFresh } from './republish.ts'

const cloud = await startCloud()

test('a copied folder that becomes a project of its own is called after itself, and leaves the first as it was', async () => {
  const { folder, id } = await hostedProject(cloud, member(cloud, 'Ann'), 'Bakery', { 'logo.txt': 'bread\n' })
  const copied = join(dirname(folder), 'Ice cream')
  copyFolder(folder, copied)
  expect(await addFolder(copied, { awaitImport: true })).toEqual({ ok: true })
  expect(projectOf(projectsNow(), copied)).toMatchObject({ name: 'Bakery (Ice cream)', repoId: id })

  expect(await republishFresh(copied)).toMatchObject({ ok: true, url: expect.stringContaining('/ice-cream-') })
  const record = projectOf(projectsNow(), copied)
  expect([record?.name, record?.copyLabel]).toEqual(['Ice cream', undefined])
  expect(JSON.parse(readFileSync(join(copied, '.velloran.json'), 'utf8'))).toEqual({ name: 'Ice cream' })
  expect([repoIdOf(folder), projectOf(projectsNow(), folder)?.name]).toEqual([id, 'Bakery'])
})

test('a project whose history came back while the disk had no room for its record is in the cloud again', async () => {
  const { folder: root, id } = await hostedProject(cloud, member(cloud, 'Bob'), 'Tea', { 'a.txt': '1' })
  const record = structuredClone(projectOf(projectsNow(), root)!)
  changeProject(root, now => {
    delete now.vaultAt
    delete now.repoId
  })
  const before = { previousId: id, archivedHistory: join(root, 'moved back') }
  noteOutside('history', { root, record, before, slug: 'tea' }).leave()
  await putBackHistory(root)
  expect(projectOf(projectsNow(), root)).toEqual(record)
})
