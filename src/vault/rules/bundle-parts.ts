import { type FileHandle, open, stat } from 'node:fs/promises'

/** Writes one stream into a file, or across numbered part files of a given size. */
export class PartWriter {
  readonly files: string[] = []
  private file: FileHandle | undefined
  private inPart = 0

  constructor(
    private readonly out: string,
    private readonly split?: number,
  ) {}

  async write(bytes: Buffer): Promise<void> {
    for (let left = bytes; left.length > 0; ) {
      if (!this.file || this.inPart === this.split) await this.open()
      const fits = left.subarray(0, this.split === undefined ? left.length : this.split - this.inPart)
      await this.file?.writeFile(fits)
      this.inPart += fits.length
      left = left.subarray(fits.length)
    }
  }

  private async open(): Promise<void> {
    await this.close()
    const path = this.split === undefined ? this.out : `${this.out}.${this.files.length + 1}`
    this.file = await open(path, 'w')
    this.files.push(path)
    this.inPart = 0
  }

  async close(): Promise<void> {
    const file = this.file
    this.file = undefined
    // A bundle may be all that is left of a project.
    await file?.sync()
    await file?.close()
  }
}

/** Reads one stream across its part files. */
export class PartReader {
  private file: FileHandle | undefined
  private opened = 0

  constructor(readonly parts: readonly string[]) {}

  /** Fills the buffer, moving on through the parts. */
  async read(into: Buffer): Promise<Buffer> {
    for (let filled = 0; filled < into.length; ) {
      const bytesRead = this.file ? (await this.file.read(into, filled, into.length - filled)).bytesRead : 0
      filled += bytesRead
      if (bytesRead === 0 && !(await this.next())) {
        throw new Error('the bundle ends early: a part is missing or cut short')
      }
    }
    return into
  }

  private async next(): Promise<boolean> {
    await this.close()
    const part = this.parts[this.opened]
    if (part === undefined) return false
    this.file = await open(part)
    this.opened++
    return true
  }

  async close(): Promise<void> {
    const file = this.file
    this.file = undefined
    await file?.close()
  }
}

/** The files of a bundle in their order: the path itself when it is a file, else its numbered parts. */
export async function bundleParts(path: string): Promise<string[]> {
  if (await isFile(path)) return [path]
  const parts: string[] = []
  while (await isFile(`${path}.${parts.length + 1}`)) parts.push(`${path}.${parts.length + 1}`)
  return parts
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    found => found.isFile(),
    () => false,
  )
}
