/** The unsaved files at which a move stopped, as far as the engine names them; undefined when it stopped at none. */
export function editsInTheWay(out: string): string[] | undefined {
  if (!/Local modifications prevent synchronization|File has local changes/i.test(out)) return undefined
  const named = out.matchAll(/File has local changes:[ \t]*(.+?)(?: \([^(\n]*)?$/gim)
  return [...new Set([...named].map(match => match[1]!.trim()))]
}
