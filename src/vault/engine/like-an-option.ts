/** Other people name files and links, too: what begins with "-" would reach the engine as an option. */
export function looksLikeOption(text: string): boolean {
  return text.startsWith('-')
}

/** A project path as an argument of a command. */
export function pathArg(path: string): string {
  return looksLikeOption(path) ? `./${path}` : path
}
