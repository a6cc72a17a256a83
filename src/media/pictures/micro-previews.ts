import { appendFile, mkdir, readFile, rename, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { addressBytes, pictureAddress } from '../../base/data-address.ts'
import { fieldsOf } from '../../base/json-of.ts'
import { pathKey } from '../../install/path-key.ts'
import { imageOp } from './decoder-queue.ts'
import { thumbCacheFolder } from './thumb-cache.ts'

const MICRO_MAX = 20_000
const FLUSH_MS = 1500
const LINES_AT_ONCE = 2000

/** A tiny picture `d` of a file as it was at `m`, with the sides of the whole picture as it is shown. */
export type MicroThumb = { m: number; w: number; h: number; d: string }

/** By path; the one stored longest ago stands first. */
const store = new Map<string, MicroThumb>()
const inTheMaking = new Set<string>()
let loading: Promise<void> | undefined
let unwritten: string[] = []
let flush: NodeJS.Timeout | undefined

/** The tiny pictures of files, for each that has one. What changed since keeps its old one until it is shown again. */
export async function microPreviews(paths: string[]): Promise<(Omit<MicroThumb, 'm'> | null)[]> {
  await ensureMicrosLoaded()
  return paths.map(path => {
    const found = store.get(pathKey(path))
    return found ? { d: found.d, w: found.w, h: found.h } : null
  })
}

/** Keeps one that the page made. */
export async function keepMicro(path: string, picture: string, width: number, height: number): Promise<boolean> {
  const found = await stat(path).catch(() => undefined)
  if (!found || !Number.isFinite(width) || !Number.isFinite(height)) return false
  await ensureMicrosLoaded()
  putMicro(pathKey(path), { m: found.mtimeMs, w: Math.round(width), h: Math.round(height), d: picture })
  return true
}

/** Makes one from a file's thumbnail, unless there is one of the file as it is. */
export async function ensureMicro(path: string, mtimeMs: number, thumbnail: string): Promise<void> {
  const key = pathKey(path)
  await ensureMicrosLoaded()
  if (store.get(key)?.m === mtimeMs || inTheMaking.has(key)) return
  inTheMaking.add(key)
  const about = { file: path, mtimeMs }
  const [whole, micro] = await Promise.all([
    imageOp('meta', { file: path }, about),
    imageOp('micro', { src: addressBytes(thumbnail) }, about),
  ])
  inTheMaking.delete(key)
  if (!whole || !micro) return
  const { w, h } = orientedSize(whole)
  if (w > 0 && h > 0) putMicro(key, { m: mtimeMs, w, h, d: pictureAddress('webp', micro) })
}

/** Cameras store a picture as it fell on the sensor, and note which side was up. */
function orientedSize({ width = 0, height = 0, orientation = 1 }): { w: number; h: number } {
  return orientation >= 5 ? { w: height, h: width } : { w: width, h: height }
}

function putMicro(key: string, preview: MicroThumb): void {
  hold(key, preview)
  unwritten.push(lineOf(key, preview))
  flush ??= setTimeout(() => void writeNew(), FLUSH_MS).unref()
}

function hold(key: string, preview: MicroThumb): void {
  store.delete(key)
  store.set(key, preview)
  if (store.size > MICRO_MAX) store.delete(store.keys().next().value!)
}

const lineOf = (k: string, { m, w, h, d }: MicroThumb) => `${JSON.stringify({ k, m, w, h, d })}\n`

async function writeNew(): Promise<void> {
  const lines = unwritten
  unwritten = []
  flush = undefined
  try {
    await mkdir(thumbCacheFolder(), { recursive: true })
    await appendFile(microFile(), lines.join(''))
  } catch {
    // They are made again with the next thumbnails.
  }
}

const microFile = () => join(thumbCacheFolder(), 'micro-v1.jsonl')

function ensureMicrosLoaded(): Promise<void> {
  loading ??= load()
  return loading
}

async function load(): Promise<void> {
  const text = await readFile(microFile(), 'utf8').catch(() => '')
  const lines = text.split('\n').filter(Boolean)
  for (let at = 0; at < lines.length; at += LINES_AT_ONCE) {
    for (const line of lines.slice(at, at + LINES_AT_ONCE)) {
      const { k, m, w, h, d } = fieldsOf(line)
      if (typeof k === 'string' && typeof d === 'string') hold(k, { m, w, h, d } as MicroThumb)
    }
    // A long file must not hold up the window.
    await setImmediate()
  }
  if (lines.length > 2 * store.size + 1000) await compact().catch(() => {})
}

async function compact(): Promise<void> {
  const lines = [...store].map(([key, preview]) => lineOf(key, preview))
  await writeFile(`${microFile()}.tmp`, lines.join(''))
  await rename(`${microFile()}.tmp`, microFile())
}

export function resetForTests(): void {
  clearTimeout(flush)
  flush = loading = undefined
  unwritten = []
  store.clear()
}
