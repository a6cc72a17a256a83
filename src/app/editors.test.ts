/*
 * Checks how an editor is found, vouched for, remembered and started, without starting one.
 * Platform, environment and disk are passed in, so the Windows, macOS and Linux rules can be tried
 * on one machine. Launches are compared as plain data: a program with its arguments, a line for
 * cmd.exe, or a refusal.
 */
import { expect, test } from 'vitest'
import {
  type Disk,
  detectEditors,
  editorVouched,
  macLaunch,
  readChosen,
  rememberChosen,
  windowsLaunch,
} from './editors.ts'
import { copyCommand } from './open-file.ts'

const file = 'C:\\a b\\x.ts'
const started = (editor: string, args: string[]) => ({ how: 'file', file: editor, args })
// An editor with no known switch, here devenv, gets the file alone, and so does Code for 2.5,
// which is no line. The batch file goes through cmd.exe, with both words quoted because the path
// holds a space.
test.each([
  ['C:\\Code.exe', 12, started('C:\\Code.exe', ['-g', `${file}:12`])],
  ['C:\\sublime_text.exe', 12, started('C:\\sublime_text.exe', [`${file}:12`])],
  ['C:\\notepad++.exe', 12, started('C:\\notepad++.exe', ['-n12', file])],
  ['C:\\idea64.exe', 12, started('C:\\idea64.exe', ['--line', '12', file])],
  ['C:\\devenv.exe', 12, started('C:\\devenv.exe', [file])],
  ['C:\\Code.exe', 2.5, started('C:\\Code.exe', [file])],
  ['code.cmd', undefined, { how: 'cmd', command: `"code.cmd" "${file}"` }],
])('%s at line %s', (editor, line, launch) => expect(windowsLaunch(editor, file, line, 'win32')).toEqual(launch))

// The second row shows that the editor's own path is checked as well as the file's.
test.each([
  ['code.cmd', 'C:\\a&b\\x.ts', 'a name cmd.exe would read as more than a name'],
  ['C:\\100%\\code.bat', file, 'a name cmd.exe would read as more than a name'],
  ['Code.exe', 'x.ts', 'a file is named by its full path'],
  ['Code.exe', '', 'no file named'],
])('%s does not get %s: %s', (editor, path, error) => {
  expect(windowsLaunch(editor, path, 1, 'win32')).toEqual({ ok: false, error })
})

/** A disk that holds these files, and the folders above them. */
function diskWith(separator: string, files: string[]): Disk {
  // The separator is added so that a folder `C:\a` does not claim the files of `C:\ab`.
  const below = (folder: string) => files.filter(file => file.startsWith(folder + separator))
  return {
    exists: path => files.includes(path) || below(path).length > 0,
    names: folder => [...new Set(below(folder).map(file => file.slice(folder.length + 1).split(separator)[0]!))],
  }
}

test('editors are found where each system keeps them', () => {
  const files = [
    'D:\\me\\Programs\\cursor\\Cursor.exe',
    'D:\\me\\Programs\\WebStorm 2025\\bin\\WebStorm64.exe',
    'C:\\Programs\\Microsoft Visual Studio\\2022\\Community\\Common7\\IDE\\devenv.exe',
    'C:\\Windows\\System32\\notepad.exe',
  ]
  const env = { LOCALAPPDATA: 'D:\\me', ProgramFiles: 'C:\\Programs' }
  // The order is that of the search: the fixed table first, then JetBrains, then Visual Studio.
  // WebStorm64.exe is recognised in lower case but keeps its spelling in the path.
  expect(detectEditors('win32', env, diskWith('\\', files))).toEqual([
    { name: 'Cursor', path: files[0] },
    { name: 'Notepad', path: files[3] },
    { name: 'WebStorm', path: files[1] },
    { name: 'Visual Studio 2022', path: files[2] },
  ])
  const insiders = '/Applications/Visual Studio Code - Insiders.app'
  const mac = diskWith('/', [`${insiders}/Contents/Info.plist`])
  expect(detectEditors('darwin', {}, mac)).toEqual([{ name: 'VS Code Insiders', path: insiders }])
})

test('an editor is known by its place, in any letter case where the system folds it', () => {
  // Both spellings come down to C:\Code.exe once `..` is resolved and case is folded.
  expect(editorVouched('c:\\CODE.exe', ['C:\\x\\..\\Code.exe'], [], 'win32')).toBe(true)
  expect(editorVouched('/usr/bin/Code', ['/usr/bin/code'], [], 'darwin')).toBe(true)
  expect(editorVouched('/usr/bin/Code', ['/usr/bin/code'], [], 'linux')).toBe(false)
  expect(editorVouched('', [''], [], 'linux')).toBe(false)
})

test('the last 20 chosen editors are remembered, each once', () => {
  let file: string | undefined = '["/a", 5, "/b"]'
  // The 5 is dropped as no text, and /a moves behind /b instead of standing twice.
  file = rememberChosen(file, '/a')
  expect(readChosen(file)).toEqual(['/b', '/a'])
  // With /b and /a that makes 22 entries, so these two fall off and /0 becomes the first.
  for (let n = 0; n < 20; n++) file = rememberChosen(file, `/${n}`)
  expect([readChosen(file).length, readChosen(file)[0], readChosen('no list')]).toEqual([20, '/0', []])
})

test('what comes from the page never stands in the text of a command', () => {
  const path = `/a/"$(x)'.txt`
  // On Windows the path travels in an environment variable, on macOS as an argument of its own.
  const windows = copyCommand(path, 'win32')!
  expect(windows.args.join(' ')).not.toContain('$(x)')
  expect(windows.env).toEqual({ VELLORAN_COPY_PATH: path })
  expect(copyCommand(path, 'darwin')).toMatchObject({ program: 'osascript', args: expect.arrayContaining([path]) })
  expect(macLaunch('/Applications/Nova.app', path, 3)).toEqual({
    how: 'file',
    file: '/usr/bin/open',
    args: ['-a', '/Applications/Nova.app', path],
  })
})
