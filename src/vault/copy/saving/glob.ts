/** An expression that matches a whole project path; nothing when the pattern is none. */
export function globRegex(_pattern: string): RegExp | undefined {
  throw new Error('not built')
}
