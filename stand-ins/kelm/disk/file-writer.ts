import { closeSync, fstatSync, mkdirSync, openSync, writeSync } from 'node:fs'
import { dirname } from 'node:path'
import { parentPort } from 'node:worker_threads'
import { unpack } from '../../store/packing.ts'

/** New files below a folder, each with where its bytes lie among all of them, packed as they travelled. */
export type Parcel = { folder: string; bytes: Uint8Array<ArrayBuffer>; files: ParcelFile[] }
export type ParcelFile = [path: string, start: number, end: number, unpacked: number | null, executable: boolean]
/** The size and both times of each file, one after the other; nothing when one of them could not be written. */
export type Written = Float64Array<ArrayBuffer> | undefined

// This is the program of a thread of its own: a copy with very many small files is written by several at once.
const made = new Set<string>()
parentPort?.on('message', (parcel: Parcel) => parentPort?.postMessage(writeParcel(parcel)))

function writeParcel({ folder, bytes, files }: Parcel): Written {
  const written = new Float64Array(files.length * 3)
  try {
    for (const [at, [path, start, end, size, executable]] of files.entries()) {
      const target = `${folder}/${path}`
      const above = dirname(target)
      if (!made.has(above)) mkdirSync(above, { recursive: true })
      made.add(above)
      const whole = unpack({ bytes: Buffer.from(bytes.buffer, start, end - start), size }, size ?? 0)
      const { size: length, mtimeMs, ctimeMs } = writeNew(target, whole, executable ? 0o777 : 0o666)
      written.set([length, mtimeMs, ctimeMs], at * 3)
    }
    return written
  } catch {
    return undefined
  }
}

function writeNew(path: string, bytes: Buffer, mode: number) {
  const file = openSync(path, 'wx', mode)
  try {
    for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at)
    return fstatSync(file)
  } finally {
    closeSync(file)
  }
}
