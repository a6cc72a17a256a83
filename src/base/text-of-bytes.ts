import { isUtf8 } from 'node:buffer'

/** What Windows' older letters have where Unicode has none. */
const OLDER = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'

/**
 * The text of a file that a person may have written with any editor or shell: PowerShell writes UTF-16, and adds lines in
 * Windows' older letters to whatever is there.
 */
export function textOfBytes(bytes: Buffer): string {
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return bytes.toString('utf16le', 2)
  if (first === 0xfe && second === 0xff)
    return Buffer.from(bytes.subarray(2, bytes.length & ~1))
      .swap16()
      .toString('utf16le')
  const text = bytes.toString()
  if (!text.includes('\ufffd')) return text
  const older = bytes.toString('latin1').replace(/[\x80-\x9f]/g, letter => OLDER[letter.charCodeAt(0) - 0x80]!)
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

/**
 * Whether bytes may be split into lines and written back: not too many, no zero byte, and valid UTF-8, since other
 * encodings would lose their accented letters on the way.
 */
export function isMergeableText(bytes: Uint8Array, most = 8 * 1024 * 1024): boolean {
  return bytes.length <= most && !bytes.includes(0) && isUtf8(bytes)
}
