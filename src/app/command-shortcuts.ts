import { existsSync, mkdirSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { isFolder } from '../base/files-and-folders.ts'
import { readJsonOr } from '../base/json-file.ts'
import { asFields, recordsWith } from '../base/json-of.ts'
import { replaceFile } from '../base/replace-file.ts'
import { systemProgram } from '../base/run-program.ts'
import type { Facts } from '../desktop/desktop.ts'
import { identity } from '../install/install-identity.ts'
import { startProgram } from './start-program.ts'

/** Keys that the person bound to a command of their own. The hotkeys agent holds them, also while we don't run. */
export type AdvancedShortcut = {
  id: string
  label?: string
  keys?: string[]
  command?: string
  cwd?: string
  showTerminal?: boolean
  windowLayout?: string
  enabled?: boolean
}

/** Where the application and the hotkeys agent meet. */
export function advancedShortcutsDir(facts: Pick<Facts, 'folder'>): string {
  return join(facts.folder('application data'), identity().appData)
}

export function readAdvancedShortcuts(folder: string): AdvancedShortcut[] {
  const { shortcuts } = asFields(readJsonOr<unknown>(listFile(folder), null))
  return recordsWith<AdvancedShortcut>(shortcuts, 'id').filter(({ id }) => id !== '')
}

/** The commands of a new list that no shortcut of the present one runs in the same folder. */
export function newCommands(folder: string, shortcuts: unknown[]): string[] {
  const known = new Set(readAdvancedShortcuts(folder).map(placedCommand))
  const commands = shortcuts.map(asFields).filter(one => one.command && !known.has(placedCommand(one)))
  return commands.map(({ command }) => String(command))
}

const placedCommand = ({ command, cwd }: { command?: unknown; cwd?: unknown }) => JSON.stringify([command, cwd ?? ''])

/** Writes the list as the page gave it. */
export function writeAdvancedShortcuts(folder: string, shortcuts: unknown[]): void {
  mkdirSync(folder, { recursive: true })
  const text = JSON.stringify({ version: 1, shortcuts }, null, 2)
  replaceFile(listFile(folder), text, { temporary: `${listFile(folder)}.tmp` })
}

export const listFile = (folder: string) => join(folder, 'advanced-shortcuts.json')
/** Written by the agent. */
export const statusFile = (folder: string) => join(folder, 'advanced-shortcuts-status.json')

export function isEnabled({ enabled }: AdvancedShortcut): boolean {
  return enabled !== false
}

/** Runs a shortcut's command at once, as the hotkeys agent does. Answers false where none can be run: off Windows. */
export function runAdvancedShortcutNow(shortcut: AdvancedShortcut): boolean {
  const terminal = win32.join(process.env.LOCALAPPDATA ?? '', 'Microsoft\\WindowsApps\\wt.exe')
  const wanted = String(shortcut.cwd ?? '').trim()
  const folder = isFolder(wanted) ? wanted : 'C:\\'
  const line = shortcutLine(shortcut, folder, existsSync(terminal) ? terminal : undefined)
  if (process.platform !== 'win32' || !line) return false
  startProgram(systemProgram('cmd'), ['/d', '/s', '/c', line], {
    cwd: folder,
    windowsVerbatimArguments: true,
    windowsHide: shortcut.showTerminal === false,
  }).catch(() => {})
  return true
}

/** What the command interpreter gets after its switches; nothing for a shortcut without a command. */
export function shortcutLine(shortcut: AdvancedShortcut, folder: string, terminal?: string): string | undefined {
  const command = String(shortcut.command ?? '').trim()
  if (command === '') return undefined
  // The interpreter takes the outermost quotes off, which would else be those of a program's path.
  if (shortcut.showTerminal === false) return `"${command}"`
  if (!terminal) return `start "" cmd /d /s /k "${command}"`
  const place = folder.endsWith('\\') ? `${folder}\\` : folder
  return `start "" "${terminal}" -w -1 -d "${place}" cmd /d /k ${command.replaceAll(';', '\\;')}`
}

/** Which of them the agent holds, by keys that begin with "adv:". */
export function readAdvancedShortcutStatus(folder: string): Record<string, boolean> {
  const status = asFields(readJsonOr<unknown>(statusFile(folder), null))
  const held = Object.entries(status).filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean')
  return Object.fromEntries(held)
}
