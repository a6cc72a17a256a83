/** The engine's error text as one line for a person. */
export function scrubKelm(_text: string): string {
  throw new Error('being written')
}
