const COUNTED = new Intl.Collator('en', { numeric: true })
const SORTED_MOST = 10_000

/** As people count: "Scan 2" before "Scan 10". Very many stay as they are, for the page stands still meanwhile. */
export function asCounted<T>(items: readonly T[], nameOf: (item: T) => string): T[] {
  if (items.length > SORTED_MOST) return [...items]
  return [...items].sort((a, b) => COUNTED.compare(nameOf(a), nameOf(b)))
}

/**
 * Whether a name has each of these words in it, be they large or small. Some systems store "é" as two signs, "e" and its
 * mark, and whoever types "e" may mean either letter.
 */
export function has(name: string, words: string): boolean {
  const plain = (text: string) => text.normalize().toLowerCase()
  const whole = plain(name)
  return plain(words)
    .split(/\s+/)
    .every(word => whole.includes(word) || withoutMarks(whole).includes(word))
}

const withoutMarks = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '')
