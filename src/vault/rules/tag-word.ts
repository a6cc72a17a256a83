/** A tag word as it is stored and asked for: in lower case, with single blanks between its parts. */
export function normalTag(word: unknown): string {
  return String(word ?? '')
    .normalize('NFC')
    .trim()
    .toLowerCase()
    .replace(/\s+/g, ' ')
}

/** The words of one text or several, each of them one word or some between commas. */
export function tagList(value: unknown): string[] {
  const texts = value === undefined || value === null ? [] : [value].flat()
  const words = texts.flatMap(text => String(text).split(',')).map(normalTag)
  return [...new Set(words)].filter(word => word !== '')
}
