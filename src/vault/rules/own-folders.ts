/** The copy's own folder of the engine and the command-line tool. */
export const QUARN_DIR = '.quarn'
/** The engine's second own folder. */
export const KELM_DIR = '.kelm'
/** Always kept out where the system tests paths itself. */
export const KELM_OWN: readonly string[] = [`${QUARN_DIR}/`, `${KELM_DIR}/`]

/** Notes of what processes have in hand in a copy. */
export const IN_HAND = `${QUARN_DIR}/velloran-in-hand`

/** The committed record of the clashes kept side by side in a project. */
export const SUPERPOSED_FILE = '.velloran/superposed'
/** The committed folder of the versions set aside. */
export const VERSIONS_DIR = '.velloran/versions'

/**
 * Whether a file tells of the project's open clashes. Taken from an earlier save, it would settle clashes that are open,
 * or open settled ones again, without anybody's saying so.
 */
export function tellsOfClashes(path: string): boolean {
  return path === SUPERPOSED_FILE || path.startsWith(`${VERSIONS_DIR}/`)
}
