import { statfs } from 'node:fs/promises'

/** What this person may still write to the drive of a folder, or undefined where that can't be told. */
export async function freeBytes(folder: string): Promise<number | undefined> {
  try {
    const { bavail, bsize } = await statfs(folder)
    return bavail * bsize
  } catch {
    return undefined
  }
}
