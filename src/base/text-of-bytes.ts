/** What Windows' older letters have where Unicode has none. */
const OLDER = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'

/**
 * The text of a file that a person may have written with any editor or shell: PowerShell writes UTF-16, and adds lines in
 * Windows' older letters to whatever is there. Of a text that is cut, the last letter may be, too.
 */
export function textOfBytes(bytes: Uint8Array, isCut = false): string {
  const read = (letters: string, stream = isCut) =>
    new TextDecoder(letters, { ignoreBOM: true }).decode(bytes, { stream })
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return read('utf-16le', true).slice(1)
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return read('utf-16be', true).slice(1)
  const text = read('utf-8')
  if (!text.includes('\ufffd')) return text
  // Node.js leaves some of them as they are.
  const older = read('windows-1252').replace(/[\x80-\x9f]/g, letter => OLDER[letter.charCodeAt(0) - 0x80]!)
  return whereBroken(text, older)
}

/** The lines of a text, each that was read wrongly as the other reading has it. */
function whereBroken(text: string, other: string): string {
  const others = other.split('\n')
  // The mark of a letter read wrongly may also stand in the file itself.
  const isBroken = (line: string, at: number) => line.includes('\ufffd') && !others[at]!.includes('ï¿½')
  return text
    .split('\n')
    .map((line, at) => (isBroken(line, at) ? others[at] : line))
    .join('\n')
}
