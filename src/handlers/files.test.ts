import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { writeAt } from '../../test/support/folder-with.ts'
import { smallDisk } from '../../test/support/small-disk.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { resetForTests as forgetAllowed } from '../app/ask-before-changing.ts'
import { resetForTests as forgetOpened } from '../app/open-file.ts'
import { noteTitle } from '../app/pasted-note.ts'
import { filesChannels } from '../channels/files.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { Picture } from '../desktop/picture.ts'
import { setDesktopPlatform } from '../install/desktop-platform.ts'
import { dropOpened } from '../vault/history/files-at-saves/opened-old-files.ts'
import { filesHandlers } from './files.ts'
import { mediaHandlers } from './media.ts'

/**
 * Set anew before each test, so `at` may only be called once a test or its setup runs, not while
 * the module loads.
 */
let home: string
/** What the person was asked and the platform told to do, in a word each. */
let said: string[]
/**
 * Read when a question is put, so a test can change its mind halfway without replacing the
 * answering function.
 */
let agrees: boolean
/**
 * `join` folds `..` away by the words of the path. A test that wants a handler to receive `..` has
 * to append it to the result as text.
 */
const at = (path: string) => join(home, path)
const page = askingPage()
const handlers = filesHandlers({
  shell: {
    openPath: async (path: string) => {
      // Throws before anything is recorded, so an open that fails this way leaves no entry in
      // `said`.
      if (path.endsWith('.odd')) throw new Error('no program')
      said.push(`open ${path}`)
    },
    openAddress: async (address: string) => void said.push(`browse ${address}`),
    showInFolder: (path: string) => void said.push(`show ${path}`),
    trash: async (path: string) => {
      said.push(`trash ${path}`)
      // The file leaves its name but stays beside it with `.gone` added, so no real bin is
      // touched.
      renameSync(path, `${path}.gone`)
    },
  } as Desktop['shell'],
  clipboard: {
    writeText: text => void said.push(`text ${text}`),
    writePicture: ({ width, height }) => void said.push(`picture ${width}x${height}`),
  },
  facts: { folder: () => at('Pictures') } as unknown as Desktop['facts'],
})
const files = page.has(filesChannels, handlers)

beforeEach(() => {
  home = tempFolder('files')
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_DATA_HOME', at('.data'))
  for (const folder of ['.data/velloran/vault', 'project', 'documents']) mkdirSync(at(folder), { recursive: true })
  const projects = [{ path: at('project'), name: 'project', addedAt: 1 }]
  // This list is what makes `project` a folder the page may change without a question; `documents`
  // is left out of it so that changes there need a yes.
  writeFileSync(at('.data/velloran/vault/projects.json'), JSON.stringify({ version: 8, projects }))
  said = []
  agrees = true
  page.says.yes = ({ text }) => {
    said.push(text)
    return agrees
  }
  // An empty choice is a dialog that was closed without picking, from which pickFolder answers
  // null.
  page.says.choice = () => []
  // Both modules keep what they learnt between calls, so without these two resets a test would
  // depend on those run before it.
  forgetAllowed()
  forgetOpened()
})

