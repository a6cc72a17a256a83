import { textOfBytes } from '../../../src/base/text-of-bytes.ts'
import { velloran } from '../bridge.ts'
import { isDrawn, isPdf, isPicture, isPlayed } from '../file-kinds.ts'
import { onDisk } from '../paths.ts'
import { project } from './place.ts'

/** A file as a save holds it, or without one as it lies on this computer. */
export type Version = { path: string; save?: string }

export type Content =
  | { kind: 'picture'; src: string; place: string }
  | { kind: 'film'; src: string; place: string }
  | { kind: 'pdf'; src: string; place: string }
  | { kind: 'text'; text: string; place: string }
  /** Something that only its own program shows. */
  | { kind: 'other'; src?: string; place: string }

/** Why a version can't be read of which the save has none. */
export const NOT_THERE = 'not in that version'

const PICTURE_MOST = 50_000_000
const PDF_MOST = 200_000_000
/** How many bytes a text may have to be shown and compared. */
const TEXT_MOST = 5_000_000
const FIRST_BYTES = 4096
const PICTURE_SIDE = 1536

/** Those on their way. Velloran removes old ones: where they lay is asked anew each time. */
const places = new Map<string, Promise<string>>()
const weights = new Map<string, number>()

/** Where a version can be read. Older ones are first laid beside the project, which takes a moment. */
function placeOf({ path, save }: Version): Promise<string> {
  const root = project.peek()!
  if (save === undefined) return Promise.resolve(onDisk(root, path))
  const key = `${root}\n${save}\n${path}`
  const known = places.get(key)
  if (known) return known
  const asked = velloran.vaultFileAt(root, path, save).then(answer => {
    if (answer.ok) return answer.path
    throw new Error(answer.error)
  })
  places.set(key, asked)
  const forget = () => places.delete(key)
  asked.then(forget, forget)
  return asked
}

/** Where a version can be read for a small look at it; nothing for an older one so large that it is not fetched for that. */
export async function placeForLook(version: Version): Promise<string | undefined> {
  const most = isPicture(version.path) ? PICTURE_MOST : TEXT_MOST
  return version.save !== undefined && ((await weightOf(version)) ?? 0) > most ? undefined : placeOf(version)
}

/** How many bytes a version has; an older one stays where it is. */
export async function weightOf({ path, save }: Version): Promise<number | undefined> {
  const root = project.peek()!
  if (save === undefined) return (await velloran.statFile(onDisk(root, path)))?.size
  const key = `${root}\n${save}\n${path}`
  if (!weights.has(key)) {
    const answer = await velloran.vaultFileSizeAt(root, path, save)
    if (!answer.ok) return undefined
    weights.set(key, answer.size)
  }
  return weights.get(key)
}

/** So many bytes are compared for a button that may be of no use. */
const COMPARED_MOST = 20_000_000

/** Whether two versions are the same, byte for byte; of large ones nobody waits to know. */
export async function areSame(one: Version, other: Version): Promise<boolean> {
  const [size, otherSize] = await Promise.all([weightOf(one), weightOf(other)])
  if (size === undefined || size !== otherSize || size > COMPARED_MOST) return false
  const read = async (version: Version) => new Uint8Array(await velloran.readFileRange(await placeOf(version), 0, size))
  const [bytes, others] = await Promise.all([read(one), read(other)])
  return bytes.length === others.length && bytes.every((byte, at) => byte === others[at])
}

export async function contentOf(version: Version): Promise<Content> {
  const place = await placeOf(version)
  if (isPicture(version.path)) {
    const address = isDrawn(version.path) ? await addressOf(place, version) : null
    const src = address && (await isWhole(address)) ? address : await velloran.getThumbnail(place, PICTURE_SIDE)
    if (src) return { kind: 'picture', src, place }
  }
  const pdf = (await isShownPdf(place)) && (await addressOf(place, version))
  if (pdf) return { kind: 'pdf', src: pdf, place }
  const film = isPlayed(version.path) && (await addressOf(place, version))
  if (film) return { kind: 'film', src: film, place }
  const text = await textAt(place)
  if (text !== undefined) return { kind: 'text', text, place }
  const src = await velloran.getShellThumbnail(place, 512)
  return { kind: 'other', place, ...(src && { src }) }
}

/** Whether it is a PDF that the page can draw: it reads the whole file for that. */
export async function isShownPdf(place: string): Promise<boolean> {
  return isPdf(place) && ((await velloran.statFile(place))?.size ?? PDF_MOST) < PDF_MOST
}

/** The address changes with the file on the disk: the browser would go on showing the old picture. */
async function addressOf(place: string, { save }: Version): Promise<string | null> {
  const address = await velloran.mediaUrl(place)
  return address && save === undefined ? `${address}?${Date.now()}` : address
}

/** Whether the browser can draw a picture. Of a broken one, Velloran shows what is left. */
function isWhole(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const picture = new Image()
    picture.onload = () => resolve(true)
    picture.onerror = () => resolve(false)
    picture.src = address
  })
}

/** The text of a file; nothing for one that is no text, or too long to compare. */
export async function textAt(place: string): Promise<string | undefined> {
  const found = await velloran.statFile(place)
  if (!found || found.size > TEXT_MOST || (await beginningOf(place)) === undefined) return undefined
  return readText(place, TEXT_MOST)
}

/** How a text begins; nothing for a file that is none. */
export async function beginningOf(place: string): Promise<string | undefined> {
  const text = await readText(place, FIRST_BYTES)
  return text.includes('\0') ? undefined : text
}

async function readText(place: string, most: number): Promise<string> {
  const bytes = new Uint8Array(await velloran.readFileRange(place, 0, most))
  return textOfBytes(bytes, bytes.length === most).replace(/^\ufeff/, '')
}
