import { join } from 'node:path'
import { expect, test } from 'vitest'
import { copyFolder } from '../../../../test/support/folder-with.ts'
import { foldingFolder } from '../../../../test/support/folding-folder.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { kelm } from '../../engine/kelm.ts'
import { tellingLeftOut } from '../../history/not-on-this-disk.ts'
import { loadProjects, saveProjects } from '../../projects/projects-file.ts'
import { getPaths } from './get-paths.ts'

const stick = foldingFolder()
const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })

test.skipIf(!stick)('photographs that a disk can’t hold beside others are told, and asked for in vain', async () => {
  const desk = realCopy(ann)
  desk.save('hers', { 'IMG_1.JPG': 'hers' })
  const his = desk.save('his', { 'img_1.jpg': 'his', 'Beach 12:30.jpg': 'noon' })
  copyFolder(join(desk.root, '.quarn'), join(stick!, '.quarn'))
  const file = loadProjects()
  file.projects.push({ path: stick!, name: 'stick', addedAt: 1 })
  saveProjects(file)
  await kelm(stick!, ['sync', '1', '--reset'], { offline: true })

  const { leftOut } = await tellingLeftOut(stick!, () => kelm(stick!, ['sync', his], { offline: true }))
  expect(leftOut).toMatch(/^not in this folder until they have other names, .*: Beach 12:30.jpg, img_1.jpg$/)
  for (const name of ['Beach 12:30.jpg', 'img_1.jpg'])
    expect(await getPaths(stick!, [name])).toMatchObject({ ok: false, error: expect.stringContaining(name) })
})