test('the page works freely in projects and opened folders, and elsewhere only with a yes', async () => {
  // `at` has already made this `project/a.txt`, which is the file that the move below takes.
  await files.writeFile(at('project/a/../a.txt'), 'one')
  expect(await files.makeDir(at('project/new/deep'))).toEqual({ ok: true })
  expect(await files.movePath(at('project/a.txt'), at('project/new/b.txt'))).toEqual({ ok: true })
  expect(said).toEqual([])
  expect(await files.readFile(at('project/new/b.txt'))).toBe('one')

  // A no shows in two ways: writeFile rejects, whereas the other changes answer with `ok: false`.
  agrees = false
  await expect(files.writeFile(at('documents/a.txt'), 'two')).rejects.toThrow('not done: you cancelled it')
  expect(await files.makeDir(at('documents/new'))).toMatchObject({ ok: false })
  writeFileSync(at('documents/b.txt'), '')
  expect(await files.trashPath(at('documents/b.txt'))).toMatchObject({ ok: false })
  expect(await files.movePath(at('documents/b.txt'), at('project/b.txt'))).toMatchObject({ ok: false })
  expect(await files.movePath(at('project/new/b.txt'), at('documents/c.txt'))).toMatchObject({ ok: false })
  // There is no entry for makeDir, which is refused outside without a question. A move asks only
  // about the end that lies outside: the source for `b.txt`, the target for `c.txt`.
  expect(said).toEqual([
    `Save changes to ${at('documents/a.txt')}?`,
    `Move to the bin ${at('documents/b.txt')}?`,
    `Move ${at('documents/b.txt')}?`,
    `Move a file to ${at('documents/c.txt')}?`,
  ])
  agrees = true
  // Two writes to one file give a single question in the final check, because the yes to a file is
  // remembered.
  for (const text of ['one', 'two']) await files.writeFile(at('documents/d.txt'), text)
  // Picking the folder counts as permission for what lies in it, so the makeDir that was refused
  // above now succeeds and still asks nothing.
  page.says.choice = () => [at('documents')]
  expect(await files.pickFolder()).toBe(at('documents'))
  expect(await files.makeDir(at('documents/new'))).toEqual({ ok: true })
  const own = at('.data/velloran/vault/projects.json')
  await expect(files.writeFile(own, '{}')).rejects.toThrow("the app's own files")
  // With this platform the app counts as installed in `installed`, so that folder holds its own
  // files. The platform is shared by the module and must be unset afterwards, or later tests would
  // run with it.
  setDesktopPlatform({ userDataDir: () => '', trash: async () => {}, isPackaged: true, resourcesPath: at('installed') })
  await expect(files.writeFile(at('installed/ui/a.js'), '')).rejects.toThrow("the app's own files")
  setDesktopPlatform(undefined)
  // Skips the four questions checked above. Writes to the app's own files are refused without
  // asking, so they add nothing here.
  expect(said.slice(4)).toEqual([`Save changes to ${at('documents/d.txt')}?`])
})

test('what takes several questions needs a yes to each', async () => {
  writeFileSync(at('documents/taxes.txt'), '1')
  // Agrees to the question about the source, which goes on with a full path, but not to "Move a
  // file to" about the target. One yes of two must leave the file where it is.
  page.says.yes = ({ text }) => text.startsWith('Move /')
  const move = () => files.movePath(at('documents/taxes.txt'), at('documents/b.txt'))
  expect(await move()).toMatchObject({ ok: false })
  expect(readdirSync(at('documents'))).toEqual(['taxes.txt'])
  page.says.yes = () => true
  expect(await move()).toEqual({ ok: true })
})

test('a folder that a page exchanges while the person is asked leads it nowhere', async () => {
  for (const folder of ['project/new', '.config/autostart']) mkdirSync(at(folder), { recursive: true })
  writeFileSync(at('documents/run.desktop'), '')
  // The answer comes only after `project/new` has been exchanged for a link to the autostart
  // folder. A check made before the question would still have seen a plain project folder, so the
  // target has to be looked at again after the yes.
  page.says.yes = () => {
    renameSync(at('project/new'), at('project/old'))
    symlinkSync(at('.config/autostart'), at('project/new'))
    return true
  }
  const moved = files.movePath(at('documents/run.desktop'), at('project/new/run.desktop'))
  expect(await moved).toMatchObject({ ok: false, error: /a place that starts programs/ })
  expect(readdirSync(at('.config/autostart'))).toEqual([])
})

test('nothing is moved onto something else, and failures are told', async () => {
  writeFileSync(at('project/a'), 'a')
  // A link that leads nowhere still occupies its name, though a test that follows links would
  // report nothing there. Moving onto it would replace it.
  symlinkSync('nowhere', at('project/b'))
  const error = 'Something with that name is already there.'
  expect(await files.movePath(at('project/a'), at('project/b'))).toEqual({ ok: false, error })
  expect(await files.movePath('', at('project/b'))).toEqual({ ok: false, error: 'nothing to move' })
  expect(await files.trashPath(at('project/none'))).toMatchObject({ ok: false, error: /ENOENT/ })
  // The system would follow the link to `documents` and step up to `a` in the home, which was
  // never made. The handler goes by the words of the path and so takes `project/a`.
  symlinkSync(at('documents'), at('project/link'))
  // For the system, this leads to where the link's folder lies.
  expect(await files.movePath(`${at('project/link')}/../a`, at('project/c'))).toEqual({ ok: true })
  // That there is a `c` to put in the bin shows that the move above really took the file.
  expect(await files.trashPath(at('project/c'))).toEqual({ ok: true })
  await expect(files.writeFile(at('project/a'), undefined)).rejects.toThrow("the editor's text did not arrive")
})

