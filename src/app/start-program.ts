import { type SpawnOptions, spawn } from 'node:child_process'
import { homedir } from 'node:os'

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
