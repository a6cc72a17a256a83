// Electron's program, looked for and started by a process of plain Node.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { constants } from 'node:os'
import { dirname, join } from 'node:path'
import { endTogether } from '../../base/end-together.ts'

/**
 * What this process had better run in; nothing where it does already, where the program was never fetched, or where another
 * host is wanted. The package isn't loaded for the answer: that would begin to fetch it.
 */
export function electronToRunIn(env = process.env): string | undefined {
  if (process.versions.electron || env.VELLORAN_DESKTOP === 'chromium' || env.VELLORAN_UNSEEN === '1') return undefined
  try {
    const folder = dirname(createRequire(import.meta.url).resolve('electron/package.json'))
    const own = env.ELECTRON_OVERRIDE_DIST_PATH
    const program = own
      ? join(own, NAMES[process.platform] ?? 'electron')
      : join(folder, 'dist', readFileSync(join(folder, 'path.txt'), 'utf8'))
    return existsSync(program) ? program : undefined
  } catch {
    return undefined
  }
}

const NAMES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Electron.app/Contents/MacOS/Electron',
  win32: 'electron.exe',
}

/** Who fails sooner has never shown a window: the machine may lack a library, or refuse the program its sandbox. */
const BEGUN_MS = 5000

/** Runs a script with this process's words in Electron; answers how that ended, and nothing when it could not begin. */
export async function runInElectron(program: string, script: string): Promise<number | undefined> {
  const { ELECTRON_RUN_AS_NODE: _, ...env } = process.env
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const running = spawn(program, [...asRoot, script, ...process.argv.slice(2)], { env, stdio: 'inherit' })
  let stopped = false
  endTogether(running, () => (stopped = true))
  const begin = performance.now()
  const [code, signal] = await once(running, 'exit').catch(() => [-1])
  const isBegun = code === 0 || `${code}` === env.VELLORAN_AGAIN || stopped || performance.now() - begin > BEGUN_MS
  return isBegun ? (code ?? 128 + constants.signals[signal as NodeJS.Signals]) : undefined
}
