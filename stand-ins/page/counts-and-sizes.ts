/** "3 saves", "1 save", "12,408 files". */
export function count(many: number, word: string): string {
  return `${many.toLocaleString('en')} ${word}${many === 1 ? '' : 's'}`
}

/** "1.9 MB" */
export function size(bytes: number | undefined): string {
  if (bytes === undefined || bytes < 0) return ''
  if (bytes < 1000) return count(bytes, 'byte')
  // 1,900,000 has a logarithm of about 6.28, so step 2 and "1.9 MB". The cap keeps the index
  // within the list of units: beyond TB the number just grows.
  const step = Math.min(4, Math.floor(Math.log10(bytes) / 3))
  const amount = bytes / 1000 ** step
  return `${amount.toFixed(amount < 10 && step > 1 ? 1 : 0)} ${['', 'kB', 'MB', 'GB', 'TB'][step]}`
}
