/** The last line of a program's output that says something, cut to `max` characters; "" when there is none. */
export function lastLine(output: string, max = 300): string {
  return (output.trimEnd().split('\n').at(-1) ?? '').trim().slice(0, max)
}
