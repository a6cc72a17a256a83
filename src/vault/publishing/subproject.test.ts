import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { folderWith, writeAt } from '../../../test/support/folder-with.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { compileModule, runModule } from '../../../test/support/module-process.ts'
import { become } from '../../../test/support/person.ts'
import { scriptedKelm } from '../../../test/support/scripted-kelm.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { switchBranch } from '../copy/moves/branch-switch.ts'
import { syncNow } from '../copy/moves/pull.ts'
import { restoreAsSave } from '../copy/moves/restore-as-save.ts'
import { restoreFile } from '../copy/moves/restore-file.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { pushNow } from '../copy/transfer/push-now.ts'
import { kelm } from '../engine/kelm.ts'
import { kelmRows } from '../engine/output/output-lines.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { saveSignature } from '../history/save-named.ts'
import { addProjectLink, projectLinks } from '../projects/project-links.ts'
import { projectsNow } from '../projects/projects-file.ts'
import { markUnpushed } from '../projects/push-records.ts'
import { historyPage, projectStatus } from '../read-verbs.ts'
import { startVault } from '../start.ts'
import { setProjectTags } from '../tags/put-tags.ts'
import { takeToldNext } from '../turns/left-behind.ts'
import { installFromVault } from './clone-by-name.ts'
import { uninstallLocal } from './delete-local-copy.ts'
import { republishFresh } from './republish.ts'
import { createSubproject, placeSubproject } from './subproject.ts'

process.env.VELLORAN_MIN_FREE_BYTES = '0'
const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const bob = member(cloud, 'Bob')
const team = cloud.team('Painters', 'ann@example.com:admin')
let project = ''

beforeAll(async () => {
  become(ann)
  startVault()
  const files = {
    'a.txt': 'one\n',
    'art/raw/b.txt': 'two\n',
    'art/raw/deep/c.txt': 'three\n',
    'art/raw/.env': 'SECRET=1\n',
    'art/raw/node_modules/x/index.js': 'x\n',
    'sound/d.txt': 'four\n',
    '.quarnignore': 'node_modules/\n\n# our own\n.env\n',
  }
  project = (await hostedProject(cloud, ann, 'Game', files, { team })).folder
})

const read = (path: string) => readFileSync(join(project, path), 'utf8')

test('a folder becomes a project of the same team, linked in its place, with what is never shared still there', async () => {
  const made = await createSubproject(project, '/art/raw/')
  const copy = join(ann.home, 'Velloran', 'game-art-raw')
  const link = expect.stringContaining('/s/game-art-raw-')
  expect(made).toMatchObject({ ok: true, link, name: 'game-art-raw', at: 'art/raw', moved: 2, copy, saved: true })
  expect(await projectLinks(project)).toMatchObject({
    links: [{ path: 'art/raw', project: repoIdAt(copy), source: '/' }],
  })
  expect([read('art/raw/b.txt'), read('art/raw/deep/c.txt')]).toEqual(['two\n', 'three\n'])
  expect([read('art/raw/.env'), read('art/raw/node_modules/x/index.js')]).toEqual(['SECRET=1\n', 'x\n'])
  expect(readdirSync(join(project, '.quarn/velloran-subproject-aside'))).toEqual([])
  expect(existsSync(join(copy, '.env'))).toBe(false)
  expect(readFileSync(join(copy, '.quarnignore'), 'utf8')).toBe('node_modules/\n# our own\n.env\n')
  expect(await projectStatus(project)).toMatchObject({ ok: true, files: [] })
  const intents = (await cloud.requests()).filter(({ path }) => path === '/api/projects/intent')
  expect(intents.at(-1)?.body).toMatchObject({ team, publicLink: false })

  expect(await createSubproject(project, 'art')).toMatchObject({ error: 'art is already a subproject, or holds one' })
})

