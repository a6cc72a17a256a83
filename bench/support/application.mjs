import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { HOUSE } from './in-folder.mjs'

/** Starts the application for somebody whose home is this folder, in a browser that nobody sees. */
export function application(folder, env, words = []) {
  const all = {
    ...process.env,
    HOME: folder,
    XDG_DATA_HOME: folder,
    VELLORAN_UNSEEN: '1',
    VELLORAN_SERVICE_AUTOSTART: '0',
    ...env,
  }
  const program = join(HOUSE, 'bin', 'velloran.cjs')
  return spawn(process.execPath, [program, ...words], { env: all, stdio: 'ignore', detached: true })
}

/** Ends a process with all that it started, which would still write into its folder. */
export async function end({ pid }) {
  for (;;) {
    try {
      process.kill(-pid, 'SIGKILL')
    } catch {
      return
    }
    await wait(20)
  }
}
