export function isAddress(text: string): boolean {
  return /^[a-z0-9][a-z0-9-]{0,62}$/.test(text)
}

/** An address is a name with a tail of its own: "notes" of "notes-4f7k2m9x0c1d". */
export function nameOfAddress(address: string): string {
  return address.replace(/-[0-9a-z]{12}$/, '') || address
}
