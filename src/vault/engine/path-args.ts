import { randomBytes } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Other people name files and links, too: what begins with "-" would reach the engine as an option. */
export function looksLikeOption(text: string): boolean {
  return text.startsWith('-')
}

/** A project path as an argument of a command. */
export function pathArg(path: string): string {
  return looksLikeOption(path) ? `./${path}` : path
}

/** Hands the engine a list in a file, one path or view rule a line, which is there for the length of the step. */
export async function withPathList<T>(lines: readonly string[], step: (file: string) => Promise<T>): Promise<T> {
  const file = join(tmpdir(), `velloran-list-${process.pid}-${randomBytes(6).toString('hex')}.txt`)
  try {
    writeFileSync(file, `${lines.join('\n')}\n`, { flag: 'wx', mode: 0o600 })
    return await step(file)
  } finally {
    rmSync(file, { force: true })
  }
}

/** Whether a list can name a path: one with a line end reaches the engine as two others, which may well be there. */
export function isListable(path: string): boolean {
  return !/[\r\n]/.test(path)
}
