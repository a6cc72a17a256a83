import { type SpawnOptions, spawn } from 'node:child_process'

/** Starts a program that lives on by itself. Rejects when there is no such program. */
export function startProgram(program: string, args: string[], options: SpawnOptions = {}): Promise<void> {
  return new Promise((started, failed) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore', ...options })
    child.once('spawn', started).once('error', failed)
    child.unref()
  })
}
