/*
 * Takes projects through their whole life on real folders: added, saved, watched, moved, removed
 * and taken up again after a restart. The tests read results back from the registry
 * (`loadProjects`), from the `runtime` held in memory and from the saves in the history
 * (`messages`). They share one person, one registry and one process, so a platform, environment
 * value or registry text that a test changes has to be put back. Work that goes on after a call
 * has returned is waited for with `vi.waitUntil`, whose long limits are upper bounds and not
 * delays.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { copyFolder, folderWith } from '../../../test/support/folder-with.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { clashingCopy, RESIDENT_ENGINE } from '../../../test/support/real-copy.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { swapSuperposition } from '../copy/clashes/beside/swap.ts'
import { commitPaths } from '../copy/saves/commit-paths.ts'
import { quietTimeNow, setQuietTime } from '../copy/saves/quiet-time.ts'
import { stopVault } from '../engine/stopping.ts'
import { getHistoryWindowQuiet } from '../history/history.ts'
import { changeProject, loadProjects } from '../projects/projects-file.ts'
import * as resuming from '../resume-projects.ts'
import { runtime } from '../turns/runtime.ts'
import { startWatcher, stopWatcher } from '../watching/folder-watch.ts'
import { isWatched } from '../watching/watch-tree.ts'
import { addFolder } from './add-folder.ts'
import { createProject } from './create-project.ts'
import { rootClash } from './folder-refusal.ts'
import { relocateProject } from './move-project.ts'
import { getProjectsState } from './projects-state.ts'
import { removeProject } from './remove-project.ts'
import { renameProject } from './rename-project.ts'
import { setIdleThreshold } from './switch-automatic-saves.ts'

const ann = newPerson('Ann')

beforeAll(() => {
  become(ann)
  Object.assign(process.env, RESIDENT_ENGINE)
})
afterAll(stopVault)
afterEach(async () => {
  // Some tests compare the whole list of projects, so one left over from an earlier test would
  // make them fail.
  for (const { path } of loadProjects().projects) await removeProject(path)
})

/**
 * The messages come newest first, so the first save of a folder stands last in the lists expected
 * below.
 */
const messages = async (path: string) => (await getHistoryWindowQuiet(path, 'all', 10)).rows.map(row => row.message)

test('a folder written in another letter case is the same one where the system says so', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  expect(await addFolder(path, { awaitImport: true })).toEqual({ ok: true })
  const system = process.platform
  try {
    // The folder is added under the real platform, and only the comparison of paths runs under the
    // pretended one. Without the `finally`, all later tests would run as if on a Mac.
    Object.defineProperty(process, 'platform', { value: 'darwin' })
    for (const [folder, clash] of [
      [path.toUpperCase(), 'already a project'],
      [join(path.toUpperCase(), 'b'), 'overlaps a folder that is already a project'],
    ])
      expect(rootClash(loadProjects(), folder!)).toBe(clash)
  } finally {
    Object.defineProperty(process, 'platform', { value: system })
  }
})

test('links that came with a folder lead nothing of ours out of it', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  const own = folderWith('Plans', { settings: 'mine' })
  symlinkSync(join(own, 'settings'), join(path, '.velloran.json'))
  // This link points at a file that does not exist yet. Writing through it would create `new` in
  // the other folder, which the listing below would show; writing through the first link would
  // change `mine`.
  symlinkSync(join(own, 'new'), join(path, '.quarnignore'))
  expect(await addFolder(path, { awaitImport: true })).toEqual({ ok: true })
  expect([readdirSync(own), readFileSync(join(own, 'settings'), 'utf8')]).toEqual([['settings'], 'mine'])

  const other = folderWith('Plans', { 'b.txt': 'two' })
  // Here the history itself is a link into another project. Adding must fail, and the project it
  // points at must still have its single save.
  symlinkSync(join(path, '.quarn'), join(other, '.quarn'))
  expect(await addFolder(other, { awaitImport: true })).toMatchObject({ ok: false })
  expect(await messages(path)).toHaveLength(1)
})

test('a folder that is added gets its first save, and a change is saved after its quiet time', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  expect(await addFolder(path, { awaitImport: true })).toEqual({ ok: true })
  expect(runtime.get(path)).toMatchObject({ status: 'ready', busy: false, versionCount: 1 })
  expect(loadProjects().projects[0]).toMatchObject({
    path,
    name: 'Plans',
    autoVersion: false,
    repoId: expect.any(String),
  })
  expect(JSON.parse(readFileSync(join(path, '.velloran.json'), 'utf8'))).toEqual({ name: 'Plans' })

  // The record was listed with `autoVersion: false`, so the watcher is started by hand with saving
  // switched on. The short quiet time, 200 ms, keeps the wait for the second save small.
  startWatcher({ path, autoVersion: true })
  setQuietTime(path, 200)
  writeFileSync(join(path, 'a.txt'), 'two')
  await vi.waitUntil(() => runtime.get(path)?.versionCount === 2, 120_000)
  expect(await messages(path)).toEqual(['checkpoint: 1 file', 'initial version'])
})

