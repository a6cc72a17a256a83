/** The first names of a list, and how many more there are: "a, b, c and 2 more". */
export function firstFew(names: readonly string[], most = 3): string {
  const more = names.length > most ? ` and ${names.length - most} more` : ''
  return names.slice(0, most).join(', ') + more
}
