import { copyFileSync, statSync, truncateSync } from 'node:fs'

const LOG_MOST = 20 * 1024 * 1024

/**
 * Whether a log was so long that it begins anew: Velloran may run for months. What stood in it stays beside it, as in
 * `main-before.log`. It is the same file as before, so that a program which has it open writes on in it.
 */
export function beginLongLogAnew(path: string): boolean {
  if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) <= LOG_MOST) return false
  try {
    copyFileSync(path, path.replace(/\.log$/, '-before.log'))
  } catch {
    // A full disk needs the room more than anybody needs the old lines.
  }
  try {
    truncateSync(path)
    return true
  } catch {
    // Held by another program, it grows on.
    return false
  }
}
