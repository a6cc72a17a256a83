import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { action } from './button-action.ts'
import { keepOwnSettings } from './own-settings.ts'
import { settleLimit, taken, tooMuch } from './screen-picture.ts'

export type Capture = Awaited<ReturnType<typeof velloran.vault.capturesPaginate>>['items'][number]

const CAPTURES_MOST = 60
const SMALL = 160

/** The pictures and colours that this computer keeps, newest first. Not every system has such a library. */
export const captures = signal<Capture[]>([])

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
