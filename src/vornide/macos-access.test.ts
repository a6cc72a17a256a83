/*
 * Checks which paths search may read on macOS, how the shell commands for a walk respect that, and
 * how the person's choice is stored and read back. Most gates are built from plain values with the
 * platform passed in, so the rules can be tested on another system. The tests of the stored choice
 * go through module-level caches and the environment, which is why both are reset around each
 * test.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { searchPosix, withheldNote } from './find-files.ts'
import {
  accessFile,
  allowFolders,
  allowFullDisk,
  currentAccess,
  declineAccess,
  makeGate,
  readAccess,
  resetForTests,
  sayList,
  searchAccessNow,
  withFolders,
  withheldLabels,
  writeAccess,
} from './macos-access.ts'
import { macHomeWalk, spotlightPredicate } from './platform-tools/macos-search.ts'

/**
 * The gate compares paths as text, so this home needn't exist.
 */
const HOME = '/Users/ann'
const gateWith = (...folders: string[]) =>
  makeGate({ platform: 'darwin', home: HOME, access: { mode: 'folders', folders }, fullDisk: false })

beforeEach(() => {
  vi.stubEnv('XDG_DATA_HOME', tempFolder())
  // homedir() follows HOME on POSIX systems, so the probe in the home folder looks into an empty
  // one.
  vi.stubEnv('HOME', tempFolder('home'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  // Without this the remembered choice and the Full Disk Access probe, valid for 5 s, would reach
  // into the next test.
  resetForTests()
})

test.each([
  ['/Users/ann/Desktop/a.txt', false],
  ['/Users/ann/Desktops/a.txt', true],
  ['/System/Volumes/Data/Users/ann/Desktop/a.txt', false],
  ['/Volumes/Stick/a.txt', false],
  ['/Users/ann/Pictures/All.PhotosLibrary/1.jpg', false],
  ['/Users/ann/Documents/plans/deep/a.txt', true],
  ['/Users/ann/Documents/planned/a.txt', false],
  ['/Users/ann/code/a.txt', true],
])('without Full Disk Access, and with one folder allowed, %s is read: %s', (path, reads) => {
  // HOME is allowed too, yet Desktop stays closed: an allowed folder counts only if it lies inside
  // the protected place. `planned` fails because a match must end at a slash, not in the middle of
  // a name.
  expect(gateWith('/Users/ann/Documents/plans', HOME).mayRead(path)).toBe(reads)
})

test('what is withheld is left out and named', async () => {
  const paths = ['Desktop/note.txt', 'Library/Containers/note', 'Library/Group Containers/note', 'note.md']
  const home = tempFolder()
  writeFileSync(join(home, 'note.md'), '')
  const gate = makeGate({ platform: 'darwin', home, access: { mode: 'folders', folders: [] }, fullDisk: false })
  // The search function passed in returns all four paths, so leaving three out is the gate's work.
  const { rows, withheld } = await searchPosix({ query: 'note' }, gate, async () => paths.map(path => join(home, path)))
  expect(rows.map(row => row.path)).toEqual([join(home, 'note.md')])
  // Both Library folders carry the same label, so three withheld paths give two names.
  expect(withheld).toEqual(['Desktop', "other apps' data"])
  expect(withheldNote(withheld, 'ask')).toContain("until the person allows it: Desktop and other apps' data. They")
  expect(sayList(['Desktop', 'Documents', 'Downloads'])).toBe('Desktop, Documents and Downloads')
  expect(withheldLabels([`${HOME}/x.photoslibrary/1`], HOME)).toEqual(['Photos library'])
})

test("the tools get a person's words as texts, and walk only where they may", () => {
  expect(spotlightPredicate(["it's", 'a'], 'image')).toBe(
    "kMDItemFSName ==[cd] '*it\\'s*' && kMDItemFSName ==[cd] '*a*' && kMDItemContentTypeTree == 'public.image'",
  )
  // Pruning one place instead of all keeps the expected command short; the allowed folder inside
  // it is still an extra starting point.
  const gate = { ...gateWith('/Users/ann/Documents/my plans'), prune: ['/Users/ann/Documents'] }
  // In the shell a quote within quotes is written `'\''`, and the escaped brackets keep find from
  // reading `[1]` as a set of characters.
  expect(macHomeWalk("it's[1]", 9, HOME, gate)).toBe(
    "find '/Users/ann' '/Users/ann/Documents/my plans' \\( -path '/Users/ann/Documents' \\) -prune -o " +
      "\\( -type f -o -type d \\) -iname '*it'\\''s\\[1\\]*' -print 2>/dev/null | head -n 9",
  )
})

test('a project on another drive is walked where the whole disk may be read, and else only if its folder may', () => {
  const disk = '/Volumes/Disk/film'
  const everything = makeGate({ platform: 'darwin', home: HOME, access: { mode: 'ask', folders: [] }, fullDisk: true })
  expect(macHomeWalk('a', 9, HOME, everything, [disk])).toMatch(/^find '\/Volumes\/Disk\/film' /)
  // The bracket right after the first folder proves that the Stick, which was not allowed, is no
  // starting point.
  expect(macHomeWalk('a', 9, HOME, gateWith(disk), [disk, '/Volumes/Stick'])).toMatch(
    /^find '\/Volumes\/Disk\/film' \\\(/,
  )
  // With no folder left to walk the command is the shell's no-op, which prints nothing.
  expect(macHomeWalk('a', 9, HOME, gateWith(), [disk])).toBe(':')
})

test('the walk goes once through each allowed folder, one that is a protected place itself among them', () => {
  const home = tempFolder()
  for (const folder of ['Documents', 'Desktop', 'Downloads/notes', 'code']) {
    mkdirSync(join(home, folder), { recursive: true })
    writeFileSync(join(home, folder, 'plan.txt'), '')
  }
  // Documents is allowed whole, so it is walked with home and must not be a second starting point,
  // or its file would come twice. Notes lies in pruned Downloads and needs one of its own.
  const folders = [join(home, 'Documents'), join(home, 'Downloads', 'notes')]
  const gate = makeGate({ platform: 'darwin', home, access: { mode: 'folders', folders }, fullDisk: false })
  // Runs the real command, so quoting and pruning are tested by sh and find themselves.
  const found = execFileSync('sh', ['-c', macHomeWalk('plan', 9, home, gate)], { encoding: 'utf8' })
  const places = found
    .trim()
    .split('\n')
    .map(path => relative(home, path))
    .sort()
  expect(places).toEqual(['Documents/plan.txt', 'Downloads/notes/plan.txt', 'code/plan.txt'])
})

test('a choice is kept, and read again by whoever searches', async () => {
  expect(searchAccessNow('darwin')).toEqual({ needed: true, mode: 'ask', folders: [], fullDisk: false, offer: true })
  expect(declineAccess('darwin')).toMatchObject({ mode: 'declined', offer: false })
  // The first answer names one folder twice, as case and end slashes don't count, and is kept as
  // `/a`. The second, empty, must change nothing.
  const choose = vi.fn().mockResolvedValueOnce(['/a/', '/A']).mockResolvedValueOnce([])
  expect(await allowFolders({ choose }, 'darwin')).toMatchObject({ mode: 'folders', folders: ['/a'] })
  expect(currentAccess().mode).toBe('folders')
  const openAddress = vi.fn().mockRejectedValue(new Error('no settings'))
  // Settings that fail to open don't undo the choice, and the offer stays while access is still
  // missing.
  expect(allowFullDisk({ openAddress }, 'darwin')).toMatchObject({ mode: 'everything', offer: true })
  expect(await allowFolders({ choose }, 'darwin')).toMatchObject({ mode: 'everything', folders: ['/a'] })
  expect(withFolders({ mode: 'declined', folders: ['/a'] }, ['/A/', '/b'])).toEqual({
    mode: 'folders',
    folders: ['/a', '/b'],
  })
  // An unknown mode falls back to `ask`, while the usable folder survives beside a number and an
  // empty text.
  writeFileSync(accessFile(), '{"mode":"all","folders":["/a",7,""]}')
  expect(readAccess()).toEqual({ mode: 'ask', folders: ['/a'] })
})

test('elsewhere nothing is asked and nothing written', () => {
  expect(declineAccess('linux')).toEqual({ needed: false, mode: 'ask', folders: [], fullDisk: true, offer: false })
  const file = join(tempFolder(), 'access.json')
  // Cutting the end slashes leaves an empty text, which is stored as the root.
  expect(writeAccess({ mode: 'folders', folders: ['//'] }, file).folders).toEqual(['/'])
})
