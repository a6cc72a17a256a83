import { userInfo } from 'node:os'

/** What the system calls this user; nothing where it lists none by that number, as in many containers. */
export function userName(): string | undefined {
  try {
    return userInfo().username || undefined
  } catch {
    return undefined
  }
}
