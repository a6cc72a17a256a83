import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type AdvancedShortcut, isEnabled, readAdvancedShortcuts, writeAdvancedShortcuts } from './command-shortcuts.ts'
import { getHotkeysAgentExePath } from './keep-hotkeys-agent.ts'
import { ownCommand } from './start-program.ts'

const SUMMON_SHORTCUT_ID = 'summon-velloran'

/**
 * Once in the life of an install, gives the person keys that open Velloran also while it is closed; `changed` is called
 * when the list did. Only on Windows, which has the hotkeys agent.
 */
export function ensureSummonShortcut(
  folder: string,
  facts: Parameters<typeof ownCommand>[0],
  changed: () => void,
  platform = process.platform,
): void {
  if (platform !== 'win32' || existsSync(seededFile(folder))) return
  try {
    const list = readAdvancedShortcuts(folder)
    if (!list.some(({ id }) => id === SUMMON_SHORTCUT_ID)) {
      const summon: AdvancedShortcut = {
        id: SUMMON_SHORTCUT_ID,
        label: 'Open Velloran',
        keys: ['Ctrl', 'Shift', 'Space'],
        command: ownCommand(facts),
        cwd: 'C:\\',
        showTerminal: false,
        windowLayout: 'default',
        enabled: true,
      }
      writeAdvancedShortcuts(folder, [...list, summon])
      console.log('[AdvShortcuts] seeded the Ctrl+Shift+Space open binding')
      changed()
    }
    mkdirSync(folder, { recursive: true })
    writeFileSync(seededFile(folder), new Date().toISOString())
  } catch (error) {
    console.warn(`[AdvShortcuts] summon seed failed: ${(error as Error).message}`)
  }
}

/** Whether the agent opens Velloran on its keys, so that we leave them to it. */
export function isSummonTheAgents(folder: string): boolean {
  if (!getHotkeysAgentExePath()) return false
  const isOurs = ({ id }: AdvancedShortcut) => id === SUMMON_SHORTCUT_ID
  return existsSync(seededFile(folder)) || readAdvancedShortcuts(folder).some(one => isOurs(one) && isEnabled(one))
}

const seededFile = (folder: string) => join(folder, 'summon-shortcut.seeded')
