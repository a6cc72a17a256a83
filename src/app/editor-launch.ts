import { posix, win32 } from 'node:path'
import { jsonOf, textsIn } from '../base/json-of.ts'
import { type Refused, refused } from '../base/refused.ts'
import { pathKey } from '../install/path-key.ts'

const CHOSEN_MOST = 20
/** What the Windows command interpreter reads as more than a name. */
const CMD_UNSAFE = /["%^&|<>\r\n]/

/** How an editor is started: itself, or as a line for the command interpreter. */
type EditorLaunch = { how: 'file'; file: string; args: string[] } | { how: 'cmd'; command: string }

/** Whether an editor is one that was found on this machine or that the person chose. */
export function editorVouched(
  editor: string,
  detected: string[],
  chosen: string[],
  platform: NodeJS.Platform = process.platform,
): boolean {
  return editor !== '' && [...detected, ...chosen].some(one => one !== '' && samePath(one, editor, platform))
}

function samePath(a: string, b: string, platform: NodeJS.Platform = process.platform): boolean {
  return pathKey(a, platform) === pathKey(b, platform)
}

/** The remembered choices with this one as the latest, as the text of their file. */
export function rememberChosen(file: string | undefined, path: string): string {
  const others = readChosen(file).filter(one => one !== path)
  return JSON.stringify([...others, path].slice(-CHOSEN_MOST))
}

export function readChosen(file: string | undefined): string[] {
  const chosen = jsonOf(file ?? '')
  return textsIn(chosen)
}

/** How an editor opens a file, at a line where it knows a way to say so. The same serves Linux. */
export function windowsLaunch(
  editor: string,
  file: string,
  line?: number,
  platform: NodeJS.Platform = process.platform,
): EditorLaunch | Refused {
  if (!file) return refused('no file named')
  if (!isFullPath(file, platform)) return refused('a file is named by its full path')
  const args = argsFor(win32.basename(editor).toLowerCase(), file, line)
  if (platform !== 'win32' || !/\.(cmd|bat)$/i.test(editor)) return { how: 'file', file: editor, args }
  const words = [editor, ...args]
  if (words.some(word => CMD_UNSAFE.test(word))) return refused('a name cmd.exe would read as more than a name')
  return { how: 'cmd', command: words.map(word => `"${word}"`).join(' ') }
}

/** A path that no program takes for one of its switches. */
export function isFullPath(file: string, platform: NodeJS.Platform = process.platform): boolean {
  return (platform === 'win32' ? win32 : posix).isAbsolute(file)
}

export function isLine(line: unknown): line is number {
  return Number.isInteger(line) && (line as number) > 0
}

const JETBRAINS = /idea64|webstorm|pycharm|clion|rider|phpstorm|goland|rubymine|datagrip|rustrover/

function argsFor(editor: string, file: string, line: number | undefined): string[] {
  if (!isLine(line)) return [file]
  if (/code|cursor|windsurf|codium/.test(editor)) return ['-g', `${file}:${line}`]
  if (editor.includes('sublime')) return [`${file}:${line}`]
  if (editor.includes('notepad++')) return [`-n${line}`, file]
  return JETBRAINS.test(editor) ? ['--line', String(line), file] : [file]
}
