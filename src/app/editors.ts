/*
 * Finds the editors on this machine, remembers those the person picks, and opens files in them.
 * openInEditor starts a program only if it was detected or chosen; openInVSCode takes a detected
 * copy or falls back to a fixed command name. Both end in startEditor, which settles the file's
 * place, has macLaunch or windowsLaunch work out the launch as plain data, and then runs it.
 * Refusals travel as values up to the two openers, which log them. The list of chosen editors
 * lives in a file that is read anew at each use, so nothing has to be kept in step in memory.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join, posix, win32 } from 'node:path'
import { entriesOf } from '../base/files-and-folders.ts'
import { jsonOf, textsIn } from '../base/json-of.ts'
import { readableText } from '../base/readable-text.ts'
import { type Refused, refused, refusedBy } from '../base/refused.ts'
import { replaceFile } from '../base/replace-file.ts'
import type { Person } from '../channels/person.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { pathKey } from '../install/path-key.ts'
import { placeToOpen } from '../vault/history/files-at-saves/opened-old-files.ts'
import { isFullPath } from './open-file.ts'
import { startProgram } from './start-program.ts'

const CHOSEN_MOST = 20
/** What the Windows command interpreter reads as more than a name. */
const CMD_UNSAFE = /["%^&|<>\r\n]/

/**
 * `invalid` covers missing input as well as a launch that was refused or failed; `not_chosen`
 * means solely that the editor is unknown.
 */
type Opened = { ok: true } | { ok: false; code: 'invalid' | 'not_chosen' }

/** Opens a file in an editor that was found here or that the person chose; any other program is refused. */
export async function openInEditor(
  editor: string | undefined,
  file: string | undefined,
  line?: number,
): Promise<Opened> {
  if (!editor || !file) return { ok: false, code: 'invalid' }
  const detected = detectEditors().map(({ path }) => path)
  // This has to come before startEditor, which runs whatever editor it is handed.
  if (!editorVouched(editor, detected, chosenEditors())) {
    console.warn(`[open-in-editor] refused ${editor}: not an editor this app found or the person chose`)
    return { ok: false, code: 'not_chosen' }
  }
  const refusal = await startEditor(editor, file, line)
  if (!refusal) return { ok: true }
  console.warn(`[open-in-editor] refused: ${refusal.error}`)
  return { ok: false, code: 'invalid' }
}

/** The same in Visual Studio Code, wherever it is. */
export async function openInVSCode(path: string): Promise<void> {
  if (path === '') return
  // The path is tested besides the name, so on macOS the Insiders bundle matches too, as its path
  // contains "Visual Studio Code". The normal edition stands earlier in the list and wins where
  // both are installed.
  const found = detectEditors().find(
    ({ name, path }) => /code\.exe$|visual studio code/i.test(path) || name === 'Visual Studio Code',
  )
  // With none detected, the bare command name is left for the system to find. On Windows it is
  // `code.cmd`, whose ending makes windowsLaunch go through cmd.exe.
  const refusal = await startEditor(found?.path ?? (process.platform === 'win32' ? 'code.cmd' : 'code'), path)
  if (refusal) console.warn(`[open-in-vscode] refused: ${refusal.error}`)
}

/** Has the person choose an editor, which then counts as one of theirs. */
export async function pickEditor(person: Person): Promise<string | null> {
  const isMac = process.platform === 'darwin'
  const programs = { name: 'Programs', endings: ['exe', 'cmd', 'bat'] }
  const [path] = await person.choose(
    {
      what: 'file',
      title: 'Choose your editor',
      start: isMac ? '/Applications' : detectEditors()[0]?.path,
      // Programs have no ending on Linux.
      filters: isMac ? [{ name: 'Applications', endings: ['app'] }] : process.platform === 'win32' ? [programs] : [],
    },
    'focused',
  )
  // Nothing chosen leaves `path` undefined, and the remembered list is then not touched.
  if (!path) return null
  // A failed write does not lose the answer: the path is still returned. openInEditor will then
  // accept it only if it is also detected or was remembered before.
  try {
    replaceFile(chosenFile(), rememberChosen(readableText(chosenFile()), path))
  } catch (error) {
    console.warn(`[editor] the choice was not kept: ${(error as Error).message}`)
  }
  return path
}

/** Whether an editor is one that was found on this machine or that the person chose. */
export function editorVouched(
  editor: string,
  detected: string[],
  chosen: string[],
  platform: NodeJS.Platform = process.platform,
): boolean {
  // Empty entries are skipped on both sides, so an empty editor does not match an empty entry in a
  // list.
  return editor !== '' && [...detected, ...chosen].some(one => one !== '' && samePath(one, editor, platform))
}

/**
 * Compares keys, not texts: on win32 `c:\CODE.exe` and `C:\x\..\Code.exe` are the same, while on
 * Linux `/usr/bin/Code` and `/usr/bin/code` are two.
 */
function samePath(a: string, b: string, platform: NodeJS.Platform): boolean {
  return pathKey(a, platform) === pathKey(b, platform)
}

/**
 * Reads the file on each call, so what pickEditor has just stored counts at the next opening.
 */
function chosenEditors(): string[] {
  return readChosen(readableText(chosenFile()))
}

/**
 * A missing file or text that is no JSON gives an empty list, and entries that are not text are
 * dropped: `["/a", 5, "/b"]` gives two.
 */
export function readChosen(file: string | undefined): string[] {
  const chosen = jsonOf(file ?? '')
  return textsIn(chosen)
}

/** The remembered choices with this one as the latest, as the text of their file. */
export function rememberChosen(file: string | undefined, path: string): string {
  // Taking the path out before it is added at the end renews its place instead of storing it
  // twice. The comparison is by exact text, unlike that of editorVouched.
  const others = readChosen(file).filter(one => one !== path)
  // The negative slice keeps the end, where the latest stand: of 22 entries the first two go.
  return JSON.stringify([...others, path].slice(-CHOSEN_MOST))
}

/**
 * A function, so the data folder is asked for at each use and not once when the module loads.
 */
const chosenFile = () => join(getBaseDataDir(), 'chosen-editors.json')

/**
 * Gives undefined once the program has started and a Refused otherwise, so callers need to test
 * just one value.
 */
async function startEditor(editor: string, path: string, line?: number): Promise<Refused | undefined> {
  // All that follows works with the place given back here, which need not be the path that was
  // asked for.
  const file = await placeToOpen(path)
  // A bundle with a path that is not full also goes to windowsLaunch, because that is where such
  // paths are refused.
  const launch =
    /\.app$/.test(editor) && isFullPath(file) ? macLaunch(editor, file, line) : windowsLaunch(editor, file, line)
  // Neither kind of launch has an `error` field, so its presence tells a refusal apart.
  if ('error' in launch) return launch
  // The cmd line is already quoted as a whole, so it goes to a shell with no further arguments. A
  // plain program gets its arguments as a list, and no shell reads them.
  const started =
    launch.how === 'cmd' ? startProgram(launch.command, [], { shell: true }) : startProgram(launch.file, launch.args)
  // A failed start becomes the same kind of value as a refusal and does not throw.
  return started.then(() => undefined, refusedBy)
}

/** A macOS application opens a file at a line only through the command that it brings. */
export function macLaunch(bundle: string, file: string, line?: number): { how: 'file'; file: string; args: string[] } {
  const name = posix.basename(bundle).toLowerCase()
  // Looks for a part of the bundle's name: "Visual Studio Code - Insiders.app" gives `code`. So
  // does "Xcode.app", which is why the command must also exist on disk before it is used.
  const command = ['cursor', 'windsurf', 'codium', 'code'].find(one => name.includes(one))
  const program = command && posix.join(bundle, 'Contents/Resources/app/bin', command)
  // `open -a` is given no line, so the file opens without the wanted position.
  if (!program || !existsSync(program)) return { how: 'file', file: '/usr/bin/open', args: ['-a', bundle, file] }
  return { how: 'file', file: program, args: isLine(line) ? ['-g', `${file}:${line}`] : [file] }
}

/** How an editor is started: itself, or as a line for the command interpreter. */
type EditorLaunch = { how: 'file'; file: string; args: string[] } | { how: 'cmd'; command: string }

/** How an editor opens a file, at a line where it knows a way to say so. The same serves Linux. */
export function windowsLaunch(
  editor: string,
  file: string,
  line?: number,
  platform: NodeJS.Platform = process.platform,
): EditorLaunch | Refused {
  if (!file) return refused('no file named')
  // A relative name could begin with a dash and be read as a switch; a full path cannot.
  if (!isFullPath(file, platform)) return refused('a file is named by its full path')
  // win32.basename splits at both kinds of slash, so it serves `/usr/bin/code` too. Only the
  // program's own name is judged, not the folders above it.
  const args = argsFor(win32.basename(editor).toLowerCase(), file, line)
  // Batch files need the command interpreter on Windows; everything else is started directly.
  if (platform !== 'win32' || !/\.(cmd|bat)$/i.test(editor)) return { how: 'file', file: editor, args }
  const words = [editor, ...args]
  // Quoting alone would not do: cmd.exe expands %NAME% within quotes too, and a quote in a name
  // would end the quoted word. The check covers the editor as well as its arguments.
  if (words.some(word => CMD_UNSAFE.test(word))) return refused('a name cmd.exe would read as more than a name')
  // For example `"code.cmd" "C:\a b\x.ts"`, where the quotes keep the space inside one word.
  return { how: 'cmd', command: words.map(word => `"${word}"`).join(' ') }
}

/**
 * Matched against a lower-case name without its folder, and anywhere in it, so `webstorm64.exe`
 * and `webstorm` both count.
 */
const JETBRAINS_PROGRAM = /idea64|webstorm|pycharm|clion|rider|phpstorm|goland|rubymine|datagrip|rustrover/

/**
 * Expects the editor's name in lower case. An editor that matches no pattern gets the file alone,
 * since it might take an unknown switch for a file name.
 */
function argsFor(editor: string, file: string, line: number | undefined): string[] {
  if (!isLine(line)) return [file]
  if (/code|cursor|windsurf|codium/.test(editor)) return ['-g', `${file}:${line}`]
  if (editor.includes('sublime')) return [`${file}:${line}`]
  if (editor.includes('notepad++')) return [`-n${line}`, file]
  return JETBRAINS_PROGRAM.test(editor) ? ['--line', String(line), file] : [file]
}

/**
 * Lines count from 1, so 0, negative numbers, fractions and NaN are treated as no line.
 */
function isLine(line: unknown): line is number {
  return Number.isInteger(line) && (line as number) > 0
}

type Editor = { name: string; path: string }

/** Where editors are looked for. */
export type Disk = { exists(path: string): boolean; names(folder: string): string[] }
/**
 * The real disk; a caller can pass its own to search a made-up one.
 */
const DISK: Disk = { exists: existsSync, names: folder => entriesOf(folder).map(({ name }) => name) }

/** The editors on this machine, in the order in which they are offered. */
export function detectEditors(platform = process.platform, env = process.env, disk = DISK): Editor[] {
  if (platform === 'darwin') return detectMacEditors(disk)
  return platform === 'win32' ? windowsEditors(env, disk) : editorsOnPath(env, disk)
}

/** Name, the variable with the folder, and the program below it. */
const WINDOWS: [name: string, under: string, program: string][] = [
  ['Visual Studio Code', 'LOCALAPPDATA', 'Programs\\Microsoft VS Code\\Code.exe'],
  ['Visual Studio Code', 'ProgramFiles', 'Microsoft VS Code\\Code.exe'],
  ['VS Code Insiders', 'LOCALAPPDATA', 'Programs\\Microsoft VS Code Insiders\\Code - Insiders.exe'],
  ['Cursor', 'LOCALAPPDATA', 'Programs\\cursor\\Cursor.exe'],
  ['Windsurf', 'LOCALAPPDATA', 'Programs\\Windsurf\\Windsurf.exe'],
  ['VSCodium', 'LOCALAPPDATA', 'Programs\\VSCodium\\VSCodium.exe'],
  ['Zed', 'LOCALAPPDATA', 'Programs\\Zed\\Zed.exe'],
  ['Sublime Text', 'ProgramFiles', 'Sublime Text\\sublime_text.exe'],
  ['Sublime Text', 'ProgramFiles', 'Sublime Text 3\\sublime_text.exe'],
  ['Notepad++', 'ProgramFiles', 'Notepad++\\notepad++.exe'],
  ['Notepad++', 'ProgramFiles(x86)', 'Notepad++\\notepad++.exe'],
  ['Atom', 'LOCALAPPDATA', 'atom\\atom.exe'],
  ['Brackets', 'ProgramFiles(x86)', 'Brackets\\Brackets.exe'],
  ['Geany', 'ProgramFiles', 'Geany\\bin\\geany.exe'],
  ['Notepad', 'SystemRoot', 'System32\\notepad.exe'],
]

/**
 * Keys must be in lower case, as file names are lowered before they are looked up here.
 */
const JETBRAINS: Record<string, string> = {
  'idea64.exe': 'IntelliJ IDEA',
  'webstorm64.exe': 'WebStorm',
  'pycharm64.exe': 'PyCharm',
  'clion64.exe': 'CLion',
  'rider64.exe': 'Rider',
  'phpstorm64.exe': 'PhpStorm',
  'goland64.exe': 'GoLand',
  'rubymine64.exe': 'RubyMine',
  'datagrip64.exe': 'DataGrip',
  'rustrover64.exe': 'RustRover',
}

/**
 * Searches in three passes, the fixed table, JetBrains and Visual Studio, and their order is the
 * order of the result.
 */
function windowsEditors(env: NodeJS.ProcessEnv, disk: Disk): Editor[] {
  // An empty variable counts as unset. SystemRoot alone has a default.
  const under = (variable: string) => env[variable] || (variable === 'SystemRoot' ? 'C:\\Windows' : undefined)
  const found = new Map<string, Editor>()
  const add = (name: string, path: string) => {
    // Two variables may name the same folder, and Windows ignores case in paths, so a program
    // reached twice is kept once, under the name it was first given.
    const key = path.toLowerCase()
    if (!found.has(key) && disk.exists(path)) found.set(key, { name, path })
  }
  // An unset variable gives no folders; joining it regardless would throw.
  const foldersIn = (folder: string | undefined, below = '.') => {
    const place = folder && win32.join(folder, below)
    return place ? disk.names(place).map(name => win32.join(place, name)) : []
  }
  for (const [name, variable, program] of WINDOWS) {
    const folder = under(variable)
    if (folder) add(name, win32.join(folder, program))
  }
  // LOCALAPPDATA\Programs also holds unrelated programs; the table of executable names sifts them
  // out.
  for (const [variable, below] of [
    ['LOCALAPPDATA', 'Programs'],
    ['ProgramFiles', 'JetBrains'],
    ['ProgramFiles(x86)', 'JetBrains'],
  ] as const) {
    for (const bin of foldersIn(under(variable), below).map(folder => win32.join(folder, 'bin'))) {
      for (const name of disk.names(bin)) {
        // The label comes from the executable, not its folder, so `WebStorm 2025` is offered as
        // WebStorm, and two installed versions give two entries of one name.
        const editor = JETBRAINS[name.toLowerCase()]
        if (editor) add(editor, win32.join(bin, name))
      }
    }
  }
  // Folders are nested by year and edition: `2022\Community` is offered as "Visual Studio 2022".
  // Other folders found there drop out in `add`, as they hold no devenv.exe.
  for (const variable of ['ProgramFiles', 'ProgramFiles(x86)']) {
    for (const year of foldersIn(under(variable), 'Microsoft Visual Studio')) {
      for (const edition of foldersIn(year)) {
        add(`Visual Studio ${win32.basename(year)}`, win32.join(edition, 'Common7\\IDE\\devenv.exe'))
      }
    }
  }
  return [...found.values()]
}

/** Each is an application of its name, unless another one is given. */
const MAC: [name: string, bundle?: string][] = [
  ['Visual Studio Code'],
  ['VS Code Insiders', 'Visual Studio Code - Insiders'],
  ['Cursor'],
  ['Windsurf'],
  ['VSCodium'],
  ['Zed'],
  ['Sublime Text'],
  ['Nova'],
  ['BBEdit'],
  ['IntelliJ IDEA'],
  ['IntelliJ IDEA CE'],
  ['WebStorm'],
  ['PyCharm'],
  ['PyCharm CE'],
  ['CLion'],
  ['Rider'],
  ['PhpStorm'],
  ['GoLand'],
  ['RubyMine'],
  ['RustRover'],
  ['Xcode'],
  ['TextEdit'],
]

function detectMacEditors({ exists }: Disk): Editor[] {
  const folders = ['/Applications', posix.join(homedir(), 'Applications'), '/System/Applications']
  return MAC.flatMap(([name, bundle = name]) => {
    // The first of the three folders that has the bundle wins, so an application is listed once.
    // `exists` is called on its own here, so a Disk must not rely on `this`.
    const path = folders.map(folder => posix.join(folder, `${bundle}.app`)).find(exists)
    return path ? [{ name, path }] : []
  })
}

/** What Linux distributions call them. */
const COMMANDS: Record<string, string> = {
  code: 'Visual Studio Code',
  'code-insiders': 'VS Code Insiders',
  cursor: 'Cursor',
  windsurf: 'Windsurf',
  codium: 'VSCodium',
  zed: 'Zed',
  subl: 'Sublime Text',
  kate: 'Kate',
  'gnome-text-editor': 'Text Editor',
  gedit: 'gedit',
  mousepad: 'Mousepad',
  geany: 'Geany',
}

function editorsOnPath(env: NodeJS.ProcessEnv, { exists }: Disk): Editor[] {
  // Relative and empty entries are dropped, since what they mean depends on the working folder.
  const folders = (env.PATH ?? '').split(delimiter).filter(posix.isAbsolute)
  return Object.entries(COMMANDS).flatMap(([command, name]) => {
    // Takes the first match in PATH order, as a shell would.
    const path = folders.map(folder => posix.join(folder, command)).find(exists)
    return path ? [{ name, path }] : []
  })
}
