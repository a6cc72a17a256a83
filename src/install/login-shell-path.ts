import { type ChildProcess, spawn } from 'node:child_process'

/** Set in the shell that is asked, so that a start file which starts Velloran does not begin this anew. */
const PROBE = 'VELLORAN_LOGIN_PATH_PROBE'
const START = '__VELLORAN_PATH_START__'
const END = '__VELLORAN_PATH_END__'
const ASK = `printf '%s%s%s' '${START}' "$PATH" '${END}'`
const ANSWER_MS = 4000
const LAST_WORDS_MS = 100
const OUTPUT_MOST = 256 * 1024
/** Where programs lie on every Mac that has any. */
const MAC_FLOOR = ['/opt/homebrew/bin', '/opt/homebrew/sbin', '/usr/local/bin']

type AdoptedPath = { before: string; after: string; fromShell: boolean }

/**
 * A program started from the desktop lacks the search path that the person's shell sets up. What is known without the
 * shell is set at once; the shell's own is added when it has answered. Nothing on Windows.
 */
export async function adoptLoginPathInBackground(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  ask: (shell: string) => Promise<string | null> = askLoginShellAsync,
): Promise<AdoptedPath | null> {
  if (platform === 'win32' || env[PROBE] === '1') return null
  const before = env.PATH ?? ''
  env.PATH = mergedPath({ current: before, fromShell: null, platform })
  const shell = env.SHELL || (platform === 'darwin' ? '/bin/zsh' : '/bin/sh')
  const fromShell = await ask(shell).catch(() => null)
  env.PATH = mergedPath({ current: before, fromShell, platform })
  return { before, after: env.PATH, fromShell: fromShell !== null }
}

export function mergedPath(of: { current: string; fromShell: string | null; platform: NodeJS.Platform }): string {
  const { current, fromShell, platform } = of
  if (platform === 'win32') return current
  const [now, asked] = [current, fromShell ?? ''].map(path => path.split(':'))
  const isMac = platform === 'darwin'
  const all = isMac ? [...(fromShell ? asked! : MAC_FLOOR), ...now!, ...MAC_FLOOR] : [...now!, ...asked!]
  return [...new Set(all.filter(Boolean))].join(':')
}

/** The search path of an interactive login shell, or null. Whatever its start files leave running ends with it. */
export function askLoginShellAsync(shell: string, mostMs = ANSWER_MS): Promise<string | null> {
  return new Promise(resolve => {
    let output = ''
    const child = spawn(shell, ['-ilc', ASK], {
      detached: true,
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, [PROBE]: '1' },
    })
    const finish = () => {
      clearTimeout(timer)
      child.removeAllListeners('exit').removeAllListeners('close')
      killGroup(child)
      child.stdout.destroy()
      resolve(pathFromShellOutput(output))
    }
    let timer = setTimeout(finish, mostMs)
    child.stdout.setEncoding('utf8').on('data', text => {
      output = (output + text).slice(-OUTPUT_MOST)
      if (output.includes(END)) finish()
    })
    child.on('error', finish).on('close', finish)
    // What it left running may hold the output open; what it said itself is read by then.
    child.on('exit', () => {
      clearTimeout(timer)
      timer = setTimeout(finish, LAST_WORDS_MS)
    })
  })
}

/** What stands between the last marks; start files may print anything around them. */
export function pathFromShellOutput(output: string): string | null {
  const start = output.lastIndexOf(START)
  const end = output.lastIndexOf(END)
  if (start < 0 || end < start) return null
  const path = output.slice(start + START.length, end).trim()
  return path.includes('/') ? path : null
}

function killGroup(child: ChildProcess): void {
  if (child.pid === undefined) return
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    child.kill('SIGKILL')
  }
}
