import { signal } from '@preact/signals'
import { frame, velloran } from '../bridge.ts'
import { action } from './button-action.ts'
import { tell } from './just-done.ts'
import { folder, go, project, screen } from './place.ts'

/** A picture of the screen; until it is whole there is a tiny one of it, to be shown blurred. */
type Taken = {
  full: string | null
  blur: string
  time: number
  /** Its place among the captures, if it has one. */
  id?: string
}

export const taken = signal<Taken | undefined>()
/** Where it goes: a project, and a folder in it. */
export const target = signal<{ project: string; folder: string } | undefined>()

export function hearScreen(): void {
  velloran.onColorsPreview(({ full, blur }) => {
    const last = taken.peek()
    taken.value = { full, blur, time: last?.full === null ? last.time : Date.now() }
    show()
  })
  velloran.onLauncherOpenTab(tab => tab === 'capture' && show())
  velloran.onColorsPickLive(() => takeColour())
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

/** Takes a part of the screen that the person draws, or the whole one. The picture is told as those of the keys are. */
export const takePicture = action(async (way: 'part' | 'whole') => {
  const isWhole = await frame.isMaximized()
  await frame.minimize()
  await new Promise(later => setTimeout(later, AWAY_MS))
  const take = way === 'part' ? velloran.captureScreenForColors : velloran.captureFullScreenForColors
  const asked = performance.now()
  const found = await take().finally(() => comeBack(isWhole))
  const isGivenUp = way === 'part' && performance.now() - asked > SOON_MS
  return found || isGivenUp ? undefined : { ok: false, error: 'the screen could not be read' }
})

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
