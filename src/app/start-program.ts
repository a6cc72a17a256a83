import { type SpawnOptions, spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { systemProgram } from '../base/run-program.ts'
import type { Facts } from '../desktop/desktop.ts'

/**
 * Starts a program that lives on by itself. Rejects when there is no such program. It starts at home, since Windows looks
 * for programs in the current folder first, which may be a project's, and deletes none in which a program stands.
 */
export function startProgram(program: string, args: string[], options: SpawnOptions = {}): Promise<void> {
  return new Promise((started, failed) => {
    const child = spawn(program, args, { cwd: homedir(), detached: true, stdio: 'ignore', ...options })
    child.once('spawn', started).once('error', failed)
    child.unref()
  })
}

type Known = Pick<Facts, 'program' | 'programWords' | 'applicationFolder' | 'needsBrowser'>

/** The line that starts this application, for what Windows starts by itself: menus and keys. */
export function ownCommand(facts: Known): string {
  return ownWords(facts)
    .map(word => `"${word}"`)
    .join(' ')
}

/** The same in its words. */
export function ownWords({ program, programWords, applicationFolder, needsBrowser }: Known): string[] {
  const node = process.env.VELLORAN_NODE
  if (!node) return [program, ...programWords]
  // A checkout's window needs what `npm start` runs beside it. A terminal is only of use where no tray can end it.
  const hidden = needsBrowser ? [] : [systemProgram('conhost', 'win32'), '--headless']
  return [...hidden, node, join(applicationFolder, 'bin', 'quarn'), 'start', '--window']
}