test('an earlier save of the project brings nothing back where another one fills the folder now', async () => {
  writeAt(join(project, 'a.txt'), 'later\n')
  expect(await saveNow(project, 'later')).toMatchObject({ ok: true })
  writeAt(join(project, 'art/raw/b.txt'), 'of the other project\n')
  expect(await restoreAsSave(project, 1)).toMatchObject({ ok: true, files: ['a.txt'] })
  const first = await saveSignature(project, '1')
  const error = 'another project fills the folder of art/raw/b.txt: do it there'
  expect(await restoreFile(project, 'art/raw/b.txt', first!)).toEqual({ ok: false, error })
  expect(await setProjectTags(project, ['art/raw/b.txt'], ['draft'], [])).toMatchObject({ ok: false, error })
  const both = await setProjectTags(project, ['a.txt', 'art/raw/b.txt'], ['draft'], [])
  expect(both).toMatchObject({ ok: true, changed: 1, missing: [], note: error })
  expect([read('a.txt'), read('art/raw/b.txt')]).toEqual(['one\n', 'of the other project\n'])
  writeAt(join(project, 'art/raw/b.txt'), 'two\n')
})

test('a copy with what other projects fill is not deleted unasked', async () => {
  expect(await kelm(project, ['push'])).toMatchObject({ ok: true })
  markUnpushed(project, null)
  expect(await uninstallLocal(project)).toEqual({
    ok: false,
    error: expect.stringContaining('what other projects fill here (art/raw) may hold changes of yours'),
  })
})

test('when the link cannot be made the folder is back as it was', async () => {
  const taken = { folder: project, files: ['d.txt'] }
  expect(await placeSubproject(project, 'sound', 'f'.repeat(32), taken)).toEqual({
    ok: false,
    error: 'you cannot open that project, so it cannot be linked here',
    where: "this project's folder is back where it was",
  })
  expect(read('sound/d.txt')).toBe('four\n')
  expect(await projectStatus(project)).toMatchObject({ ok: true, files: [] })
})

test('a folder whose link is being made when the process ends is back where it was', async () => {
  const folder = folderWith('stopped', { 'sound/d.txt': 'four\n', '.quarn/id': '' })
  const program = compileModule(`
    import { existsSync } from 'node:fs'
    import { placeSubproject } from './src/vault/publishing/subproject.ts'
    const folder = process.argv[2]
    void placeSubproject(folder, 'sound', 'f'.repeat(32), { folder, files: ['d.txt'] })
    setInterval(() => {
      if (existsSync(folder + '/sound')) return
      console.log('away')
      process.exit()
    })`)
  const env = { VELLORAN_KELM_DIR: scriptedKelm('await sleep(5000)'), VELLORAN_KELM_PIPE: '0' }
  expect(await runModule(program, [folder], env)).toBe('away\n')
  expect(readFileSync(join(folder, 'sound/d.txt'), 'utf8')).toBe('four\n')
})

test('a folder whose link was being made when the process was killed is back before the next save', async () => {
  const program = compileModule(`
    import { existsSync } from 'node:fs'
    import { placeSubproject } from './src/vault/publishing/subproject.ts'
    const folder = process.argv[2]
    void placeSubproject(folder, 'sound', 'f'.repeat(32), { folder, files: ['d.txt'] })
    setInterval(() => existsSync(folder + '/sound') || process.kill(process.pid, 'SIGKILL'))`)
  const env = { VELLORAN_KELM_DIR: scriptedKelm('await sleep(5000)'), VELLORAN_KELM_PIPE: '0' }
  await expect(runModule(program, [project], env)).rejects.toThrow()
  expect(existsSync(join(project, 'sound'))).toBe(false)
  writeAt(join(project, 'a.txt'), 'later still\n')
  expect(await saveNow(project, 'after the kill')).toMatchObject({ ok: true, saved: true })
  expect(read('sound/d.txt')).toBe('four\n')
  expect(await projectStatus(project)).toMatchObject({ ok: true, files: [] })
})

test('what was written since the subproject took its files is still there', async () => {
  const copy = folderWith('copied', { 'b.txt': 'mine\n', 'd.txt': 'four\n' })
  writeAt(join(project, 'sound/d.txt'), 'four, and more\n')
  // What stands there by then is not what the subproject took.
  writeAt(join(project, 'sound/b.txt'), 'mine, and more\n')
  const id = repoIdAt(join(ann.home, 'Velloran', 'game-art-raw')) ?? ''
  expect(await placeSubproject(project, 'sound', id, { folder: copy, files: ['b.txt', 'd.txt'] })).toEqual({ ok: true })
  expect(['b.txt', 'b-2.txt', 'd.txt'].map(name => read(`sound/${name}`))).toEqual([
    'mine, and more\n',
    'two\n',
    'four, and more\n',
  ])
  writeAt(join(project, 'sound/b.txt'), 'two\n')
})

