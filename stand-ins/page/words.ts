/**
 * Whether a name has these letters in it, be they large or small. Some systems store "é" as two signs, "e" and its mark, and
 * whoever types "e" may mean either letter.
 */
export function has(name: string, letters: string): boolean {
  const plain = (text: string) => text.normalize().toLowerCase()
  const [whole, sought] = [plain(name), plain(letters.trim())]
  return whole.includes(sought) || withoutMarks(whole).includes(sought)
}

const withoutMarks = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '')

/** What somebody wrote, for a line of ours: between these two signs, Arabic and Hebrew keep their order. */
export const inOwnOrder = (written: string): string => written && `\u2068${written}\u2069`

/** "3 saves", "1 save", "12,408 files". */
export function count(many: number, word: string): string {
  return `${many.toLocaleString('en')} ${word}${many === 1 ? '' : 's'}`
}

/** "1.9 MB" */
export function size(bytes: number | undefined): string {
  if (bytes === undefined || bytes < 0) return ''
  if (bytes < 1000) return count(bytes, 'byte')
  const step = Math.min(4, Math.floor(Math.log10(bytes) / 3))
  const amount = bytes / 1000 ** step
  return `${amount.toFixed(amount < 10 && step > 1 ? 1 : 0)} ${['', 'kB', 'MB', 'GB', 'TB'][step]}`
}

export const capital = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)

/** "Ben", "Ben and Iva", "Ben, Iva and Tom", "5 people" */
export function listed(names: string[], most = 3): string {
  const all = [...new Set(names)]
  if (all.length > most) return `${all.length} people`
  return all.length < 2 ? (all[0] ?? '') : `${all.slice(0, -1).join(', ')} and ${all.at(-1)}`
}
