import { closeSync, constants, fstatSync, openSync, readFileSync } from 'node:fs'

/** What a file holds that lies in somebody's project under a name we know. Anything else of that name throws. */
export function readRegularFile(path: string): Buffer {
  const file = openToRead(path)
  try {
    if (!fstatSync(file).isFile()) throw new Error(`${path} is not a file`)
    return readFileSync(file)
  } finally {
    closeSync(file)
  }
}

/** Opens what lies at a path, be it a pipe that nobody writes to: opening that otherwise waits for ever. */
export function openToRead(path: string): number {
  return openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
}
