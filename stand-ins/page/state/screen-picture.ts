import { signal } from '@preact/signals'
import { frame, velloran } from '../bridge.ts'
import { action } from './button-action.ts'
import { tell } from './just-done.ts'
import { ownSettings } from './own-settings.ts'
import { folder, go, project, screen } from './place.ts'

/** A picture of the screen; until it is whole there is a tiny one of it, to be shown blurred. */
type Taken = {
  full: string | null
  blur: string
  time: number
  /** Of the whole screen, and not of a part of it. */
  isWhole: boolean
  /** Its place among the captures, if it has one. */
  id?: string
}

export const taken = signal<Taken | undefined>()
/** Where it goes: a project, and a folder in it. */
export const target = signal<Target | undefined>()
export type Target = { project: string; folder: string }

export function hearScreen(): void {
  velloran.onColorsPreview(({ full, blur, ...told }) => {
    const last = taken.peek()
    // Only the keys' pictures say it themselves.
    const isWhole = 'verb' in told ? told.verb === 'snap' : isWholeAsked
    taken.value = { full, blur, isWhole, time: last?.full === null ? last.time : Date.now() }
    show()
  })
  velloran.onLauncherOpenTab(tab => tab === 'capture' && show())
  velloran.onColorsPickLive(() => takeColour())
  velloran.vault.onOverCap(({ words }) => (tooMuch.value = words))
}

/** What one takes while one looks at a folder is for that. */
function show(): void {
  if (screen.peek() === 'taken') return
  const at = project.peek()
  if (at) target.value = { project: at, folder: screen.peek() === 'files' ? folder.peek() : '' }
  go('taken')
}

/** Until the window is out of the picture. */
const AWAY_MS = 400
/** Not every desktop has windows fill the screen. */
const BACK_MS = 3000
/** Nobody gives up drawing a part so soon: there was nothing to draw on. */
const SOON_MS = 1000

let isWholeAsked = false

/** Takes a part of the screen that the person draws, or the whole one. The picture is told as those of the keys are. */
export const takePicture = action(async (way: 'part' | 'whole') => {
  const isWhole = await frame.isMaximized()
  await Promise.race([drawn(), rest(AWAY_MS)])
  await frame.minimize()
  await rest(AWAY_MS)
  const take = way === 'part' ? velloran.captureScreenForColors : velloran.captureFullScreenForColors
  const asked = performance.now()
  isWholeAsked = way === 'whole'
  const found = await take().finally(() => comeBack(isWhole))
  const isGivenUp = way === 'part' && performance.now() - asked > SOON_MS
  return found || isGivenUp ? undefined : { ok: false, error: `the screen could not be read${whatToAllow()}` }
})

/** Whom the person has not allowed it, macOS gives no picture, and a program hears of a change only when it starts. */
function whatToAllow(): string {
  if (frame.platform !== 'darwin') return ''
  return ': allow it in System Settings, Privacy and Security, Screen Recording, and start Velloran again'
}

const rest = (ms: number) => new Promise(later => setTimeout(later, ms))

/** A browser may hold a page that is put away while it is being drawn, until somebody brings the window back. */
const drawn = () => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))

/** Only filling the screen brings a window back that was put away. */
async function comeBack(wasWhole: boolean): Promise<void> {
  const stop = frame.onMaximizedChanged(isWhole => {
    if (isWhole && !wasWhole) void frame.maximize()
    stop()
  })
  setTimeout(stop, BACK_MS)
  await frame.maximize()
}

/** A colour from anywhere on the screen; where that can't be asked for, from a picture of it. */
export const takeColour = action(async () => {
  if (frame.platform !== 'win32') return void takePicture('whole')
  const colour = await velloran.pickColorLive()
  if (!colour) return
  await velloran.clipboardWriteText(colour)
  tell(`${colour} is copied.`)
})

/** How much the pictures take that this computer keeps, once that is more than they may. */
export const tooMuch = signal<string | undefined>()

/** Whether the oldest go then. Velloran forgets it at each update of its own. */
export async function settleLimit(): Promise<void> {
  if (ownSettings.peek()?.oldestGo) await velloran.setSettings({ captureCapPolicy: 'evict' })
}
