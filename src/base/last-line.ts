/**
 * The last line of a program's output that says something, without the engine's mark for errors, cut to `max` characters;
 * "" when there is none.
 */
export function lastLine(output: string, max = 300): string {
  const line = (output.trimEnd().split('\n').at(-1) ?? '').trim()
  return line.replace(/^\[Error\] /, '').slice(0, max)
}
