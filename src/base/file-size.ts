import { statSync } from 'node:fs'

/** Nothing for a file that cannot be examined, such as one deleted meanwhile. */
export function fileSize(path: string): number {
  try {
    return statSync(path).size
  } catch {
    return 0
  }
}
