import { statSync } from 'node:fs'

/** The administrators of a Mac, to whom the folders of installed programs belong there. */
const MAC_ADMINS = 80

/**
 * Whether only this user, the system's own and the owner of a program that runs anyway can change what lies at a path,
 * so that nobody else may have put a program there. Windows tells nothing of it this way.
 */
export function isOnlyOurs(path: string, running?: string): boolean {
  const user = process.getuid?.()
  if (user === undefined) return true
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found || ![user, 0, running === undefined ? user : statSync(running).uid].includes(found.uid)) return false
  const isGroupOurs = found.uid === 0 || found.gid === process.getgid?.() || found.gid === MAC_ADMINS
  return (found.mode & 0o002) === 0 && (isGroupOurs || (found.mode & 0o020) === 0)
}
