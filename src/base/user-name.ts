import { userInfo } from 'node:os'

/** What the system calls this user; nothing where it lists none by that number, as in many containers. */
export function userName(): string | undefined {
  try {
    return userInfo().username || undefined
  } catch {
    return undefined
  }
}

/** How the address of everybody ends who has an account of the cloud on this computer by their name there. */
export const HERE = '@localhost'

/** The address of this user there. Windows lets people have blanks in their names, and an address has none. */
export function addressHere(name = userName() ?? 'someone'): string {
  return name.replace(/[\s@<>]+/g, '.') + HERE
}
