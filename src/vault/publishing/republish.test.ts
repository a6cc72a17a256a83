import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { copyFolder } from '../../../test/support/folder-with.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { addFolder } from '../folders/add-folder.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { republishFresh } from './republish.ts'

test('a copied folder that becomes a project of its own is called after itself, and leaves the first as it was', async () => {
  const cloud = await startCloud()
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
