/** Compares texts by their base letters: case and accents do not count. */
export const byLetters = new Intl.Collator(undefined, { sensitivity: 'base' }).compare
