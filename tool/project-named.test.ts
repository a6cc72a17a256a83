/*
 * Checks how the words of a command are split into a project and the paths in it, and how advice
 * then names that project. One list of projects and a few folders are laid out once, and the tests
 * share them: folders and links that one test makes are still there for those after it.
 * `projectFor` and `onlyProject` answer with an object when they find a project and with a
 * sentence when they don't. `projectPaths` then turns the remaining words into paths from the
 * project's root.
 */
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { DOT } from '../src/vault/engine/vault-paths.ts'
import { projectsNow } from '../src/vault/projects/projects-file.ts'
import { become, newPerson } from '../test/support/person.ts'
import { tempFolder } from '../test/support/temp-folder.ts'
import { refuse } from './answer.ts'
import { adviseAbout, namingProject } from './name-project-in-advice.ts'
import { inProject, onlyProject, projectFor, projectPaths } from './project-named.ts'

const work = tempFolder('work')
const plans = join(work, 'plans')
const notes = join(work, 'old/notes')

beforeAll(() => {
  const ann = newPerson('Ann')
  become(ann)
  mkdirSync(join(ann.userData, 'vault'))
  // The entries are chosen to clash: two folders are called `notes`, two names differ only in
  // case, one name holds a slash, and one has its copy label in brackets. Most of the folders are
  // never made, so a project has to be found by the list alone.
  const projects = [
    { path: plans, name: 'Pump', addedAt: 1 },
    { path: notes, name: 'Notes', addedAt: 2 },
    { path: join(work, 'new/notes'), name: 'More', addedAt: 3 },
    { path: join(work, 'a/twin'), name: 'Twin', addedAt: 4 },
    { path: join(work, 'b/twin'), name: 'twin', addedAt: 5 },
    { path: join(work, 'linked'), name: 'Linked', addedAt: 6 },
    { path: join(work, 'pipes'), name: 'Pipes/new', addedAt: 6 },
    { path: join(work, 'second/big'), name: 'big (second)', copyLabel: 'second', addedAt: 6 },
  ]
  writeFileSync(join(ann.userData, 'vault/projects.json'), JSON.stringify({ version: 8, projects }))
  // From inside `drawings`, `pump/a.txt` can thus mean a path, although `pump` alone names a
  // project.
  mkdirSync(join(plans, 'drawings/pump'), { recursive: true })
  // This makes `notes` ambiguous inside `plans`: it is a folder there and the name of another
  // project.
  mkdirSync(join(plans, 'notes'))
  mkdirSync(join(work, 'old'))
  // It has the history folder but no entry in the list, as after a move by hand.
  mkdirSync(join(work, 'moved', DOT), { recursive: true })
})

// A lone `.` stays among the paths, but before a file it only names the project and drops out.
// From `work`, `old` becomes `../old` because such a folder exists there, while `12` is no path on
// disk and stays as it is.
test.each([
  ['nothing, inside one', [], 'plans/drawings', plans, []],
  ['its name, in any case', ['pump'], '.', plans, []],
  ['a name that looks like a path', ['pipes/new'], '.', join(work, 'pipes'), []],
  ["its folder's name", ['plans', 'a.txt'], '.', plans, ['a.txt']],
  ['a name before the same name of a folder', ['notes'], '.', notes, []],
  ['its folder', ['plans/'], '.', plans, []],
  ['another one, from inside one', [notes, 'b.txt'], 'plans', notes, ['b.txt']],
  ['a path in the one around', ['drawings/a.txt'], 'plans', plans, ['drawings/a.txt']],
  ['the folder where the person is', ['.'], 'plans', plans, ['.']],
  ['the same before a file', ['.', 'a.txt'], 'plans', plans, ['a.txt']],
  ['a path in it, from outside of all', ['plans/a.txt', '12', 'old'], '.', plans, ['a.txt', '12', '../old']],
  ['a path in it, from inside another one', [join(notes, 'b.txt')], 'plans', notes, ['b.txt']],
  ['a path that looks like a name, written as a path', ['./notes'], 'plans', plans, ['./notes']],
])('a project is found by %s', (_, words, here, root, rest) => {
  // A refusal would be a string, which matches no object, so these rows also prove that nothing
  // was refused.
  expect(projectFor(words, join(work, here), true)).toMatchObject({ root, rest })
})

test.each([
  ['a name that a path here has too', ['notes'], 'plans', 'write ./notes for the path'],
  ['a name that two have', ['twin'], '.', join(work, 'b/twin')],
  ['a name that none has', ['pumps'], '.', 'no project is named pumps (did you mean Pump?)'],
  ['the name that only the first copy had', ['big'], '.', 'no project is named big (did you mean "big (second)"?)'],
  ['no name, outside of all', [], '.', 'in no project'],
  [
    'a folder that was moved by hand',
    ['moved', 'a.txt'],
    '.',
    "moved holds a project's history, but is not on your list",
  ],
  ['an empty name', ['pump', ''], '.', 'one of the names is empty'],
])('%s is not guessed at', (_, words, here, why) => {
  // Here the answer has to be the sentence itself; an object would fail the check.
  expect(projectFor(words, join(work, here), true)).toContain(why)
})

test('a word that names no project never stands for the one around', () => {
  expect(onlyProject(['plnas'], plans)).toBe('no project is named plnas: `quarn list` shows them')
  expect(onlyProject(['pump', 'notes'], plans)).toContain('one project at a time')
  expect(onlyProject([], plans)).toMatchObject({ root: plans })
  // Only now does `plans` get a history folder of its own, and it keeps it for the tests below.
  mkdirSync(join(plans, DOT))
  expect(onlyProject(['plans/drawings'], work)).toContain('drawings lies in the project Pump: name that one')
})