test('a save that somebody asks for at once waits for the history of the new project', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  expect(await addFolder(path)).toEqual({ ok: true })
  // `addFolder` is called without `awaitImport`, so the first save may still be under way here.
  // The request must succeed all the same, and one message in the list shows that it made no
  // second save.
  expect(await commitPaths(path)).toMatchObject({ ok: true })
  expect(await messages(path)).toEqual(['initial version'])
})

test('a folder added on a full disk goes on as a project once there is room', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  // Makes the disk look almost full. Adding still succeeds, and the trouble shows in the status of
  // the project, not in the result of the call.
  process.env.VELLORAN_FREE_BYTES = '1000'
  try {
    expect(await addFolder(path, { awaitImport: true })).toEqual({ ok: true })
    expect(runtime.get(path)).toMatchObject({ status: 'error', detail: expect.stringContaining('Clear some space') })
  } finally {
    delete process.env.VELLORAN_FREE_BYTES
  }
  // Nothing is called between freeing the space and this wait: the project has to recover by
  // itself.
  await vi.waitUntil(() => runtime.get(path)?.status === 'ready', 120_000)
  expect(await messages(path)).toEqual(['initial version'])

  // It lies on a drive that is taken out, and the folder in which that appears stays.
  renameSync(path, `${path}-away`)
  // The path exists again but holds no history, so a check for the folder alone would find nothing
  // wrong.
  mkdirSync(path)
  const { projects } = await getProjectsState()
  expect(projects[0]).toMatchObject({ status: 'error', detail: expect.stringContaining('not in this folder now') })
})

test('the first save waits until another process has saved the folder', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  await addFolder(path, { awaitImport: true })
  // Removing the project leaves its files and its history in place, so the second adding starts
  // from a folder with one save and one new file.
  await removeProject(path)
  writeFileSync(join(path, 'b.txt'), 'two')
  const lock = join(path, '.quarn', 'velloran-save.lock')
  // The parent's process id belongs to a process other than this one that is running, so the lock
  // reads as held by somebody else.
  writeFileSync(lock, JSON.stringify({ pid: process.ppid, at: Date.now(), token: 'theirs' }))
  const added = addFolder(path, { awaitImport: true })
  // `added` cannot be awaited yet, since it is meant to hang on the lock. The pause gives a save
  // that ignores the lock time to show up as a second message.
  await new Promise(later => setTimeout(later, 1500))
  expect(await messages(path)).toHaveLength(1)
  rmSync(lock)
  expect(await added).toEqual({ ok: true })
  expect(await messages(path)).toHaveLength(2)
})

test('after a restart each project is taken up again: what changed meanwhile is saved, and the folder is watched', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  // Three cases meet here: `path` stays and changes, `missing` vanishes altogether, and `drive`
  // vanishes but leaves an empty folder, like a mount point.
  const [missing, drive] = [folderWith('Plans', {}), folderWith('Plans', {})]
  await addFolder(path, { awaitImport: true })
  await addFolder(missing, { name: 'Gone', awaitImport: true })
  await addFolder(drive, { name: 'Drive', awaitImport: true })
  for (const project of [path, missing, drive]) stopWatcher(project)
  // Stopping the watchers and emptying `runtime` stands for the restart: what was held in memory
  // is gone, and the registry and the folders remain.
  runtime.clear()
  for (const folder of [missing, drive]) renameSync(folder, `${folder}-away`)
  mkdirSync(drive)
  writeFileSync(join(path, 'b.txt'), 'while away')
  // The manifest gets a wrong name and a key that does not belong there. After resuming, it must
  // hold the listed name and nothing else.
  writeFileSync(join(path, '.velloran.json'), '{"name":"x","files":[]}')

  resuming.resetForTests()
  await resuming.resumeProjects()
  expect(isWatched(path)).toBe(true)
  await vi.waitUntil(() => runtime.get(path)?.versionCount === 2, 120_000)
  expect(await messages(path)).toEqual(['auto: changes while away', 'initial version'])
  expect(readFileSync(join(path, '.velloran.json'), 'utf8')).toBe('{\n  "name": "Plans"\n}')
  const { projects } = await getProjectsState()
  // The most recent comes first: `Plans` has just been saved, and `Drive` was added after `Gone`.
  expect(projects.map(({ name, status, detail }) => [name, status, detail])).toEqual([
    ['Plans', 'ready', undefined],
    ['Drive', 'error', expect.stringContaining('its history is not in this folder')],
    ['Gone', 'error', 'folder not found'],
  ])
  // Nothing may be written into the empty folder. A new history begun there would pass for the
  // project's own, and the rename below needs the folder to be still empty.
  expect(readdirSync(drive)).toEqual([])
  for (const folder of [missing, drive]) renameSync(`${folder}-away`, folder)
  // Both folders are back, and no call tells the vault so; it must notice and watch them again by
  // itself.
  await vi.waitUntil(() => isWatched(missing) && isWatched(drive), 120_000)
  expect(runtime.get(drive)).toMatchObject({ status: 'ready' })

  // Another program switches whether it makes its saves by itself.
  for (const autoVersion of [true, false]) {
    // Only the registry is changed. The running watcher has to follow it in both directions, on
    // and then off, without being started again.
    changeProject(path, record => Object.assign(record, { autoVersion }))
    await vi.waitUntil(() => quietTimeNow(path).timer === autoVersion, 10_000)
  }
  expect(isWatched(path)).toBe(true)
})

