/** The copy's own folder of the engine and the command-line tool. */
export const QUARN_DIR = '.quarn'
/** The engine's second own folder. */
export const KELM_DIR = '.kelm'
/** Always kept out where the system tests paths itself. */
export const KELM_OWN: readonly string[] = [`${QUARN_DIR}/`, `${KELM_DIR}/`]
