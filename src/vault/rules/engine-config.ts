/**
 * The engine's `config.toml` names the vault that a copy belongs to. Whoever judges that address and whoever follows it
 * read it here, so that no text means two things to them.
 */

/** What some program or other takes for the end of a line, or shows as nothing, beside the ordinary line ends. */
const UNCLEAR = /[\u0000-\u0008\u000b-\u001f\u007f-\u009f\u2028\u2029\ufeff]/
const REMOTE_LINE = /^[ \t]*remote_url[ \t]*=[ \t]*"([^"\\]*)"[ \t]*(?:#.*)?$/

/** Every address that a configuration names as its remote, the one in force first; null when it can't be read for sure. */
export function remotesInConfig(text: string): string[] | null {
  const lines = text.split(/\r?\n/)
  if (lines.some(line => UNCLEAR.test(line))) return null
  const remotes = lines
    .filter(line => !/^[ \t]*#/.test(line) && unescaped(line).includes('remote_url'))
    .map(line => REMOTE_LINE.exec(line)?.[1]?.trim() ?? null)
  return remotes.includes(null) ? null : (remotes as string[])
}

function unescaped(line: string): string {
  return line.replace(/\\u([0-9a-f]{4})|\\U([0-9a-f]{8})/gi, (written, short?: string, long?: string) => {
    const code = Number.parseInt(short ?? long ?? '', 16)
    return code <= 0x10ffff ? String.fromCodePoint(code) : written
  })
}
