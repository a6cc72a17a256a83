import { userName } from './user-name.ts'

export function isMailAddress(text: string): boolean {
  return /^[^\s@<>]+@[^\s@<>]+$/.test(text)
}

/** How the address of everybody ends who has an account of the cloud on this computer by their name there. */
export const HERE = '@localhost'

/** The address of this user there. Windows lets people have blanks in their names, and an address has none. */
export function addressHere(name = userName() ?? 'someone'): string {
  return name.replace(/[\s@<>]+/g, '.') + HERE
}
