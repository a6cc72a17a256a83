/** Reads an option that names several things: "a,b", or said more than once. */
export function listOption(text: string, before: string[] = []): string[] {
  const named = text.split(',').map(part => part.trim())
  return [...before, ...named.filter(Boolean)]
}
