import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { copyFolder } from '../../../../test/support/folder-with.ts'
import { foldingFolder } from '../../../../test/support/folding-folder.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { kelm } from '../../engine/kelm.ts'
import { tellingLeftOut } from '../../history/not-on-this-disk.ts'
import { loadProjects, saveProjects } from '../../projects/projects-file.ts'
import { getFiles } from '../moves/get-files-out.ts'
import { getPaths } from './get-paths.ts'
import { sparseSet } from './sparse-set.ts'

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

test.skipIf(!stick)(
  'of a folder with such names the rest comes, and nothing is said to be missing from the save',
  async () => {
    const desk = realCopy(ann)
    const save = desk.save('trip', { 'trip/noon.jpg': 'n', 'trip/12:30.jpg': 'b', 'day 1:2/a.jpg': 'a', 'c.txt': 'c' })
    const drive = foldingFolder()!
    copyFolder(join(desk.root, '.quarn'), join(drive, '.quarn'))
    const file = loadProjects()
    file.projects.push({ path: drive, name: 'drive', addedAt: 1 })
    saveProjects(file)
    await kelm(drive, ['sync', save, '--reset'], { offline: true })
    const to = tempFolder('out')
    expect(await getFiles(drive, { only: ['trip', 'day 1:2'], to })).toMatchObject({
      files: ['day 1:2/a.jpg', 'trip/12:30.jpg', 'trip/noon.jpg'],
    })

    expect(await sparseSet(drive, { mode: 'keep', set: ['c.txt'] })).toMatchObject({ ok: true })
    rmSync(join(drive, 'trip'), { recursive: true })
    expect(await getPaths(drive, ['trip', 'day 1:2'])).toMatchObject({
      ok: true,
      fetched: ['trip'],
      missing: [],
      written: 1,
    })
  },
)
