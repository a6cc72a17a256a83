/**
 * An archive that is never built: its length is known from the sizes of the files, and each part makes its bytes when
 * they are asked for. A download can so begin anywhere, and costs no room on the disk.
 */
export type Archive = { total: number; parts: ArchivePart[] }
export type ArchivePart = { size: number; read(start: number, end: number): Iterable<Buffer> }

export type ArchivedFile = {
  path: string
  size: number
  executable?: true
  read(start: number, end: number): Buffer
}

export function modeOf({ executable }: ArchivedFile): number {
  return executable ? 0o755 : 0o644
}

/** The store keeps large content in parts of this size, and reads each of them whole. */
const CHUNK = 4 * 1024 * 1024

export function archiveOf(parts: ArchivePart[]): Archive {
  return { total: parts.reduce((sum, part) => sum + part.size, 0), parts }
}

/** The archive's bytes from a place on. */
export function* archiveFrom({ parts }: Archive, from: number): Generator<Buffer> {
  let at = 0
  for (const part of parts) {
    if (at + part.size > from) yield* part.read(Math.max(0, from - at), part.size)
    at += part.size
  }
}

/** A part of known length whose bytes are made when they are first read. */
export function madePart(size: number, make: () => Buffer): ArchivePart {
  return { size, read: (start, end) => [make().subarray(start, end)] }
}

export function filePart(file: ArchivedFile): ArchivePart {
  return {
    size: file.size,
    *read(start, end) {
      for (let at = start; at < end; at += CHUNK) yield file.read(at, Math.min(at + CHUNK, end))
    },
  }
}
