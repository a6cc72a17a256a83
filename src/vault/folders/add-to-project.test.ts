/*
 * Exercises taking files and folders into a project on real temporary folders. Two empty projects,
 * `plans` and `other`, are registered side by side under `place` before each test, so a source can
 * lie in the target project, in another one or in none. Where it matters whether the original
 * stays, the disk is looked at beside the answer.
 */
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { loadProjects, resetForTests, saveProjects } from '../projects/projects-file.ts'
import { addToProject, projectFromPaths } from './add-to-project.ts'

let place: string
let plans: string
let other: string

beforeEach(() => {
  // The project list starts afresh for each test, so records pushed by one, such as "Inner", don't
  // reach the next.
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  resetForTests()
  place = tempFolder()
  plans = join(place, 'plans')
  other = join(place, 'other')
  for (const folder of [plans, other]) mkdirSync(folder)
  const file = loadProjects()
  file.projects.push({ path: plans, name: 'Plans', addedAt: 1 }, { path: other, name: 'Other', addedAt: 1 })
  saveProjects(file)
})

test('a file moves in under a free name, one of another project is copied', async () => {
  writeFileSync(join(plans, 'notes.txt'), 'old')
  writeFileSync(join(place, 'notes.txt'), 'moved')
  mkdirSync(join(other, 'art'))
  writeFileSync(join(other, 'art', 'a.png'), 'kept')
  symlinkSync('a.png', join(other, 'art', 'link'))

  expect(await addToProject(plans, join(place, 'notes.txt'))).toEqual({ ok: true, at: 'notes-2.txt' })
  expect(await addToProject(plans, join(other, 'art'))).toEqual({ ok: true, at: 'art', copied: true, from: 'Other' })
  expect([existsSync(join(place, 'notes.txt')), existsSync(join(other, 'art', 'a.png'))]).toEqual([false, true])
  // The link's target is relative, so it must arrive as a link and then resolve to the `a.png`
  // copied beside it.
  expect(lstatSync(join(plans, 'art', 'link')).isSymbolicLink()).toBe(true)
  expect(readFileSync(join(plans, 'art', 'link'), 'utf8')).toBe('kept')
  // A source that is in the project already is a success that moves nothing and answers with its
  // present place.
  expect(await addToProject(plans, join(plans, 'art', 'a.png'))).toEqual({ ok: true, at: 'art/a.png' })
})

// The sources are functions because this table is built before `beforeEach` has given `place`,
// `plans` and `other` their values.
test.each([
  [() => '', 'not found'],
  [() => join(place, 'missing'), 'not found'],
  [() => '/', 'that is a whole drive, not a file or folder'],
  [() => `${plans}/`, 'that is the project folder itself'],
  [() => place, 'that folder contains the project'],
  [() => other, 'that is the whole project "Other"; add its files, not the project itself'],
  [() => historyAt(join(place, 'received')), 'that is the history of another project'],
])('what cannot move in is refused: %#', async (source, error) => {
  expect(await addToProject(plans, source())).toEqual({ ok: false, error })
})

/**
 * No project is registered at this folder: the name of its last part alone gets it refused.
 */
function historyAt(folder: string): string {
  mkdirSync(join(folder, '.quarn'), { recursive: true })
  return join(folder, '.quarn')
}

test('what is never shared by its name does not come in under another', async () => {
  writeFileSync(join(plans, '.quarnignore'), '.env*\nsecrets.txt\n')
  for (const folder of [place, plans]) for (const name of ['.env', 'secrets.txt']) writeFileSync(join(folder, name), '')
  // `.env-2` still matches `.env*`, so the new name is allowed; `secrets-2.txt` no longer matches
  // `secrets.txt` and would start to be shared.
  expect(await addToProject(plans, join(place, '.env'))).toEqual({ ok: true, at: '.env-2' })
  expect(await addToProject(plans, join(place, 'secrets.txt'))).toEqual({
    ok: false,
    error: '"secrets.txt" is there already and never shared, but "secrets-2.txt" would be: rename it first',
  })
})

test('a folder that holds another project stays, as that project would lose its place', async () => {
  const inner = join(place, 'shelf', 'inner')
  mkdirSync(inner, { recursive: true })
  const file = loadProjects()
  file.projects.push({ path: inner, name: 'Inner', addedAt: 1 })
  saveProjects(file)
  expect(await addToProject(plans, join(place, 'shelf'))).toEqual({
    ok: false,
    error: 'that folder contains the project "Inner"',
  })
  expect(existsSync(inner)).toBe(true)
})

test('loose files move into the project chosen, and the first that cannot is named', async () => {
  for (const name of ['a.txt', 'b.txt']) writeFileSync(join(place, name), name)
  const paths = ['a.txt', 'missing', 'b.txt', 'a.txt'].map(name => join(place, name))
  // Of the six entries, the empty one and the project itself are passed over, `a.txt` and `b.txt`
  // move, `missing` fails without ending the run, and the second `a.txt` is skipped as a
  // duplicate: two moved, one error.
  expect(await projectFromPaths(plans, ['', plans, ...paths])).toEqual({
    ok: true,
    path: plans,
    adopted: false,
    moved: 2,
    error: 'missing: not found',
  })
  expect(readdirSync(plans).sort()).toEqual(['a.txt', 'b.txt'])
  expect(await projectFromPaths(' ', [])).toEqual({ ok: false, error: 'choose a folder for this project first' })
  expect(await projectFromPaths(join(plans, 'a.txt'), [])).toEqual({ ok: false, error: 'that is a file, not a folder' })
  // The overlap has to be found before the folder is made, or the refusal would leave an empty
  // `new` inside `plans`.
  expect(await projectFromPaths(join(plans, 'new'), [])).toMatchObject({ error: expect.stringMatching(/^overlaps/) })
  expect(existsSync(join(plans, 'new'))).toBe(false)
  expect(await projectFromPaths(plans, [join(place, 'missing')])).toMatchObject({ ok: false, path: plans })
})
