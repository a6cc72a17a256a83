import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonOr } from '../base/json-file.ts'
import { asFields, recordsWith } from '../base/json-of.ts'
import { replaceFile } from '../base/replace-file.ts'
import type { Facts } from '../desktop/desktop.ts'
import { identity } from '../install/install-identity.ts'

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

/** Which of them the agent holds, by keys that begin with "adv:". */
export function readAdvancedShortcutStatus(folder: string): Record<string, boolean> {
  const status = asFields(readJsonOr<unknown>(join(folder, 'advanced-shortcuts-status.json'), null))
  const held = Object.entries(status).filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean')
  return Object.fromEntries(held)
}

export function isEnabled({ enabled }: AdvancedShortcut): boolean {
  return enabled !== false
}

const listFile = (folder: string) => join(folder, 'advanced-shortcuts.json')
