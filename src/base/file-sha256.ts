import { createHash } from 'node:crypto'
import { closeSync, createReadStream, fstatSync, readSync, type Stats, statSync } from 'node:fs'
import { openToRead } from './files-and-folders.ts'

const PIECE = 1024 * 1024

/** The hex SHA-256 of a file's bytes, or null when it cannot be read. */
export function fileSha256(path: string): string | null {
  let file: number | undefined
  try {
    file = openToRead(path)
    if (!fstatSync(file).isFile()) return null
    const hash = createHash('sha256')
    // Clashes come by the hundred, and most files are small.
    const piece = Buffer.allocUnsafe(Math.min(Math.max(fstatSync(file).size, 1), PIECE))
    for (let read = readSync(file, piece); read > 0; read = readSync(file, piece)) hash.update(piece.subarray(0, read))
    return hash.digest('hex')
  } catch {
    return null
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** The same while other things go on; fails for what can't be read. */
export async function sha256OfLarge(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of createReadStream(path)) hash.update(piece)
  return hash.digest('hex')
}

/** Whether two files hold the same bytes; one that cannot be read equals nothing. */
export function sameBytes(a: string, b: string): boolean {
  const [first, second] = [a, b].map(lookAt)
  if (!first?.isFile() || !second?.isFile() || first.size !== second.size) return false
  const digest = fileSha256(a)
  return digest !== null && digest === fileSha256(b)
}

function lookAt(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}