test('a project moves with its history, never onto things that lie at the target', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  await addFolder(path, { awaitImport: true })
  const taken = folderWith('Plans', { 'work.txt': 'mine', 'Thumbs.db': '' })
  // `Thumbs.db` lies at the target too but is not among the blockers: files that a system leaves
  // behind do not count as somebody's things.
  expect(await relocateProject(path, taken)).toMatchObject({ ok: false, blockers: ['work.txt'] })
  expect(await relocateProject(path, path.toUpperCase())).toMatchObject({ ok: false, error: 'it is already there' })
  // A folder cannot be moved into itself.
  expect(await relocateProject(path, join(path, 'inner'))).toMatchObject({ ok: false })

  const clutter = folderWith('Plans', { 'desktop.ini': '', '.DS_Store': '' })
  // With nothing but such clutter in it, an existing folder is as good as a free place.
  expect(await relocateProject(path, clutter)).toEqual({ ok: true, path: clutter })
  expect([existsSync(path), isWatched(path), isWatched(clutter)]).toEqual([false, false, true])
  expect(loadProjects().projects.map(record => record.path)).toEqual([clutter])
  expect(await messages(clutter)).toEqual(['initial version'])
  // The lock lies inside the folder that moves, so one held during the move could travel with it
  // and hold up saves at the new place.
  expect(existsSync(join(clutter, '.quarn', 'velloran-save.lock'))).toBe(false)
})

test('a project whose folder was moved by other means goes on where it is added again', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  await addFolder(path, { awaitImport: true })
  // This setting is kept with the record. Finding 20,000 again at the new place shows that the old
  // record went along and no fresh one was made.
  setIdleThreshold(path, 20_000)
  const place = join(tempFolder(), 'moved')
  renameSync(path, place)
  mkdirSync(path)
  writeFileSync(join(path, 'b.txt'), 'another folder in the old place')
  expect(await addFolder(place, { awaitImport: true })).toEqual({ ok: true })
  expect(loadProjects().projects).toMatchObject([{ path: place, name: 'Plans', idleMs: 20_000 }])

  // A second copy beside it is a project of its own.
  const copy = join(tempFolder(), 'copy')
  // The listed folder still exists this time, so `movedHere` finds no project that is gone, and
  // the copy gets a record of its own although its history and name are the same.
  copyFolder(place, copy)
  expect(await addFolder(copy, { name: 'Plans', awaitImport: true })).toEqual({ ok: true })
  expect(loadProjects().projects.map(record => record.path)).toEqual([place, copy])
})

test('a folder whose history was deleted can begin a new one, and an empty one waits for its drive', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  await addFolder(path, { name: 'Old', awaitImport: true })
  writeFileSync(join(path, 'a.txt'), 'two')
  await commitPaths(path)
  // The files stay and only the history goes. The project keeps its record, hence the name `Old`,
  // while its saves start over with one.
  await rm(join(path, '.quarn'), { recursive: true, maxRetries: 10 })
  expect(await addFolder(path, { awaitImport: true })).toEqual({ ok: true })
  expect(loadProjects().projects.map(({ name }) => name)).toEqual(['Old'])
  expect(await messages(path)).toEqual(['initial version'])

  renameSync(path, `${path}-away`)
  // An empty folder does not tell whether the history was deleted or the drive is out. Beginning a
  // new history here could cut the project off from the real one, so adding is refused.
  mkdirSync(path)
  expect(await addFolder(path)).toEqual({ ok: false, error: 'already a project' })
})

