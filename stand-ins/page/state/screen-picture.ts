import { signal } from '@preact/signals'
import { formatTimestampForFilename } from '../../../src/base/times.ts'
import { frame, velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { insideOf, onDisk } from '../paths.ts'
import { action } from './button-action.ts'
import { tell } from './just-done.ts'
import { openProject } from './open-project.ts'
import { keepOwnSettings, ownSettings } from './own-settings.ts'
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

/** "Capture_2027-01-02_15-51-00", which the application, too, calls a picture without a name. */
export const usualName = (time: number): string => `Capture_${formatTimestampForFilename(time)}`

/** The name that somebody typed, with the ending that fits the picture. */
export function fileNameOf(picture: string, typed: string, time: number): string {
  // Of "Sea 3/4", only the 4 would be left, and Windows puts what follows a colon where nobody finds it.
  const plain = typed.replace(/[<>:"/\\|?*]/g, '-').trim()
  const name = plain.replace(/\.(png|jpe?g|webp)$/i, '') || usualName(time)
  const kind = /\/(\w+)/.exec(picture)![1]!
  return `${name}.${kind === 'jpeg' ? 'jpg' : kind}`
}

/** The pictures that were last copied, and saved outside the projects. */
export const copied = signal('')
export const elsewhere = signal('')

export const copyPicture = action(async (picture: string) => {
  await velloran.clipboardWriteImage(picture)
  copied.value = picture
})

export const saveElsewhere = action(async (picture: string, name: string) => {
  const { savedPath } = await velloran.saveImageAs(picture, name)
  if (savedPath) elsewhere.value = picture
})

/** Shows it where it lies then. */
export const putThere = action(async (picture: string, name: string, to: Target) => {
  const { savedPath } = await velloran.saveImageToFolder(picture, onDisk(to.project, to.folder), name)
  if (to.project !== project.peek()) openProject(to.project)
  go('files', { folder: to.folder, ...(savedPath && { file: insideOf(to.project, savedPath)! }) })
})

/** A colour from anywhere on the screen; where that can't be asked for, from a picture of it. */
export const takeColour = action(async () => {
  if (frame.platform !== 'win32') return void takePicture('whole')
  const colour = await velloran.pickColorLive()
  if (!colour) return
  await velloran.clipboardWriteText(colour)
  tell(`${colour} is copied.`)
})

export type Capture = Awaited<ReturnType<typeof velloran.vault.capturesPaginate>>['items'][number]

const CAPTURES_MOST = 60
const SMALL = 160

/** The pictures and colours that this computer keeps, newest first. Not every system has such a library. */
export const captures = signal<Capture[]>([])

/** How much they take, once that is more than they may. */
export const tooMuch = signal<string | undefined>()

/** How many were deleted lately, and can come back. */
export const deleted = signal(0)

export async function refreshCaptures(): Promise<void> {
  const [{ items }, gone] = await Promise.all([
    velloran.vault.capturesPaginate({ limit: CAPTURES_MOST }),
    velloran.vault.countDeleted(),
  ])
  captures.value = items
  deleted.value = gone
}

export async function bringBackDeleted(): Promise<void> {
  await velloran.vault.bringBackDeleted()
  await refreshCaptures()
}

export async function keepPicture(address: string, picture: HTMLCanvasElement): Promise<void> {
  const id = crypto.randomUUID()
  const type = taken.peek()?.isWhole ? 'snap' : 'snip'
  const { width, height } = picture
  const small = document.createElement('canvas')
  small.width = SMALL
  small.height = Math.max(1, Math.round((SMALL * height) / width))
  small.getContext('2d')!.drawImage(picture, 0, 0, small.width, small.height)
  await velloran.vault.blobsPut(id, bytesOf(address))
  const thumbnail = bytesOf(small.toDataURL('image/jpeg'))
  await velloran.vault.capturesInsert({ uuid: id, type, blobPath: `${id}.bin`, thumbnail, width, height })
  if (taken.peek()?.full === address) taken.value = { ...taken.peek()!, id }
  await refreshCaptures()
}

export async function keepColour(colorHex: string): Promise<void> {
  await velloran.vault.capturesInsert({ type: 'pick', colorHex })
  await refreshCaptures()
}

let asked = 0

/** Shows a picture that was taken before, unless another one was asked for or taken while it was read. */
export async function showCapture({ uuid, type, createdAt, thumbnail }: Capture): Promise<void> {
  const [number, before] = [++asked, taken.peek()]
  const [bytes, blur] = await Promise.all([velloran.vault.blobsGet(uuid), thumbnail ? addressOf(thumbnail) : ''])
  const full = bytes && (await addressOf(bytes))
  if (full && number === asked && before === taken.peek())
    taken.value = { full, blur, isWhole: type === 'snap', time: createdAt, id: uuid }
}

export async function deleteCapture(id: string): Promise<void> {
  await velloran.vault.capturesDelete(id)
  if (taken.peek()?.id === id) taken.value = undefined
  // The next picture tells whether it was enough.
  tooMuch.value = undefined
  await refreshCaptures()
}

/** Velloran forgets it at each update of its own. */
export async function settleLimit(): Promise<void> {
  if (ownSettings.peek()?.oldestGo) await velloran.setSettings({ captureCapPolicy: 'evict' })
}

/** From now on new ones take the place of the oldest. */
export const keepWithinLimit = action(async () => {
  await keepOwnSettings({ oldestGo: true })
  await settleLimit()
  await velloran.vault.runEviction()
  tooMuch.value = undefined
  await refreshCaptures()
})

/** Their folder opens then. */
export const copyCaptures = action(async () => {
  const { failed } = await velloran.vault.exportImages()
  return failed > 0 ? { ok: false, error: `${count(failed, 'picture')} could not be read and copied` } : undefined
})

/** Takes back in what such a folder holds, or other pictures. */
export const takeCopiesIn = action(async () => {
  const { failed, ...told } = await velloran.vault.importImages()
  await refreshCaptures()
  if ('error' in told && told.error) return { ok: false, error: told.error }
  return failed > 0 ? { ok: false, error: `${count(failed, 'picture')} could not be taken in` } : undefined
})

const bytesOf = (address: string) =>
  Uint8Array.from(atob(address.slice(address.indexOf(',') + 1)), one => one.charCodeAt(0))

const KINDS: Record<number, string> = { 255: 'jpeg', 137: 'png', 82: 'webp' }

/** A picture's bytes as an address, which is what the clipboard and the disk are given. */
export function addressOf(bytes: Uint8Array): Promise<string> {
  const reader = new FileReader()
  reader.readAsDataURL(new Blob([new Uint8Array(bytes)], { type: `image/${KINDS[bytes[0]!] ?? 'jpeg'}` }))
  return new Promise(resolve => (reader.onload = () => resolve(String(reader.result))))
}
