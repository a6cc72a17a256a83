import { constants } from 'node:fs'
import { type FileHandle, open, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { holdsOwnSecret } from '../install/files-with-tokens.ts'

/** No page needs more at once; the bytes wait in memory until it has taken them. */
const RANGE_MOST = 256 * 1024 * 1024

export function readFileText(path: string): Promise<string> {
  return withFile(path, file => file.readFile('utf8'))
}

export function readFileBase64(path: string): Promise<string> {
  return withFile(path, file => file.readFile('base64'))
}

/** The bytes from `start` on, fewer than `length` at the end of the file. */
export function readFileRange(path: string, start: number, length: number): Promise<Uint8Array> {
  return withFile(path, async file => {
    if (length > RANGE_MOST) throw new Error(`at most ${RANGE_MOST} bytes are read at once`)
    const left = (await file.stat()).size - start
    const buffer = Buffer.alloc(Math.max(0, Math.min(length, left)))
    const { bytesRead } = await file.read(buffer, 0, buffer.length, start)
    return buffer.subarray(0, bytesRead)
  })
}

export async function statFile(path: string): Promise<{ size: number; isDir: boolean } | null> {
  const found = await stat(path).catch(() => null)
  return found && { size: found.size, isDir: found.isDirectory() }
}

/** Anything but a file is refused: a pipe that nobody writes to would be waited for without end. */
async function withFile<Answer>(asked: string, read: (file: FileHandle) => Promise<Answer>): Promise<Answer> {
  // What is judged is what is read: to the system, `..` behind a link leads elsewhere.
  const path = resolve(asked)
  if (holdsOwnSecret(path)) throw new Error("refused: that is the app's own file, the main process's alone")
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    if (!(await file.stat()).isFile()) throw new Error(`${path} is not a file`)
    return await read(file)
  } finally {
    await file.close()
  }
}
