/** The last line that is output and no progress. */
export function lastOutputLine(out: string, most: number): string | undefined {
  const lines = out.split('\n').map(line => line.trim())
  return lines.findLast(line => line !== '' && !line.startsWith('[Debug]'))?.slice(0, most)
}
