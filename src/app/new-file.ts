import { writeFile } from 'node:fs/promises'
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
      await writeFile(path, content, { flag: 'wx' })
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
