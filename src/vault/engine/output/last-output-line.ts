/** The last line that is output and no progress. */
export function lastOutputLine(out: string, most: number): string | undefined {
  return outputLines(out).at(-1)?.slice(0, most)
}

/** The lines that say something and are no progress. */
export function outputLines(out: string): string[] {
  const lines = out.split('\n').map(line => line.trim())
  return lines.filter(line => line !== '' && !line.startsWith('[Debug]'))
}
