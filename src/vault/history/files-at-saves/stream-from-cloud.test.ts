/*
 * Runs against one test cloud and one project of two saves. `first` names the older save, and the
 * newer one is published before any test starts, so a test can ask for the current save or an
 * earlier one. Requests and rules are cleared before each test, which lets a test count what it
 * alone has sent. The last test changes the projects file and leaves it so.
 */
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { type SharedCopy, sharedProject } from '../../../../test/support/shared-project.ts'
import { saveNow } from '../../copy/saves/asked-saves.ts'
import { copyOfPath } from '../../projects/project-of-path.ts'
import { loadProjects, saveProjects } from '../../projects/projects-file.ts'
import { repoIdOf } from '../../projects/repo-id.ts'
import { publishToVault } from '../../publishing/publish.ts'
import { readPosition } from '../position.ts'
import { fileAtStreams, saveFolder, signedFileUrl, streamKey } from './stream-from-cloud.ts'

const cloud = await startCloud()
const FILM = 'film.mkv'
let ann: SharedCopy
let root = ''
let first = ''

beforeAll(async () => {
  const files = { [FILM]: 'film\n', 'docs/a.txt': 'a\n', 'docs/b.txt': 'b\n', 'docs/c/d.txt': 'd\n' }
  ;[ann] = await sharedProject(cloud, 'Media', files, 'Ann')
  root = ann.root
  // Read before the second save is made: afterwards the position names the newer one, and the
  // streaming test needs a save that is not current.
  first = (await readPosition(root))!.revision
  ann.write('later.txt', 'later\n')
  expect(await saveNow(root, 'later')).toMatchObject({ ok: true })
  expect(await publishToVault(root)).toMatchObject({ ok: true })
})
beforeEach(() => ann.does(() => cloud.clear()))

test('a file of a save is named, signed for that save, and read at the address given', async () => {
  const key = `${repoIdOf(root)}:${first}:docs/a.txt`
  // The leading and closing slashes, the backslash and the upper-case id all have to vanish, so
  // that one file at one save has one key.
  expect(await streamKey(root, '/docs\\a.txt/', first.toUpperCase())).toEqual({ ok: true, key })
  const signed = await signedFileUrl(root, 'docs/a.txt', first)
  expect(signed.ok && signed.expires > Date.now()).toBe(true)
  expect(signed.ok && (await (await fetch(signed.url)).text())).toBe('a\n')
  // The site is asked by number, and 1 is the number of the save that was named, not of the
  // current one.
  expect((await cloud.requests()).find(({ path }) => path.endsWith('/file'))?.query).toMatchObject({ rev: '1' })
})

test.each([
  [{ status: 302, headers: { location: '/x?at=ffff' } }, { error: expect.stringContaining('another save') }],
  [
    { status: 403, json: { error: 'not for you' } },
    { error: 'not for you', refused: true },
  ],
  [{ status: 500, json: {} }, { error: 'the site answered 500' }],
  [{ drop: true }, { error: expect.stringContaining('the site could not be reached') }],
])('a site that answers %o signs nothing', async (rule, answer) => {
  // Each rule ends signing at another point: a redirect whose `at` differs from the save, a
  // refusal in the site's own words, an answer without words, and a request that throws.
  await cloud.rule({ path: '/file', ...rule })
  expect(await signedFileUrl(root, FILM)).toEqual({ ok: false, ...answer })
})

test('only large media of another save is streamed', async () => {
  // Answers for one tree page only, so it must be called again before each check that reaches the
  // vault.
  const size = (bytes: number) => {
    const json = { ok: true, header: { pages: 1 }, nodes: [{ path: FILM, size: bytes, kind: 'file' }] }
    return cloud.rule({ path: '/tree', times: 1, status: 200, json })
  }
  // The comparison is strict: 67,108,865 bytes are streamed, 67,108,864 are not.
  const limit = 64 * 1024 ** 2
  await size(limit + 1)
  expect(await fileAtStreams(root, 'Film.MKV', first)).toBe(true)
  await size(limit)
  expect(await fileAtStreams(root, FILM, first)).toBe(false)
  await cloud.clear()
  expect(await fileAtStreams(root, 'docs/a.txt', first)).toBe(false)
  expect(await fileAtStreams(root, FILM, (await readPosition(root))!.revision)).toBe(false)
  // Both checks above end before the vault is asked, one at the file's extension, the other at the
  // current save.
  expect(await cloud.requests()).toEqual([])
})

test('a folder is listed as the vault holds it, over all its pages or not at all', async () => {
  await cloud.switches({ treePage: 1 })
  const listed = await saveFolder(root, 'docs')
  const entry = (name: string, isDir: boolean) => {
    const rel = `docs/${name}`
    return { name, rel, path: join(root, rel), isDir, size: 2, here: true }
  }
  // Sorted here, so the order of the listing is not tested. The folder `c` has size 2 because its
  // one file, `d\n`, has two bytes.
  expect(listed.ok && listed.entries.toSorted((a, b) => (a.rel < b.rel ? -1 : 1))).toEqual([
    entry('a.txt', false),
    entry('b.txt', false),
    entry('c', true),
  ])
  const failure = { path: '/tree', status: 503, json: {} }
  await cloud.rule(failure)
  expect(await saveFolder(root, 'docs')).toMatchObject({ ok: false, entries: [] })
  expect(await saveFolder(root, 'docs/../..')).toMatchObject({ error: 'name a folder inside the project' })
})

test('a path belongs to the innermost project that holds it', () => {
  const inner = join(root, 'docs')
  const file = loadProjects()
  file.projects.push({ path: inner, name: 'inner', addedAt: 1 })
  saveProjects(file)
  expect(copyOfPath(join(inner, 'c', 'd.txt'))).toEqual({ projectPath: inner, rel: 'c/d.txt' })
  expect(copyOfPath(inner)).toEqual({ projectPath: root, rel: 'docs' })
  // The project's own folder is no path inside it, and a neighbour whose name merely starts with
  // the same letters does not count as inside.
  expect([copyOfPath(root), copyOfPath(`${root}-2/x`)]).toEqual([null, null])
  expect(copyOfPath(join(root, 'X').toUpperCase())).toBeNull()
  expect(copyOfPath(join(root, 'X').toUpperCase(), 'win32')).toEqual({ projectPath: root, rel: 'X' })
})
