/** Bytes free to this user on the drive that holds a path, or null when that cannot be told. */
export async function freeBytesFor(_path: string): Promise<number | null> {
  throw new Error('being written')
}

/** The path itself, or the nearest folder above it that exists. */
export function freeSpacePathFor(path: string): string {
  return path
}
