import { open, rm } from 'node:fs/promises'
import { join, parse } from 'node:path'

/** Writes a file under a name, or the first free one made of it: "name (1).md". Answers its path. */
export async function writeNewFile(
  folder: string,
  name: string,
  content: string | Uint8Array,
  mayWrite: (path: string) => Promise<void> = async () => {},
): Promise<string> {
  const { name: stem, ext } = parse(name)
  for (let n = 0; ; n++) {
    const path = join(folder, n === 0 ? name : `${stem} (${n})${ext}`)
    try {
      await mayWrite(path)
      await writeWhole(path, content)
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

/** On a full disk, half a file would be left. */
async function writeWhole(path: string, content: string | Uint8Array): Promise<void> {
  const file = await open(path, 'wx')
  try {
    await file.writeFile(content)
  } catch (error) {
    await rm(path, { force: true })
    throw error
  } finally {
    await file.close()
  }
}
