/*
 * Lets the page read, change and run the shortcuts that start commands, and hear about shortcut
 * events. Saving takes two steps: the handler returns a question with what to do on yes and on no,
 * and writes only in `act`. Reading, writing and running all use the list in the same `folder`.
 */
import {
  newCommands,
  readAdvancedShortcutStatus,
  readAdvancedShortcuts,
  runAdvancedShortcutNow,
  writeAdvancedShortcuts,
} from '../app/command-shortcuts.ts'
import {
  type LauncherShortcuts,
  pickLiveAsked,
  shortcutCaptured,
  shortcutStatusChanged,
} from '../app/global-shortcuts.ts'
import { ensureHotkeysAgent } from '../app/keep-hotkeys-agent.ts'
import { visibleText } from '../base/plain-text.ts'
import type { shortcutCaptureChannels, shortcutsChannels } from '../channels/shortcuts.ts'
import type { HandlersOf } from '../channels/table.ts'

/** `folder` is where the hotkeys agent finds its list. */
export const shortcutsHandlers = (folder: string, launcher: LauncherShortcuts) =>
  ({
    getShortcutStatus: launcher.status,
    advancedShortcutsGet: () => ({
      shortcuts: readAdvancedShortcuts(folder),
      status: readAdvancedShortcutStatus(folder),
    }),
    advancedShortcutsSet(shortcuts) {
      // Compares with the stored list, so it has to run before the write; afterwards no command
      // would be new. A change without new commands raises no question.
      const commands = newCommands(folder, shortcuts)
      return {
        question: commands.length > 0 ? runByKeys(commands) : undefined,
        act() {
          // The list is written first, because the agent reads it from `folder`. The agent is not
          // awaited, so the page need not wait for it.
          writeAdvancedShortcuts(folder, shortcuts)
          void ensureHotkeysAgent(folder)
          launcher.refreshAgents()
        },
        // A refusal reaches the page as an error, and the stored list stays as it was.
        no() {
          throw new Error('not saved: you did not allow these commands')
        },
      }
    },
    advancedShortcutRun(id) {
      // The page sends only an id, and the command comes from the stored list. An unknown id
      // answers false and runs nothing.
      const shortcut = readAdvancedShortcuts(folder).find(one => one.id === id)
      return shortcut !== undefined && runAdvancedShortcutNow(shortcut)
    },
    onColorsPickLive: pickLiveAsked.on,
    onShortcutStatus: shortcutStatusChanged.on,
  }) satisfies HandlersOf<typeof shortcutsChannels>

function runByKeys(commands: string[]) {
  // Each command goes through `visibleText` before the joining, so the line breaks between
  // commands are left alone.
  const detail = `${commands.map(visibleText).join('\n')}\n\nIf you did not just write this, choose Cancel.`
  return { text: 'Let a shortcut run this?', detail, yes: 'Save' }
}

export const shortcutCaptureHandlers = {
  onShortcutCapture: shortcutCaptured.on,
} satisfies HandlersOf<typeof shortcutCaptureChannels>