test('files are read in parts, and what is no file is refused at once', async () => {
  writeFileSync(at('a.bin'), 'abcdef')
  // Of six bytes, two are left from offset 4, so a far larger length gives just `ef`. An offset
  // past the end gives an empty answer, not an error.
  expect(Buffer.from(await files.readFileRange(at('a.bin'), 4, 100_000_000)).toString()).toBe('ef')
  expect(await files.readFileRange(at('a.bin'), 9, 5)).toHaveLength(0)
  expect(await files.readFileBase64(at('a.bin'))).toBe('YWJjZGVm')
  expect([await files.statFile(at('a.bin')), await files.statFile(at('none'))]).toEqual([
    { size: 6, isDir: false },
    null,
  ])
  // Opening a pipe that nobody writes to would wait forever, so the kind of file has to be checked
  // before it is read.
  execFileSync('mkfifo', [at('pipe')])
  for (const odd of ['project', 'pipe']) await expect(files.readFile(at(odd))).rejects.toThrow('is not a file')
})

test("the person's sign-in is read by no page, by whatever name, and all else is", async () => {
  const data = '.data/velloran'
  for (const name of ['cli-token.json', 'main.log', 'token-next/a', 'local-cloud/letters/a.txt'])
    writeAt(at(`${data}/${name}`), 'words')
  // Through this link the path no longer contains the data folder's name, so a refusal must go by
  // where the path really leads.
  symlinkSync(at(data), at('project/link'))
  // Both files get an address; whether one may be read is decided when it is fetched, with 403 for
  // the sign-in and 200 for the log.
  const [url, log] = await Promise.all(
    ['cli-token.json', 'main.log'].map(it => mediaHandlers.mediaUrl(at(`project/link/${it}`))),
  )
  expect([(await fetch(url!)).status, (await fetch(log!)).status]).toEqual([403, 200])
  expect(await files.readFile(at('project/link/main.log'))).toBe('words')
  symlinkSync(at(`${data}/token-next`), at('project/deep'))
  // Followed by the system, this would reach the real sign-in file beside `token-next`. Taken by
  // its words it is `project/cli-token.json`, which does not exist, hence ENOENT and 404 and not a
  // refusal.
  const around = `${at('project/deep')}/../cli-token.json`
  await expect(files.readFile(around)).rejects.toThrow('ENOENT')
  expect((await fetch((await mediaHandlers.mediaUrl(around))!)).status).toBe(404)
  const letter = at(`${data}/local-cloud/letters/a.txt`)
  for (const own of [at('project/link/cli-token.json'), at(`${data}/token-next/a`), letter, '/proc/self/environ']) {
    // Each way of reading has to refuse by itself, since a page can call any of them directly.
    for (const read of [files.readFile, files.readFileBase64, (path: string) => files.readFileRange(path, 0, 9)]) {
      await expect(read(own)).rejects.toThrow("the app's own file")
    }
  }
})

// A title has at most 28 characters. In the third row the cut falls within the last word, so the
// title goes back to the 21 characters before it; in the fourth that would leave only "short", so
// the long word itself is cut at 28. Without usable words, or with a name that Windows reserves
// such as NUL, the time is used.
test.each([
  ['\n## 1. Shopping list: milk\nbread', 'Shopping list milk'],
  ['twenty letters are here then', 'twenty letters are here then'],
  ['some words until here andthelastone', 'some words until here'],
  ['short wordthatgoesonandonandonandon', 'short wordthatgoesonandonand'],
  ['ends with dots ... ', 'ends with dots'],
  ['---', 'Pasted 2025-03-09-07-05-00'],
  ['> NUL', 'Pasted 2025-03-09-07-05-00'],
])('a pasted %j is called %s', (text, title) => {
  expect(noteTitle(text, new Date('2025-03-09T07:05:00Z'))).toBe(title)
})

test('a pasted text becomes a note of its own, which can be moved into a project', async () => {
  // The same text twice gives two files, the second with a number, so no earlier note is
  // overwritten.
  const notes = [await files.stagedNote('# Plan\n'), await files.stagedNote('# Plan\n')]
  const paths = notes.map(note => (note.ok ? note.path : ''))
  expect(paths).toEqual([at('.data/velloran/pasted/Plan.md'), at('.data/velloran/pasted/Plan (1).md')])
  // The note lies outside every project, yet `said` stays empty: moving a pasted note asks
  // nothing.
  expect(await files.movePath(paths[1]!, at('project/Plan.md'))).toEqual({ ok: true })
  expect([said, readFileSync(at('project/Plan.md'), 'utf8')]).toEqual([[], '# Plan\n'])
  expect(await files.stagedNote(' \n')).toEqual({ ok: false, error: 'nothing to write' })
})

/**
 * Two pixels of four bytes each make the eight bytes.
 */
const png = `data:image/png;base64,${Buffer.from(new Picture(2, 1, new Uint8Array(8)).png()).toString('base64')}`

