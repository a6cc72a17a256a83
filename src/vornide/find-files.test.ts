/*
 * Searches a real folder tree on Linux, through an index, by walking the disk, and with the built
 * program. The tree and its index are made once and shared, and tests add to it, delete from it
 * and change the environment as they go. Their order therefore matters: the last one turns the
 * index off and narrows `PATH`, which is undone only after all tests.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { HOUSE } from '../../test/support/person.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { loadProjects, saveProjects } from '../vault/projects/projects-file.ts'
import type * as FindFiles from './find-files.ts'
import { findFilesOSRaw, searchPosix } from './find-files.ts'
import {
  resetForTests as forgetLinux,
  refreshUserFileIndex,
  resetForTests,
  setMaintainOwnIndex,
} from './platform-tools/linux-search.ts'
import { findFilesRawWindows } from './platform-tools/windows-search.ts'

// With the real plocate, updatedb and fd. Not below /tmp, where no search looks.
describe.runIf(process.platform === 'linux')('finding files on Linux', () => {
  // Somebody's login name may be that of a folder which no search shows.
  const home = join(mkdtempSync(join(userInfo().homedir, 'velloran-search-')), 'build')
  const make = (path: string, text = '') => {
    mkdirSync(join(home, path, '..'), { recursive: true })
    writeFileSync(join(home, path), text)
  }
  // Cuts off the home folder and the slash after it, so that expectations can name paths as `make`
  // does.
  const found = async (query: string, more = {}) =>
    (await findFilesOSRaw({ query, ...more })).map(row => row.path.slice(home.length + 1))

  beforeAll(async () => {
    // Node takes the home folder from `HOME`, so `homedir()` in the search gives this one.
    vi.stubEnv('HOME', home)
    vi.stubEnv('XDG_CACHE_HOME', '')
    // The only file in `docs` above 1000 bytes, which the tests by size rely on.
    make('docs/Report[1].pdf', 'x'.repeat(2000))
    make('docs/\u00dcbersicht.txt', 'y')
    // The accent is a character of its own here but part of the letter in the name above; queries
    // in either form have to find both.
    make('docs/from a Mac, U\u0308bung.txt')
    // A tool's answer split at line ends would tear this name in two.
    make('docs/two\nlines.txt')
    make('docs/--exec.txt')
    make('docs/$(touch hacked)`"\'.txt')
    make('code/.git/HEAD')
    make('code/main.ts')
    // More of these than lines are read of a tool's answer.
    for (let i = 0; i < 300; i++) make(`code/node_modules/p${i}/wanted-${i}.js`)
    make('code/src/wanted.js')
    for (let i = 0; i < 2000; i++) make(`many/note-${i}.txt`)
    make('many/a long note about this and that.tex', 'z'.repeat(500))
    make('notes/note-last.md')
    make('notes/gone.txt')
    setMaintainOwnIndex(true)
    // The tests below rest on this index, so a failure to build it should show here.
    expect(await refreshUserFileIndex(true)).toBe(true)
  })
  afterAll(() => {
    vi.unstubAllEnvs()
    resetForTests()
    forgetLinux()
    rmSync(join(home, '..'), { recursive: true })
  })

  // Queries with the exact paths expected, in order. For `wanted`, the 300 files in `node_modules`
  // have to stay out and leave the one in `src`.
  test.each([
    ['report[1]', ['docs/Report[1].pdf']],
    ['\u00fcbers', ['docs/\u00dcbersicht.txt']],
    ['\u00fcbung', ['docs/from a Mac, U\u0308bung.txt']],
    ['u\u0308bersicht', ['docs/\u00dcbersicht.txt']],
    ['lines', ['docs/two\nlines.txt']],
    ['--exec', ['docs/--exec.txt']],
    ['hacked)`"\'', ['docs/$(touch hacked)`"\'.txt']],
    ['docs/*.pdf', ['docs/Report[1].pdf']],
    ['wanted', ['code/src/wanted.js']],
    ['no-such-name', []],
  ])('%s', async (query, paths) => {
    expect(await found(query)).toEqual(paths)
  })

  test('nothing that is gone since the index was made', async () => {
    // The index still lists this file, so the search has to notice that it is no longer on the
    // disk.
    rmSync(join(home, 'notes/gone.txt'))
    expect(await found('gone')).toEqual([])
  })

  test('in one folder or of one kind, however many there are elsewhere', async () => {
    // With a scope and the usual limit of 20, the tools are asked for 3 * 20 * 10 = 600 paths. The
    // 2,000 notes in `many` would fill that if the scope were applied only afterwards.
    expect(await found('note', { scope: 'notes' })).toEqual(['notes', 'notes/note-last.md'])
    expect(await found('note', { type: 'md' })).toEqual(['notes/note-last.md'])
  })

  test('in a folder that no index holds, such as one on another drive', async () => {
    const drive = mkdtempSync(join(tmpdir(), 'velloran-drive-'))
    writeFileSync(join(drive, 'heron.nef'), '')
    writeFileSync(join(drive, 'report.txt'), '')
    const rows = await findFilesOSRaw({ query: 'heron', scope: drive })
    // Each absolute folder is looked up by itself, so one that the index knows does not hide what
    // is in the other.
    const inBoth = await findFilesOSRaw({ query: 'report', scope: [join(home, 'docs'), drive] })
    // Removed before the expectations, so that a failing one leaves no folder behind.
    rmSync(drive, { recursive: true })
    expect(rows).toMatchObject([{ path: join(drive, 'heron.nef') }])
    // The better one comes first, wherever it lies.
    expect(inBoth).toMatchObject([{ path: join(drive, 'report.txt') }, { path: join(home, 'docs/Report[1].pdf') }])
  })

  test('by kind, size and order', async () => {
    // Only two files in `docs` have any content, 2000 bytes and one, so the order by size is
    // certain.
    expect(await found('', { type: 'Document', scope: 'docs', sortBy: 'size', limit: 2 })).toEqual([
      'docs/Report[1].pdf',
      'docs/\u00dcbersicht.txt',
    ])
    // `code` is the one folder here with a `.git` in it.
    expect(await found('code', { type: 'repo' })).toEqual(['code'])
    expect(await found('', { minSize: 1000, scope: 'docs' })).toEqual(['docs/Report[1].pdf'])
  })

  test('by what its name does not tell, among very many with better names', async () => {
    const file = 'many/a long note about this and that.tex'
    // By name alone 3 * 20 * 3 = 180 paths would be asked for, or 9 with a limit of 1, and this
    // long name could fall behind the 2,000 short ones. An extension, a bound or an order raises
    // that to 300,000.
    for (const more of [{ extensions: ['tex'] }, { minSize: 100 }, { sortBy: 'size', limit: 1 }])
      expect(await found('note', more)).toContain(file)
  })

  test('a file made since the index was built is found once that is renewed, also beside older ones', async () => {
    make('docs/fresh.txt')
    // The index was built before this file was made.
    expect(await found('fresh')).toEqual([])
    // Only `Date` is faked, so the index seems old enough to renew while the timers that polling
    // needs still run.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 31_000 })
    // The first search waits only a moment for the index.
    await expect.poll(() => found('fresh')).toEqual(['docs/fresh.txt'])
    make('docs/fresher.txt')
    // `Date.now()` is already the moved clock, so this adds another 31 seconds to it.
    vi.setSystemTime(Date.now() + 31_000)
    await expect.poll(() => found('fresh')).toEqual(['docs/fresh.txt', 'docs/fresher.txt'])
    vi.useRealTimers()
  })

  test('as on Windows without its service, also a file made a while after the last search', async () => {
    // Hands `searchPosix` the finder for Windows in place of that of this platform, so its walk
    // can be tested here.
    const walked = async (query: string, scope?: string) =>
      (await searchPosix({ query, scope }, undefined, findFilesRawWindows)).rows.map(({ path }) => path)
    expect(await walked('wanted')).toEqual([join(home, 'code/src/wanted.js')])
    expect(await walked('note', join(home, 'notes'))).toEqual([join(home, 'notes/note-last.md')])
    make('docs/wanted later.txt')
    // Six seconds on, the earlier walk no longer answers for the disk.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 6000 })
    // It waits only a moment for the new walk.
    await expect.poll(() => walked('later')).toEqual([join(home, 'docs/wanted later.txt')])
    vi.useRealTimers()

    const drive = mkdtempSync(join(userInfo().homedir, 'velloran-drive-'))
    // This folder lies outside the test's home, so the cleanup at the end would miss it.
    onTestFinished(() => rmSync(drive, { recursive: true }))
    mkdirSync(join(drive, 'marsh'))
    writeFileSync(join(drive, 'marsh', 'heron.txt'), '')
    symlinkSync(drive, join(home, 'Papers'))
    vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
    // The project is named by its path through the link, and the result has to keep that path, not
    // the real one.
    const path = join(home, 'Papers', 'marsh')
    saveProjects({ ...loadProjects(), projects: [{ path, name: 'marsh', addedAt: 1 }] })
    expect(await walked('heron')).toEqual([join(path, 'heron.txt')])
  })

  test('without any index the disk is walked, and an agent is told so', async () => {
    setMaintainOwnIndex(false)
    vi.stubEnv('PATH', withFindAlone())
    make('docs/closed/inner-note.txt')
    // Loads the built program, which has to exist by now. It has module state of its own, so what
    // was set in the sources does not reach it.
    const asAgentsLoadIt = (await import(join(HOUSE, 'dist/search/program/find-files.js'))) as typeof FindFiles
    expect(await asAgentsLoadIt.findFilesOS({ query: 'inner-note' })).toMatch(
      /^Found 1 file:\n.*inner-note\.txt {2}\(0B\)\n\nNo file index found/,
    )
  })

  function withFindAlone(): string {
    const bin = join(home, 'bin')
    mkdirSync(bin)
    // Passes on what the real `find` prints but ends with an error code, so the search has to use
    // the output all the same. The full path is needed because `PATH` holds this folder alone.
    writeFileSync(join(bin, 'find'), '#!/bin/sh\n/usr/bin/find "$@"\nexit 1\n', { mode: 0o755 })
    return bin
  }
})
