import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { copyFolder } from '../../../../test/support/folder-with.ts'
import { foldingFolder } from '../../../../test/support/folding-folder.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { FOLDS_CASE } from '../../../install/path-key.ts'
import { kelm } from '../../engine/kelm.ts'
import { loadProjects, saveProjects } from '../../projects/projects-file.ts'
import { restoreAsSave } from './restore-as-save.ts'
import { restoreFile } from './restore-file.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })
/** Its files come from a disk that tells letter case. */
const stick = FOLDS_CASE ? undefined : foldingFolder()

test.skipIf(!stick)('going back takes no file for another, and leaves out what the disk cannot hold', async () => {
  const desk = realCopy(ann)
  const first = { 'plan.txt': 'equal', 'Plan.txt': 'equal', 'readme.md': 'r', 'docs/a': 'a', 'Beach 12:30.jpg': 'noon' }
  desk.save('first', { 'a.txt': '1', ...first })
  const respelled = { 'readme.md': null, 'README.md': 'changed', docs: null, 'Docs/a': 'a' }
  const second = desk.save('second', { 'a.txt': '2', 'Plan.txt': null, 'Beach 12:30.jpg': null, ...respelled })
  copyFolder(join(desk.root, '.quarn'), join(stick!, '.quarn'))
  const file = loadProjects()
  file.projects.push({ path: stick!, name: 'stick', addedAt: 1 })
  saveProjects(file)
  await kelm(stick!, ['sync', second, '--reset'], { offline: true })
  const texts = () => {
    const names = readdirSync(stick!, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
    const ours = names.filter(({ parentPath }) => !parentPath.includes('.quarn'))
    return Object.fromEntries(ours.map(({ parentPath, name }) => [name, readFileSync(join(parentPath, name), 'utf8')]))
  }

  expect(await restoreAsSave(stick!, 1)).toMatchObject({
    ok: true,
    saved: true,
    noRoom: ['Plan.txt', 'Beach 12:30.jpg'],
  })
  expect(texts()).toEqual({ 'a.txt': '1', 'plan.txt': 'equal', 'readme.md': 'r', a: 'a' })
  expect(await restoreAsSave(stick!, 2)).toMatchObject({ ok: true, saved: true })
  expect(texts()).toEqual({ 'a.txt': '2', 'plan.txt': 'equal', 'README.md': 'changed', a: 'a' })
  const { ok, error } = await restoreFile(stick!, 'PLAN.txt', second)
  expect([ok, error]).toEqual([false, expect.stringMatching(/^not in this folder.*: PLAN.txt$/)])
})