test('images are saved under free names, where the page may write', async () => {
  // Only the last part of the suggested name is used, so `../` cannot lead out of the chosen
  // folder.
  expect(await files.saveImageToFolder(png, at('project'), '../shot.png')).toEqual({
    savedPath: at('project/shot.png'),
  })
  const { savedPath } = await files.saveImageToFolder(png, at('project'), 'shot.png')
  expect(savedPath).toBe(at('project/shot (1).png'))
  mkdirSync(at('.config/autostart'), { recursive: true })
  await expect(files.saveImageToFolder(png, at('.config/autostart'), 'x.desktop')).rejects.toThrow('refused')
  expect(readdirSync(at('.config/autostart'))).toEqual([])
  await expect(files.saveImageToFolder(png, at('none'), 'x')).rejects.toThrow('folder no longer exists')
  await expect(files.saveImageQuick('data:image/gif;base64,AAAA', 'x')).rejects.toThrow('expected a base64 data URL')
  // Only the first `png` is replaced, the one in the type, and the ending follows that type as
  // `.jpeg`. The name `..` leaves nothing to use, so the file is named by the time.
  const quick = await files.saveImageQuick(png.replace('png', 'jpg'), '..')
  expect(quick.savedPath).toMatch(/Velloran\/quick-saves\/Capture_\d{4}(-\d\d){2}_\d\d(-\d\d){2}\.jpeg$/)
  expect(await files.saveImageAs(png, 'x.png')).toEqual({ savedPath: null })
  page.says.choice = () => [at('documents/x.png')]
  expect(await files.saveImageAs(png, 'x.png')).toEqual({ savedPath: at('documents/x.png') })
  expect(existsSync(at('documents/x.png'))).toBe(true)
})

const disk = smallDisk('1m')
// Skipped where no small disk could be set up.
test.runIf(disk)('on a full disk no half text or picture is left', async () => {
  const { folder, fill } = disk!
  // The disk lies outside the projects, so it is picked first to be writable without a question.
  page.says.choice = () => [folder]
  await files.pickFolder()
  fill(8192)
  const much = 'A'.repeat(100_000)
  await expect(files.writeFile(join(folder, 'a.txt'), much)).rejects.toThrow('ENOSPC')
  const image = `data:image/png;base64,${much}`
  await expect(files.saveImageToFolder(image, folder, 'a.png')).rejects.toThrow('ENOSPC')
  // Only the filler is left: neither the text, the picture nor any temporary file of theirs may
  // remain after the failure.
  expect(readdirSync(folder)).toEqual(['filling'])
})

test('the person is asked once before a program runs, also behind a harmless name, and again once it says something else', async () => {
  writeFileSync(at('project/run.sh'), '')
  symlinkSync('run.sh', at('project/notes'))
  // A no is not remembered, so the second try asks again. The yes then holds for the file behind
  // the link, and `run.sh` opens without a question.
  agrees = false
  await files.openFile(at('project/notes'))
  agrees = true
  await files.openFile(at('project/notes'))
  await files.openFile(at('project/run.sh'))
  await files.openFile(at('project/other.sh'))
  // The yes was for the old contents; with new ones the question comes back.
  writeFileSync(at('project/run.sh'), 'wipe')
  await files.openFile(at('project/run.sh'))
  // The script changes while its question stands, so this yes is for something that is no longer
  // there. Nothing is opened, and `said` has no entry for it.
  page.says.yes = () => {
    writeFileSync(at('project/run.sh'), 'changed while the question stood')
    return true
  }
  writeFileSync(at('project/run.sh'), 'harmless')
  await files.openFile(at('project/run.sh'))
  await files.openFile(at('project/a.txt'))
  // None of these is a plain full path, and none reaches the shell.
  for (const odd of ['', 'a.txt', 'remote://host/a', `file://${at('project/run%2Esh')}`]) await files.openFile(odd)
  expect(said).toEqual([
    'Run notes?',
    'Run notes?',
    `open ${at('project/notes')}`,
    `open ${at('project/run.sh')}`,
    'Run other.sh?',
    `open ${at('project/other.sh')}`,
    'Run run.sh?',
    `open ${at('project/run.sh')}`,
    `open ${at('project/a.txt')}`,
  ])
})

