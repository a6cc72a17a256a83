import { shortcutPressedAt } from '../app/global-shortcuts.ts'
import { isRecent } from '../base/times.ts'
import { type ColorsPreview, captureChannels } from '../channels/capture.ts'
import type { Person } from '../channels/person.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Capture } from '../hdr-capture/capture-screen.ts'

const CAPTURE_GESTURE_MS = 5000
const LIVE_PICK_MS = 60_000
const touchedAt = new Map<number, number>()
export type WaysToCapture = { fullScreen: Capture; region: Capture; colour(): Promise<string | null> }

export const captureHandlers = ({ fullScreen, region, colour }: WaysToCapture) =>
  ({
    captureFullScreenForColors: person => shown(person, fullScreen),
    captureScreenForColors: person => shown(person, region),
    pickColorLive: async person => (personAsked(person.page, LIVE_PICK_MS) ? colour() : null),
  }) satisfies HandlersOf<typeof captureChannels>

/** The page sees the capture blurred as soon as there is anything of it. */
async function shown(person: Person, capture: Capture): Promise<ColorsPreview | null> {
  if (!personAsked(person.page, CAPTURE_GESTURE_MS)) {
    console.warn("[capture] refused: no click or key of the person's in this window just now")
    return null
  }
  const tell = (preview: ColorsPreview) => person.tell(captureChannels.onColorsPreview, preview)
  const captured = await capture(blur => tell({ full: null, blur }))
  if (captured) tell(captured)
  return captured
}

/** Whether a page asks for what the person wants: they just touched it, or pressed one of the keys that work everywhere. */
function personAsked(page: number, withinMs: number): boolean {
  return isRecent(touchedAt.get(page) ?? 0, withinMs) || isRecent(shortcutPressedAt(), withinMs)
}

/** Called when the person presses a mouse button or a key in a page. */
export function noteTouched(page: number): void {
  touchedAt.set(page, Date.now())
}
