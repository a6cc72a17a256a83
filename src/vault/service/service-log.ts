import { fstatSync, mkdirSync, openSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, posix } from 'node:path'
import { beginLongLogAnew } from '../../base/log-limit.ts'
import { plainLine } from '../../base/plain-text.ts'
import { vaultHost } from '../../install/vault-host.ts'

const NAME = 'engine-service.log'

/** Writes a line of the service. Its output goes to its log, unless somebody started it in a terminal. */
export function writeServiceLine(line: string): void {
  try {
    const output = fstatSync(process.stdout.fd)
    for (const log of [join(vaultHost().userDataDir(), NAME), macServiceLog(homedir())]) {
      const file = statSync(log, { throwIfNoEntry: false })
      if (file?.ino === output.ino && file.dev === output.dev) beginLongLogAnew(log)
    }
  } catch {
    // Not every output can be told from a file.
  }
  console.log(`${new Date().toISOString()} ${plainLine(line)}`)
}

/** The log for the output of a service that this process starts. */
export function openServiceLog(folder: string): { path: string; file: number } {
  mkdirSync(folder, { recursive: true })
  const path = join(folder, NAME)
  return { path, file: openSync(path, 'a', 0o600) }
}

/** That of a service which macOS starts. */
export function macServiceLog(home: string): string {
  return posix.join(home, 'Library/Logs/Velloran', NAME)
}