test('what a program saves in an old version that it opened changes nothing in the history, and stays', async () => {
  const shown = at('.data/velloran/vault/.cache/shadow/c0c0c0c0c0c0-5a5e/docs/plan.txt')
  writeAt(shown, 'then')
  chmodSync(shown, 0o444)
  const opened = async () => {
    await files.openFile(shown)
    return said.pop()!.slice('open '.length)
  }
  const place = await opened()
  expect(await opened()).toBe(place)
  // Saves as many editors do, by putting a new file in place of the old one, so the copy's own
  // permissions do not prevent it.
  writeFileSync(`${place}.new`, 'edited')
  renameSync(`${place}.new`, place)
  // The edited copy is no longer the old version, so a fresh one is made elsewhere and the edited
  // one stays as it is.
  const again = await opened()
  expect([shown, place, again].map(path => readFileSync(path, 'utf8'))).toEqual(['then', 'edited', 'then'])
  // Makes the folder look very old before the clearing; the edited copy has to survive even so.
  utimesSync(dirname(place), 0, 0)
  await dropOpened()
  expect(readdirSync(dirname(place))).toEqual(['plan.txt'])
})

test('where no program opens a file, the page hears nothing and the log does', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  await files.openFile(at('project/a.odd'))
  expect(warned).toHaveBeenCalledWith(`[open] ${at('project/a.odd')}: no program`)
})

test('only web pages and mails open outside, and only pictures are copied as such', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(await files.openExternal('https://velloran.example/')).toBe(true)
  expect(await files.openExternal('file:///etc/passwd')).toBe(false)
  await files.clipboardWriteImage(png)
  // The address is well formed, but its three bytes are no picture, so the clipboard is left
  // alone.
  await expect(files.clipboardWriteImage('data:image/png;base64,AAAA')).rejects.toThrow('no picture')
  expect(said).toEqual(['browse https://velloran.example/', 'picture 2x1'])
})

/** A program on the search path that notes what it was started with. */
function program(name: string): string {
  mkdirSync(at('bin'), { recursive: true })
  // The arguments are written under another name and then moved, so a test never reads a
  // half-written file. The search path keeps the system's folders because the script needs `mv`.
  writeFileSync(
    at(`bin/${name}`),
    `#!/bin/sh\necho "$@" > "${at(`${name}.new`)}"; mv "${at(`${name}.new`)}" "${at(name)}"\n`,
  )
  chmodSync(at(`bin/${name}`), 0o755)
  vi.stubEnv('PATH', `${at('bin')}${delimiter}/usr/bin${delimiter}/bin`)
  return at(`bin/${name}`)
}
/**
 * The started program runs on its own, so its file is polled for; until it exists the value is
 * false.
 */
const startedWith = (name: string) => expect.poll(() => existsSync(at(name)) && readFileSync(at(name), 'utf8').trim())

test('a file opens in an editor that was found or chosen, and in no other program', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const [code, mine] = [program('code'), program('my-editor')]
  expect(await files.detectEditors()).toContainEqual({ name: 'Visual Studio Code', path: code })
  expect(await files.openInEditor(code, at('a.txt'), 12)).toEqual({ ok: true })
  await startedWith('code').toBe(`-g ${at('a.txt')}:12`)
  // Being on the search path is not enough: this program is neither a known editor nor chosen yet.
  expect(await files.openInEditor(mine, at('a.txt'), 12)).toEqual({ ok: false, code: 'not_chosen' })
  page.says.choice = () => [mine]
  expect(await files.pickEditor()).toBe(mine)
  expect(await files.openInEditor(mine, at('a.txt'), 12)).toEqual({ ok: true })
  // The line number is left out here, while `code` got it through `-g`.
  await startedWith('my-editor').toBe(at('a.txt'))
  // A program would take this for an option and not for a file, so it is refused even for a chosen
  // editor.
  expect(await files.openInEditor(mine, '--version', undefined)).toEqual({ ok: false, code: 'invalid' })
  expect(await files.openInEditor(undefined, at('a.txt'), undefined)).toEqual({ ok: false, code: 'invalid' })
  rmSync(mine)
  expect(await files.openInEditor(mine, at('a.txt'), 12)).toEqual({ ok: false, code: 'invalid' })
})

test('a film opens in VLC where it is installed', async () => {
  vi.stubEnv('PATH', at('bin'))
  expect(await files.openWithVlc(at('film.mp4'))).toEqual({ success: false, error: 'VLC is not installed' })
  // That VLC was not found is remembered, so it has to be forgotten before the new program can be
  // seen.
  forgetOpened()
  const vlc = program('vlc')
  expect(await files.detectInstalledApps()).toEqual({ vlc })
  expect(await files.openWithVlc('film.mp4')).toMatchObject({ error: 'a file is named by its full path' })
  expect(await files.openWithVlc(at('film.mp4'))).toEqual({ success: true })
  await startedWith('vlc').toBe(at('film.mp4'))
})