test('a version of a clash that only this copy shows stays so when the folder is made a project again', async () => {
  const copy = clashingCopy(ann, 'clashing')
  // After the swap the folder shows `hers` while the saved version is still `his`. That difference
  // is a choice of view in this copy, not an edit.
  await swapSuperposition(copy.root, 'a.txt')
  await removeProject(copy.root)
  copy.write({ 'b.txt': 'new' })
  expect(await addFolder(copy.root, { awaitImport: true })).toEqual({ ok: true })
  // The save made on adding takes in the new `b.txt` and leaves `a.txt` alone. Saving all that
  // differs would have settled the clash as `hers` for everybody.
  expect([copy.text('a.txt'), copy.saved('a.txt'), copy.saved('b.txt')]).toEqual(['hers\n', 'his\n', 'new'])
  expect((await messages(copy.root))[0]).toBe('auto: changed before it was added')
})

test('half a copy that is added saves no deletions of its own accord', async () => {
  const names = Array.from({ length: 102 }, (_, index) => `${index}.txt`)
  const path = folderWith('Plans', Object.fromEntries([...names, 'a.txt'].map(name => [name, name])))
  await addFolder(path, { awaitImport: true })
  await removeProject(path)
  // Of 103 saved files only `a.txt` is left. Such a loss looks like a copy that is not complete,
  // so no save may record 102 deletions, and the project still counts as ready.
  for (const name of names) rmSync(join(path, name))
  expect(await addFolder(path, { awaitImport: true })).toEqual({ ok: true })
  expect(await messages(path)).toEqual(['initial version'])
  expect(runtime.get(path)?.status).toBe('ready')
})

test('a registry that a newer build wrote refuses every change before anything is touched', async () => {
  const path = folderWith('Plans', { 'a.txt': 'one' })
  await addFolder(path, { awaitImport: true })
  const registry = join(ann.userData, 'vault', 'projects.json')
  const text = readFileSync(registry, 'utf8')
  // The version number is replaced as text. When the registry's own version goes up, both numbers
  // here must follow, or `replace` finds nothing and the registry stays readable.
  writeFileSync(registry, text.replace('"version": 8', '"version": 9'))
  const target = join(tempFolder(), 'Elsewhere')
  const refused = { ok: false, error: expect.stringContaining('written by a newer Velloran') }
  expect(await relocateProject(path, target)).toEqual(refused)
  expect(await addFolder(folderWith('Plans', {}))).toEqual(refused)
  expect(createProject('New', target)).toEqual(refused)
  // The move must be refused before the folder is touched; otherwise it would lie at a place that
  // the registry does not know.
  expect(existsSync(path)).toBe(true)
  // Put back because the clean-up after the test, and the tests that follow, use the same
  // registry.
  writeFileSync(registry, text)
})

test('a new project gets a folder of its own name, and an empty one has no save', async () => {
  const made = createProject('Plans')
  expect(made).toEqual({ ok: true, path: join(ann.home, 'Velloran', 'Plans') })
  // Only narrows the type for `made.path`; a failed result has already ended the test above.
  if (!made.ok) return
  await vi.waitUntil(() => runtime.get(made.path)?.status === 'ready', 120_000)
  expect(await messages(made.path)).toEqual([])
  // Names are compared without the spaces around them and without regard to letter case.
  expect(createProject(' plans ')).toEqual({ ok: false, error: 'a project with that name exists here' })
  expect(createProject('Other', folderWith('Plans', { a: '' }))).toMatchObject({ ok: false })
  expect(createProject('Other', 'relative')).toEqual({ ok: false, error: 'give a full path for the folder' })
  expect(await addFolder(join(ann.home, 'Velloran'))).toEqual({
    ok: false,
    error: 'overlaps a folder that is already a project',
  })
  await removeProject(made.path)
  const hasty = folderWith('Plans', { 'a.txt': 'one' })
  const adding = addFolder(hasty, { awaitImport: true })
  // The project is removed while it is still being added. The rest of the adding must not start a
  // watcher for a folder that is no longer listed.
  await removeProject(hasty)
  await adding
  expect(isWatched(hasty)).toBe(false)

  // The first project is off the list, but its folder is still on the disk, so the next one of
  // that name gets `-2`.
  const next = { ok: true, path: `${made.path}-2` }
  expect(createProject('Plans')).toEqual(next)
  await vi.waitUntil(() => runtime.get(next.path)?.status === 'ready', 120_000)
  await renameProject(next.path, 'Old')
  await rm(next.path, { recursive: true, maxRetries: 10 })
  // The folder ending in `-2` is gone, so that path is free again. The new project takes it over
  // from `Old`, and the list keeps one record for the path, not two.
  expect(createProject('Plans')).toEqual(next)
  expect(loadProjects().projects.map(({ name }) => name)).toEqual(['Plans'])
  await vi.waitUntil(() => runtime.get(`${made.path}-2`)?.status === 'ready', 120_000)
})
