import { InvalidArgumentError } from 'commander'

/** Reads an option that names several things: "a,b", or said more than once. */
export function listOption(text: string, before: string[] = []): string[] {
  const named = text.split(',').map(part => part.trim())
  return [...before, ...named.filter(Boolean)]
}

/** The same where no names would mean everything: a script whose variable is empty means nothing. */
export function someOption(text: string, before?: string[]): string[] {
  const named = listOption(text, before)
  if (named.length === 0) throw new InvalidArgumentError('it names nothing.')
  return named
}

/** Reads an option that is a count or a save's number, with or without its "#". */
export function wholeNumber(text: string): number {
  const number = Number(text.replace(/^#/, ''))
  if (Number.isSafeInteger(number) && number > 0) return number
  throw new InvalidArgumentError('give a whole number from 1.')
}
