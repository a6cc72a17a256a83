import { type ChildProcess, spawn } from 'node:child_process'
import { join } from 'node:path'
import { expect } from 'vitest'
import { HOUSE, newPerson } from './person.ts'
import { tempFolder } from './temp-folder.ts'

const PROGRAM = join(HOUSE, 'bin', 'quarn')

/** How a command of the tool ended. */
export type Ran = { status: number | null; out: string; err: string }

/** Somebody at a terminal of their own, who has nothing but the tool. */
export type Terminal = {
  /** A folder of theirs, where they begin. */
  home: string
  /** Where the programs keep what they know of this person. */
  userData: string
  /** Runs a command there, or in a folder below it, and answers what it printed; fails the test when it fails. `input` is typed. */
  quarn(words: string, folder?: string, env?: Record<string, string>, input?: string): Promise<string>
  /** Runs a command that is to fail, and answers what it said. */
  refused(words: string, folder?: string, env?: Record<string, string>): Promise<string>
  /** Begins a command and leaves it running, in a process group of its own. */
  begin(words: string, folder?: string, env?: Record<string, string>): ChildProcess
}

/**
 * A new person, with what their shell has set, such as the `env` of an account. The words of a command are cut at
 * blanks; "quotes" hold some together.
 */
export function atTerminal(name: string, shell: Record<string, string> = {}): Terminal {
  const { env, userData } = newPerson(name)
  const own = { ...env, ...shell }
  const home = tempFolder(name)
  const begin = (words: string, folder = '.', env = {}, input?: string) => {
    const child = spawn(process.execPath, [PROGRAM, ...argumentsIn(words)], {
      cwd: join(home, folder),
      env: { ...process.env, ...own, ...env },
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      detached: true,
    })
    child.stdin?.end(input)
    return child
  }
  const run = async (words: string, folder?: string, env?: Record<string, string>, input?: string) =>
    ended(begin(words, folder, env, input))
  return {
    home,
    userData,
    begin,
    async quarn(words, folder, env, input) {
      const { status, out, err } = await run(words, folder, env, input)
      expect(status, `quarn ${words}\n${out}${err}`).toBe(0)
      return out
    },
    async refused(words, folder, env) {
      const { status, out, err } = await run(words, folder, env)
      expect([status, out], `quarn ${words}\n${err}`).toEqual([1, ''])
      return err
    },
  }
}

/** Kills a command and everything it started, as a power cut would. */
export function killAll({ pid }: ChildProcess): void {
  try {
    process.kill(-pid!, 'SIGKILL')
  } catch {
    // It had ended.
  }
}

export function ended(running: ChildProcess): Promise<Ran> {
  const said = { out: '', err: '' }
  running.stdout!.on('data', chunk => (said.out += chunk))
  running.stderr!.on('data', chunk => (said.err += chunk))
  return new Promise(resolve => running.on('close', status => resolve({ status, ...said })))
}

function argumentsIn(words: string): string[] {
  return [...words.matchAll(/"([^"]*)"|\S+/g)].map(match => match[1] ?? match[0])
}
