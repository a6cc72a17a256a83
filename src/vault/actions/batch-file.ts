import { randomBytes } from 'node:crypto'
import { existsSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, win32 } from 'node:path'

/** The text of a step as a file that cmd runs. */
export function makeBatchFile(text: string, { folder, env }: { folder: string; env: Record<string, string> }): string {
  const file = join(tmpdir(), `vello-run-step-${randomBytes(6).toString('hex')}.cmd`)
  const folders = [folder, ...(env.Path ?? env.PATH ?? '').split(';')]
  writeFileSync(
    file,
    batchText(text, program => isBatchFile(program, folders)),
    { flag: 'wx', mode: 0o600 },
  )
  return file
}

/**
 * The lines as they do in a file what they do in a terminal. There a batch file, as npm is, comes back when it is done; in
 * a file only after "call", and the lines below it would never run.
 */
export function batchText(text: string, isBatch: (program: string) => boolean): string {
  const called = text.replace(COMMAND, (all, before = '', program = '') =>
    program && isBatch(program.replaceAll('"', '')) ? `${before}call ${program}` : all,
  )
  // Otherwise cmd takes the file for one in the system's older encoding.
  const utf8 = '@echo off & %SystemRoot%\\System32\\chcp.com 65001 >nul'
  return [utf8, ...called.split(/\r?\n/), ''].join('\r\n')
}

/** A program's name at the beginning of a line, or after what joins commands; else text in quotes, which is passed over. */
const COMMAND = /((?:(?<!\^\r?\n)^|[&|(]|\b(?:do|else)\b)[ \t]*@?)("[^"\n]+"|[^\s"&|()<>^]+)|"[^"\n]*"/gim

function isBatchFile(program: string, folders: string[]): boolean {
  const endings = /\.\w+$/.test(program) ? [''] : ['.com', '.exe', '.bat', '.cmd']
  const files = folders.flatMap(folder => endings.map(ending => win32.resolve(folder, program + ending)))
  return /\.(?:bat|cmd)$/i.test(files.find(file => existsSync(file)) ?? '')
}
