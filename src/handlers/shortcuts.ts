import { readAdvancedShortcutStatus, readAdvancedShortcuts, writeAdvancedShortcuts } from '../app/advanced-shortcuts.ts'
import {
  type LauncherShortcuts,
  pickLiveAsked,
  shortcutCaptured,
  shortcutStatusChanged,
} from '../app/global-shortcuts.ts'
import { ensureHotkeysAgent } from '../app/hotkeys-agent.ts'
import { runAdvancedShortcutNow } from '../app/run-shortcut.ts'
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

export const shortcutCaptureHandlers = {
  onShortcutCapture: shortcutCaptured.on,
} satisfies HandlersOf<typeof shortcutCaptureChannels>
