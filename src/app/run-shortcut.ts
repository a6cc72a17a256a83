import { existsSync } from 'node:fs'
import { win32 } from 'node:path'
import { isFolder } from '../base/is-folder.ts'
import { systemProgram } from '../base/system-program.ts'
import type { AdvancedShortcut } from './command-shortcuts.ts'
import { startProgram } from './start-program.ts'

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
