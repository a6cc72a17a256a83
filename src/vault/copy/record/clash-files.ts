import { SUPERPOSED_FILE, VERSIONS_DIR } from './superposition-record.ts'

/**
 * Whether a file tells of the project's open clashes. Taken from an earlier save, it would settle clashes that are open,
 * or open settled ones again, without anybody's saying so.
 */
export function tellsOfClashes(path: string): boolean {
  return path === SUPERPOSED_FILE || path.startsWith(`${VERSIONS_DIR}/`)
}
