// What is taken off the ends of paths and names. Each begins only where its row does: begun anew at every sign of it, the
// search for the end takes minutes in a long row, which anybody can write into a project.

export const SLASHES_AT_END = /(?<!\/)\/+$/
export const SLASHES_AROUND = /^\/+|(?<!\/)\/+$/g
/** Windows passes over them. */
export const DOTS_AT_END = /(?<![. ])[. ]+$/
