/** A project path as an argument of a command: one that begins with "-" must not be read as an option. */
export function pathArg(path: string): string {
  return path.startsWith('-') ? `./${path}` : path
}
