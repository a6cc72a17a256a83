import {
  type AdvancedShortcut,
  commandLineOf,
  readAdvancedShortcutStatus,
  readAdvancedShortcuts,
  writeAdvancedShortcuts,
} from '../app/advanced-shortcuts.ts'
import { ensureHotkeysAgent } from '../app/hotkeys-agent.ts'
import {
  type LauncherShortcuts,
  pickLiveAsked,
  shortcutCaptured,
  shortcutStatusChanged,
} from '../app/launcher-shortcuts.ts'
import { runAdvancedShortcutNow } from '../app/run-shortcut.ts'
import { recordsWith } from '../base/json-of.ts'
import { plainLine } from '../base/plain-text.ts'
import type { Person } from '../channels/person.ts'
import type { shortcutCaptureChannels, shortcutsChannels } from '../channels/shortcuts.ts'
import type { HandlersOf } from '../channels/table.ts'
import { allows } from './allows.ts'

/** `folder` is where the hotkeys agent finds its list. */
export const shortcutsHandlers = (folder: string, launcher: LauncherShortcuts) =>
  ({
    getShortcutStatus: launcher.status,
    advancedShortcutsGet: () => ({
      shortcuts: readAdvancedShortcuts(folder),
      status: readAdvancedShortcutStatus(folder),
    }),
    async advancedShortcutsSet(person, shortcuts) {
      const before = readAdvancedShortcuts(folder).map(commandLineOf)
      const commands = recordsWith<AdvancedShortcut>(shortcuts).map(commandLineOf)
      const added = commands.filter(line => line !== '' && !before.includes(line))
      if (!(await mayRun(person, added))) throw new Error('not saved: you did not allow the command')
      writeAdvancedShortcuts(folder, shortcuts)
      void ensureHotkeysAgent(folder)
      launcher.refreshAgents()
    },
    advancedShortcutRun(id) {
      const shortcut = readAdvancedShortcuts(folder).find(one => one.id === id)
      return shortcut !== undefined && runAdvancedShortcutNow(shortcut)
    },
    onColorsPickLive: pickLiveAsked.on,
    onShortcutStatus: shortcutStatusChanged.on,
  }) satisfies HandlersOf<typeof shortcutsChannels>

/** Keys may run any command, so the person is asked about each new one: the page alone must start no program. */
async function mayRun(person: Person, commands: string[]): Promise<boolean> {
  if (commands.length === 0) return true
  const text = `Let your keys run ${commands.length === 1 ? 'this command' : 'these commands'}?`
  const detail = [...commands.map(line => plainLine(line)), '', 'What keys start runs with your rights.'].join('\n')
  return allows(person, { text, detail, yes: 'Allow' })
}

export const shortcutCaptureHandlers = {
  onShortcutCapture: shortcutCaptured.on,
} satisfies HandlersOf<typeof shortcutCaptureChannels>
