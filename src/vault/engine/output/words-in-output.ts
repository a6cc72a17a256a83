/** What an output tells, by a table of the engine's words: a field for each of its lines. */
export function told<Words extends Record<string, RegExp>>(out: string, words: Words) {
  const tells = Object.entries(words).map(([meaning, said]) => [meaning, said.test(out)])
  return Object.fromEntries(tells) as { [Meaning in keyof Words]: boolean }
}
