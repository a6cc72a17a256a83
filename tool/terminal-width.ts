/** Letters that a terminal draws as wide as two: Chinese, Japanese and Korean ones, and emoji. */
const WIDE =
  /(?![\uff61-\uffdc])[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Emoji_Presentation}\u3000-\u303e\uff01-\uff60\uffe0-\uffe6]/u
/** What stands on or within the letter before; also the later parts of a Korean one, as macOS writes them. */
const WITHOUT_ROOM = /[\p{Mn}\p{Me}\p{Default_Ignorable_Code_Point}\u1160-\u11ff]/u

/** How many columns of a terminal a text takes. */
export function terminalWidth(text: string): number {
  // Most texts have none of these letters.
  if (!/[^\0-\u02ff]/.test(text)) return text.length
  let width = 0
  for (const letter of text) width += widthOf(letter)
  return width
}

const widthOf = (letter: string) => (WITHOUT_ROOM.test(letter) ? 0 : WIDE.test(letter) ? 2 : 1)

/** The beginning of a text that fits into so many columns; one that is cut ends with "…". */
export function fitted(text: string, columns: number): string {
  if (text.length * 2 <= columns || terminalWidth(text) <= columns) return text
  let left = columns - 1
  let start = ''
  for (const letter of text) {
    left -= widthOf(letter)
    if (left < 0) break
    start += letter
  }
  return `${start}…`
}

/** A text with blanks up to so many columns. */
export function padded(text: string, columns: number): string {
  return text + ' '.repeat(Math.max(0, columns - terminalWidth(text)))
}
