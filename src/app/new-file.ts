import { close, openSync, rmSync, writeFile } from 'node:fs'
import { join, parse } from 'node:path'
import { promisify } from 'node:util'

/** Writes a file under a name, or the first free one made of it: "name (1).md". Answers its path. */
export async function writeNewFile(
  folder: string,
  name: string,
  content: string | Uint8Array,
  opened: (path: string) => number | Promise<number> = newFile,
): Promise<string> {
  const { name: stem, ext } = parse(name)
  for (let n = 0; ; n++) {
    const path = join(folder, n === 0 ? name : `${stem} (${n})${ext}`)
    try {
      await writeWhole(path, await opened(path), content)
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

export const newFile = (path: string): number => openSync(path, 'wx')

/** On a full disk, half a file would be left. */
async function writeWhole(path: string, file: number, content: string | Uint8Array): Promise<void> {
  try {
    await promisify(writeFile)(file, content)
  } catch (error) {
    rmSync(path, { force: true })
    throw error
  } finally {
    await promisify(close)(file)
  }
}
