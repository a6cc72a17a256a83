/** What a person reads before something that nobody may do without them. */
export type Question = {
  text: string
  detail: string
  /** On the button that allows it. */
  yes: string
  /** On the other button, which Escape, Return and closing the box stand for; "Cancel" by default. */
  no?: string
  title?: string
  /** It warns of nothing: Velloran itself came up with it. */
  calm?: true
}

/** So many rows of so many letters somebody sees in a box above its buttons. */
const ROWS = 50
const LETTERS = 80
const TAB = ' '.repeat(8)

/**
 * Whether all of it is seen. Whoever wrote a part of it, such as a command, may have filled the screen before what counts:
 * nobody allows what they did not see.
 */
export function isSeenWhole({ text, detail }: Question): boolean {
  return inRows(`${text}\n\n${detail}`, ROWS).isWhole
}

/** What is seen of a text in so many rows. */
export function inRows(text: string, rows: number): { seen: string; isWhole: boolean } {
  let seen = ''
  let left = rows
  // The last two are line ends to a box alone.
  for (const line of text.replaceAll('\t', TAB).split(/(?<=[\n\u2028\u2029])/)) {
    if (line.length > left * LETTERS) return { seen: seen + line.slice(0, left * LETTERS), isWhole: false }
    seen += line
    left -= Math.ceil(line.length / LETTERS)
  }
  return { seen, isWhole: true }
}
