import { InvalidArgumentError } from 'commander'

/** Reads an option that is a count or a save's number, with or without its "#". */
export function wholeNumber(text: string): number {
  const number = Number(text.replace(/^#/, ''))
  if (Number.isSafeInteger(number) && number > 0) return number
  throw new InvalidArgumentError('give a whole number from 1.')
}