test('no folder is given away on an older save: newer files in it would leave the project', async () => {
  writeAt(join(project, 'late/e.txt'), 'five\n')
  await saveNow(project, 'late')
  const { rows } = await historyPage(project, null, 2)
  expect(await syncNow(project, { revision: rows[1]!.signature })).toMatchObject({ ok: true })
  const error = expect.stringContaining('this copy is on an older save')
  expect(await createSubproject(project, 'late')).toEqual({ ok: false, error })
  const library = repoIdAt(join(ann.home, 'Velloran', 'game-art-raw'))!
  expect(await addProjectLink(project, 'late', library)).toEqual({ ok: false, error })
  expect(await switchBranch(project, 'main')).toMatchObject({ ok: true })
  expect(read('late/e.txt')).toBe('five\n')
})

test('a project published anew goes on having its subprojects, and takes none of their files for its own', async () => {
  const { links } = (await projectLinks(project)) as { links: unknown[] }
  expect(links).toHaveLength(2)
  writeAt(join(project, 'art/raw/b.txt'), 'mine\n')
  expect(await republishFresh(project)).toEqual({
    ok: false,
    error:
      'the subproject art/raw could not be linked again: files in it differ from those of that project, so move them out of it first; the project is as it was',
  })
  expect(read('art/raw/b.txt')).toBe('mine\n')
  rmSync(join(project, 'art/raw/b.txt'))
  expect(await republishFresh(project)).toMatchObject({ ok: true })
  expect(await projectLinks(project)).toEqual({ ok: true, links })
  const held = await kelm(project, ['--json', 'file', 'info', 'a.txt', 'art/raw/b.txt'])
  expect(kelmRows(held.out, 'fileInfo')).toMatchObject([{ path: 'a.txt' }])
})

test('somebody who publishes a project anew hears which subprojects they cannot link to it', async () => {
  expect(await pushNow(project)).toMatchObject({ ok: true })
  cloud.share(repoIdAt(project)!, 'bob@example.com', 'write')
  try {
    become(bob)
    const copy = await installFromVault('game', tempFolder(), { take: 'all' })
    const anew = await republishFresh(copy.ok ? copy.path : '')
    expect(anew).toMatchObject({ ok: true, notLinked: ['art/raw', 'sound'] })
  } finally {
    become(ann)
  }
})

test.each([
  ['', 'which folder? a path inside the project, like keys or art/raw'],
  ['sound/../x', 'which folder? a path inside the project, like keys or art/raw'],
  ['.quarn/x', ".quarn/x is the project's own: a subproject goes at a folder of yours"],
  ['a.txt', 'a.txt is a file: a subproject goes at a folder'],
  [
    'held',
    'held holds a project of its own (a .quarn folder): place that project with `quarn subprojects add` instead',
  ],
])('no subproject goes at "%s"', async (folder, error) => {
  writeAt(join(project, 'held/deep/.quarn/id'), '')
  expect(await createSubproject(project, folder)).toEqual({ ok: false, error })
  expect(projectsNow().projects.length).toBe(2)
})

test('a folder with a Chinese name is no subproject called "game-"', async () => {
  writeAt(join(project, '声音 1', 'a.txt'), 'one\n')
  expect(await createSubproject(project, '声音 1')).toMatchObject({ ok: true, name: 'game-声音-1' })
})

test('whoever loses a folder to a subproject is named to its maker, and hears of it', async () => {
  const team = cloud.team('Bakers', 'ann@example.com:admin')
  const { folder, id } = await hostedProject(cloud, ann, 'Shop', { 'a.txt': '1', 'books/may.txt': '2' }, { team })
  cloud.share(id, 'bob@example.com', 'write')
  try {
    become(bob)
    const copy = await installFromVault('shop', tempFolder(), { take: 'all' })
    const theirs = copy.ok ? copy.path : ''
    become(ann)
    expect(await createSubproject(folder, 'books')).toMatchObject({ ok: true, closedTo: ['Bob'] })
    expect(await pushNow(folder)).toMatchObject({ ok: true })
    become(bob)
    expect(await syncNow(theirs)).toMatchObject({ ok: true, changed: true })
    expect(existsSync(join(theirs, 'books'))).toBe(false)
    expect(takeToldNext(theirs)).toEqual([expect.stringContaining('books is a project apart from this one now')])
  } finally {
    become(ann)
  }
})
