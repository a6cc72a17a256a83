/*
 * Searches the machine for known editors and returns each with a display name and a full path.
 * detectEditors picks one search by platform: Windows goes through install folders named by
 * environment variables, macOS through application folders, and other systems through PATH. The
 * searches reach the disk through a Disk that is passed in, so they can run against a made-up one.
 * Nothing is cached, so each call looks again.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, posix, win32 } from 'node:path'
import { entriesOf } from '../base/folder-entries.ts'

type Editor = { name: string; path: string }

/** Where editors are looked for. */
export type Disk = { exists(path: string): boolean; names(folder: string): string[] }
/**
 * Reduces folder entries to their names, which is as much as the searches need.
 */
const DISK: Disk = { exists: existsSync, names: folder => entriesOf(folder).map(({ name }) => name) }

/** The editors on this machine, in the order in which they are offered. */
export function detectEditors(platform = process.platform, env = process.env, disk = DISK): Editor[] {
  // macOS is given no environment, because its folders are fixed apart from the home folder.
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
 * Looked up with a lowered file name, so a key with a capital letter would not be found.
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

function windowsEditors(env: NodeJS.ProcessEnv, disk: Disk): Editor[] {
  // `||` rather than `??`, so that a variable set to nothing counts as missing. Without
  // SystemRoot, Notepad is still looked for in C:\Windows.
  const under = (variable: string) => env[variable] || (variable === 'SystemRoot' ? 'C:\\Windows' : undefined)
  // A Map keeps the order of insertion, so editors come out in the order in which the passes below
  // add them.
  const found = new Map<string, Editor>()
  const add = (name: string, path: string) => {
    const key = path.toLowerCase()
    // The first name for a path stays. The key is lowered only for comparing; the stored path
    // keeps its spelling.
    if (!found.has(key) && disk.exists(path)) found.set(key, { name, path })
  }
  // Gives full paths, not names. Left at `.`, `below` means the folder itself, as for the editions
  // under a year.
  const foldersIn = (folder: string | undefined, below = '.') => {
    const place = folder && win32.join(folder, below)
    return place ? disk.names(place).map(name => win32.join(place, name)) : []
  }
  for (const [name, variable, program] of WINDOWS) {
    const folder = under(variable)
    // Without its variable a row is skipped, since joining the rest alone would give a relative
    // path.
    if (folder) add(name, win32.join(folder, program))
  }
  for (const [variable, below] of [
    ['LOCALAPPDATA', 'Programs'],
    ['ProgramFiles', 'JetBrains'],
    ['ProgramFiles(x86)', 'JetBrains'],
  ] as const) {
    // Goes one level down and then into `bin`: `Programs\WebStorm 2025\bin\WebStorm64.exe` is
    // found whatever the version folder is called.
    for (const bin of foldersIn(under(variable), below).map(folder => win32.join(folder, 'bin'))) {
      for (const name of disk.names(bin)) {
        const editor = JETBRAINS[name.toLowerCase()]
        if (editor) add(editor, win32.join(bin, name))
      }
    }
  }
  for (const variable of ['ProgramFiles', 'ProgramFiles(x86)']) {
    for (const year of foldersIn(under(variable), 'Microsoft Visual Studio')) {
      for (const edition of foldersIn(year)) {
        // The label takes the year from the folder's name, so a new release needs no new row.
        // Editions of one year share a label and differ by path.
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
  // flatMap leaves out an application that is not installed, as it adds an empty list. Without a
  // second element the bundle has the display name.
  return MAC.flatMap(([name, bundle = name]) => {
    // Folders are tried in order, so a copy in /Applications comes before one in the home folder.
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
  // A missing PATH gives no folders, and so no editors, rather than an error.
  const folders = (env.PATH ?? '').split(delimiter).filter(posix.isAbsolute)
  return Object.entries(COMMANDS).flatMap(([command, name]) => {
    // Each command yields one path at most, the first in PATH order, and the result follows the
    // order of COMMANDS.
    const path = folders.map(folder => posix.join(folder, command)).find(exists)
    return path ? [{ name, path }] : []
  })
}
