import { eventList } from '../base/event-list.ts'
import type { ColorsPreview } from '../channels/capture.ts'
import type { Shortcuts } from '../desktop/desktop.ts'
import type { Capture } from '../hdr-capture/capture-screen.ts'
import { readAdvancedShortcutStatus } from './command-shortcuts.ts'
import { appSettings, type CaptureVerb } from './settings.ts'
import { isSummonTheAgents } from './summon-shortcut.ts'

const TRIES = 6
const FIRST_WAIT_MS = 1000
/** After a change of its list, the agent has taken it over by then. */
const AGENT_MS = 2600

/** For a page that sets none. Ours does at each start, in its `screen-keys.ts`. */
const GLOBAL_ACCELERATORS: Record<CaptureVerb, string> = {
  screenshot: 'CommandOrControl+Shift+A',
  snip: 'CommandOrControl+Shift+S',
  colors: 'CommandOrControl+Shift+E',
}

type LauncherNeeds = {
  /** Absent where none can be claimed. */
  keys: Shortcuts | undefined
  /** Where the hotkeys agent keeps its files. */
  folder: string
  /** Brings the main window forward; false when there is none. */
  toFront(): boolean
  /** Has the page show its captures. */
  openCaptures(): void
  captureFullScreen: Capture
  captureScreenRegion: Capture
}
type LauncherShortcut = { id: string; accelerator: string; label: string; act(): void }

/** Which shortcuts are held, ours by their ids and the agent's by keys that begin with "adv:". */
export const shortcutStatusChanged = eventList<[held: Record<string, boolean>]>()
export const pickLiveAsked = eventList<[]>()
export const shortcutCaptured = eventList<[preview: ColorsPreview & { verb: 'snap' | 'snip' }]>()

let shortcutGestureAt = 0

/** When the person last pressed one of these keys: it counts as their own wish to capture. */
export function shortcutPressedAt(): number {
  return shortcutGestureAt
}

export type LauncherShortcuts = {
  /** Claims the keys; those that another program holds are asked for again a few times. */
  register(): void
  /** Once the person chose other keys. */
  renew(): void
  status(): Record<string, boolean>
  /** Tells what the agent holds, once it has read its new list. */
  refreshAgents(): void
}

/** The keys that work everywhere while the application runs. */
export function launcherShortcuts(needs: LauncherNeeds): LauncherShortcuts {
  const { keys, folder } = needs
  let held: Record<string, boolean> = {}
  let again: NodeJS.Timeout | undefined
  let refresh: NodeJS.Timeout | undefined
  const status = () => ({ ...held, ...readAdvancedShortcutStatus(folder) })
  const claim = ({ accelerator, act }: LauncherShortcut, keys: Shortcuts) => {
    const pressed = () => {
      shortcutGestureAt = Date.now()
      act()
    }
    return keys.holds(accelerator) || keys.claim(accelerator, pressed)
  }

  const register = (attempt = 1) => {
    if (!keys) return
    clearTimeout(again)
    held = {}
    for (const shortcut of buildLauncherShortcuts(needs)) {
      const { id, accelerator, label } = shortcut
      held[id] = claim(shortcut, keys)
      if (held[id]) continue
      const what = `${accelerator} (${label}) on try ${attempt}`
      console.warn(`[Shortcuts] Failed to register ${what}, another app likely owns it.`)
    }
    const isWhole = !Object.values(held).includes(false)
    if (isWhole && attempt > 1) console.log(`[Shortcuts] every shortcut registered on try ${attempt}`)
    if (!isWhole && attempt < TRIES) {
      again = setTimeout(register, FIRST_WAIT_MS * 2 ** (attempt - 1), attempt + 1).unref()
    }
    shortcutStatusChanged.tell(status())
  }
  return {
    register: () => register(),
    renew() {
      keys?.dropAll()
      register()
    },
    status() {
      held = Object.fromEntries(
        buildLauncherShortcuts(needs).map(one => [one.id, keys?.holds(one.accelerator) ?? false]),
      )
      return status()
    },
    refreshAgents() {
      clearTimeout(refresh)
      refresh = setTimeout(() => shortcutStatusChanged.tell(status()), AGENT_MS).unref()
    },
  }
}

/** The list as the settings and the agent's list have it now. */
function buildLauncherShortcuts(needs: LauncherNeeds): LauncherShortcut[] {
  const open = { id: 'open', accelerator: 'CommandOrControl+Shift+Space', label: 'Open Velloran', act: needs.toFront }
  const of = (id: CaptureVerb, label: string, act: () => void) => {
    const accelerator = keysFor(id)
    return accelerator === null ? [] : [{ id, accelerator, label, act }]
  }
  return [
    ...(isSummonTheAgents(needs.folder) ? [] : [open]),
    ...of('colors', 'Pick Color', () => pickLiveAsked.tell()),
    ...of('screenshot', 'Quick Screenshot → Palette', () => void capture(needs, 'snap', needs.captureFullScreen)),
    ...of('snip', 'Snip Screenshot → Palette', () => void capture(needs, 'snip', needs.captureScreenRegion)),
  ]
}

/** Shows a capture among the others, blurred as soon as there is anything of it. */
async function capture(needs: LauncherNeeds, verb: 'snap' | 'snip', take: Capture): Promise<void> {
  let shown = false
  const show = () => {
    if (!shown && needs.toFront()) {
      shown = true
      needs.openCaptures()
    }
    return shown
  }
  const taken = await take(blur => {
    if (show()) shortcutCaptured.tell({ full: null, blur, verb })
  }).catch(() => null)
  // Whoever breaks off a snip stays where they are.
  if (!taken && verb === 'snip') return
  if (show() && taken) shortcutCaptured.tell({ ...taken, verb })
}

/** The person's own keys where they can work everywhere, else the usual ones; null where they want none. */
function keysFor(verb: CaptureVerb): string | null {
  const own = appSettings().captureShortcuts?.[verb]
  if (own === null) return null
  return Array.isArray(own) && isGlobalCombo(own) ? keysToAccelerator(own) : GLOBAL_ACCELERATORS[verb]
}

function isGlobalCombo(keys: string[]): boolean {
  return keys.includes('Ctrl') || keys.includes('Alt') || /^F([1-9]|1\d|2[0-4])$/.test(keys.at(-1) ?? '')
}

const KEY_NAMES: Record<string, string> = {
  Ctrl: 'CommandOrControl',
  Control: 'CommandOrControl',
  PrtScn: 'PrintScreen',
  Esc: 'Escape',
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
}

function keysToAccelerator(keys: string[]): string {
  return keys.map(key => KEY_NAMES[key] ?? key).join('+')
}
