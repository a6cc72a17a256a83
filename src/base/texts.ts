/** Orders texts by their code units, which is the same on every machine. */
export function byText(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}

/** The first names of a list, and how many more there are: "a, b, c and 2 more". */
export function firstFew(names: readonly string[], most = 3): string {
  const more = names.length > most ? ` and ${names.length - most} more` : ''
  return names.slice(0, most).join(', ') + more
}

/**
 * The last line of a program's output that says something, without the engine's mark for errors, cut to `max` characters;
 * "" when there is none.
 */
export function lastLine(output: string, max = 300): string {
  const line = (output.trimEnd().split('\n').at(-1) ?? '').trim()
  return line.replace(/^\[Error\] /, '').slice(0, max)
}

// What is taken off the ends of paths and names. Each begins only where its row does: begun anew at every sign of it, the
// search for the end takes minutes in a long row, which anybody can write into a project.
export const SLASHES_AT_END = /(?<!\/)\/+$/
export const SLASHES_AROUND = /^\/+|(?<!\/)\/+$/g
/** Windows passes over them. */
export const DOTS_AT_END = /(?<![. ])[. ]+$/

/** Why something failed, from whatever it threw. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
