import { existsSync } from 'node:fs'
import { join, posix } from 'node:path'
import { readableText } from '../base/readable-text.ts'
import { type Refused, refusedBy } from '../base/refused.ts'
import { replaceFile } from '../base/replace-file.ts'
import type { Person } from '../channels/person.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { placeToOpen } from '../vault/history/files-at-saves/opened-old-files.ts'
import { editorVouched, isFullPath, isLine, readChosen, rememberChosen, windowsLaunch } from './editor-launch.ts'
import { detectEditors } from './find-editors.ts'
import { startProgram } from './start-program.ts'

type Opened = { ok: true } | { ok: false; code: 'invalid' | 'not_chosen' }

/** Opens a file in an editor that was found here or that the person chose; any other program is refused. */
export async function openInEditor(
  editor: string | undefined,
  file: string | undefined,
  line?: number,
): Promise<Opened> {
  if (!editor || !file) return { ok: false, code: 'invalid' }
  const detected = detectEditors().map(({ path }) => path)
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
  const found = detectEditors().find(
    ({ name, path }) => /code\.exe$|visual studio code/i.test(path) || name === 'Visual Studio Code',
  )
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
  if (!path) return null
  try {
    replaceFile(chosenFile(), rememberChosen(readableText(chosenFile()), path))
  } catch (error) {
    console.warn(`[editor] the choice was not kept: ${(error as Error).message}`)
  }
  return path
}

function chosenEditors(): string[] {
  return readChosen(readableText(chosenFile()))
}

async function startEditor(editor: string, path: string, line?: number): Promise<Refused | undefined> {
  const file = await placeToOpen(path)
  const launch =
    /\.app$/.test(editor) && isFullPath(file) ? macLaunch(editor, file, line) : windowsLaunch(editor, file, line)
  if ('error' in launch) return launch
  const started =
    launch.how === 'cmd' ? startProgram(launch.command, [], { shell: true }) : startProgram(launch.file, launch.args)
  return started.then(() => undefined, refusedBy)
}

/** A macOS application opens a file at a line only through the command that it brings. */
export function macLaunch(bundle: string, file: string, line?: number): { how: 'file'; file: string; args: string[] } {
  const name = posix.basename(bundle).toLowerCase()
  const command = ['cursor', 'windsurf', 'codium', 'code'].find(one => name.includes(one))
  const program = command && posix.join(bundle, 'Contents/Resources/app/bin', command)
  if (!program || !existsSync(program)) return { how: 'file', file: '/usr/bin/open', args: ['-a', bundle, file] }
  return { how: 'file', file: program, args: isLine(line) ? ['-g', `${file}:${line}`] : [file] }
}

const chosenFile = () => join(getBaseDataDir(), 'chosen-editors.json')
