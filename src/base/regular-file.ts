import { closeSync, constants, fstatSync, openSync, readFileSync } from 'node:fs'

/**
 * What a file holds that lies in somebody's project under a name we know. A pipe of that name throws: reading it would
 * hold this process up until somebody writes there.
 */
export function readRegularFile(path: string): Buffer {
  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    if (!fstatSync(file).isFile()) throw new Error(`${path} is not a file`)
    return readFileSync(file)
  } finally {
    closeSync(file)
  }
}
