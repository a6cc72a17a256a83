import { join } from 'node:path'
import { systemProgram } from '../base/system-program.ts'
import type { Facts } from '../desktop/desktop.ts'

/** What starts this application, for what Windows starts by itself: menus, links and keys. */
export function ownWords(
  { program, programWords, applicationFolder }: Pick<Facts, 'program' | 'programWords' | 'applicationFolder'>,
  node = process.env.VELLORAN_NODE,
): string[] {
  if (!node) return [program, ...programWords]
  // A checkout's window needs what `npm start` runs beside it, and nobody a terminal with it.
  const hidden = [systemProgram('conhost', 'win32'), '--headless']
  return [...hidden, node, join(applicationFolder, 'bin', 'quarn'), 'start', '--window']
}

/** The same as a line. */
export function ownCommand(...given: Parameters<typeof ownWords>): string {
  return ownWords(...given)
    .map(word => `"${word}"`)
    .join(' ')
}