// The words decide the base. With no project named, `../b.txt` typed in `plans/drawings` is
// `b.txt` from the root. Once `plans` is named, `drawings/c.txt` counts from the root already, and
// the current folder adds nothing.
test("paths are the current folder's, or the project's when it is named", () => {
  const here = join(work, 'plans/drawings')
  const around = projectFor(['pump/a.txt', '../b.txt', '*.txt', '.'], here, true)
  const named = projectFor([plans, 'drawings/c.txt'], here, true)
  if (typeof around === 'string' || typeof named === 'string') throw new Error('no project was found')
  expect(projectPaths(around, around.rest, here)).toEqual([
    'drawings/pump/a.txt',
    'b.txt',
    'drawings/*.txt',
    'drawings',
  ])
  expect(projectPaths(named, named.rest, here)).toEqual(['drawings/c.txt'])
  const link = join(tempFolder('link'), 'work')
  symlinkSync(work, link)
  // The path runs through a link outside the project, yet must come out as the same file under the
  // root.
  expect(projectPaths(around, [join(link, 'plans/drawings/d.txt')], here)).toEqual(['drawings/d.txt'])
})

test('a project listed at a link to its folder is the one around whoever stands in that folder', () => {
  const disk = tempFolder('disk')
  for (const folder of ['src', DOT]) mkdirSync(join(disk, 'pump', folder), { recursive: true })
  symlinkSync(join(disk, 'pump'), join(work, 'linked'))
  const here = join(disk, 'pump/src')
  const asked = projectFor(['a.txt', './b.txt'], here, true)
  // The root stays the link as listed, not the folder it leads to, though the person stands in the
  // real one.
  expect(asked).toMatchObject({ root: join(work, 'linked'), rest: ['a.txt', './b.txt'] })
  if (typeof asked !== 'string') expect(projectPaths(asked, asked.rest, here)).toEqual(['src/a.txt', 'src/b.txt'])
  expect(onlyProject([join(disk, 'pump')], work)).toMatchObject({ root: join(work, 'linked') })
  expect(projectFor(['.', 'a.txt'], join(disk, 'pump'), true)).toMatchObject({ rest: ['a.txt'] })
})

test('a typed accent finds the file whose name holds it in the other Unicode form', () => {
  const [typed, onDisk] = ['Größe/ñ.txt', 'Größe/ñ.txt'.normalize('NFD')]
  mkdirSync(join(plans, dirname(onDisk)))
  writeFileSync(join(plans, onDisk), '')
  // The second file isn't on disk. Its folder still takes the disk's spelling, while its own name
  // stays as typed.
  const asked = projectFor([plans, typed.normalize('NFC'), 'Größe/é.txt'])
  if (typeof asked === 'string') throw new Error(asked)
  expect(projectPaths(asked, asked.rest)).toEqual([onDisk, `${dirname(onDisk)}/é.txt`])
})

// A row without a third value expects the advice back unchanged: `restore` names Pump already, and
// `list` and `auth` take no project. For Twin the name would fit two projects, as case is ignored,
// so the folder's path is filled in.
test.each([
  ['push it first (`quarn push`)', 'Pump', 'push it first (`quarn push Pump`)'],
  ['`quarn resolve <project> mine|theirs` ends it', 'Pump', '`quarn resolve Pump mine|theirs` ends it'],
  ['`quarn restore Pump a 1`, `quarn list` or `quarn auth login`', 'Pump', undefined],
  ['`quarn sparse-checkout add a`', 'big (second)', '`quarn sparse-checkout "big (second)" add a`'],
  ['`quarn runner start --enroll <code>`', 'Pump', '`quarn runner start Pump --enroll <code>`'],
  ['`quarn pull --all`', 'Twin', `\`quarn pull ${join(work, 'a/twin')} --all\``],
])('%s is about %s, wherever its person stands', (advice, name, told = advice) => {
  // `true` says that the person stands outside the project; with `false` only `<project>` would be
  // replaced.
  adviseAbout(projectsNow().projects.find(project => project.name === name)!, true)
  expect(namingProject(advice)).toBe(told)
})

test('whoever takes the drive out during a command hears that the folder is gone, not what failed for that', async () => {
  const gone = join(work, 'linked')
  // After the link test this path is a link whose target has the folder already, which `recursive`
  // allows. Renaming then moves the link, not its target.
  mkdirSync(join(gone, DOT), { recursive: true })
  const told = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  await inProject(['Linked'], async () => {
    renameSync(gone, `${gone}-away`)
    refuse('spawn kelm ENOENT')
  })
  // Read before the spy is restored, as restoring may empty its calls.
  const said = told.mock.calls.join('')
  told.mockRestore()
  // The exit code belongs to the whole process, so one set by the refused command must not outlive
  // this test.
  process.exitCode = 0
  expect(said).toContain('the folder of Linked is not there')
  expect(said).not.toContain('ENOENT')
})

// A plain file takes the place of the `vault` folder, so `vault/projects.json` can't be opened
// below it, whatever rights the user has.
test('whoever may not read their own list of projects does not hear that a project is not on it', () => {
  const userData = tempFolder('closed')
  // Root may read everything, and so may the tests that it runs.
  writeFileSync(join(userData, 'vault'), '')
  vi.stubEnv('VELLORAN_USER_DATA', userData)
  const found = projectFor([join(work, 'moved')], work)
  // Undone before the check, so that a failure doesn't leave the variable set.
  vi.unstubAllEnvs()
  expect(found).toContain("your list of projects can't be read")
})
