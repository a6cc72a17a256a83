/** What the person typed after the tool's name. Login entries and hooks put "share" first; messages leave it out. */
export function wordsAsked(): string[] {
  const words = process.argv.slice(2)
  return words[0] === 'share' ? words.slice(1) : words
}
