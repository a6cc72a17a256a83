import { fstatSync } from 'node:fs'
import { isatty } from 'node:tty'

const TERMINAL = 'terminal'
const TOGETHER = 'together'

/** How this process's outputs are, for a command that writes for it in another process. */
export function outputsHere(): string {
  return [isatty(1) && `${TERMINAL}:${process.stdout.columns || ''}`, goTogether() && TOGETHER]
    .filter(Boolean)
    .join(' ')
}

/** Whether both outputs go to one place, where their order shows. */
function goTogether(): boolean {
  try {
    // As plain numbers, two files of Windows may seem one.
    const [out, error] = [1, 2].map(output => fstatSync(output, { bigint: true }))
    return out!.dev === error!.dev && out!.ino === error!.ino
  } catch {
    return false
  }
}

/** Makes this process write as the caller's own would. */
export function writeFor(outputs = ''): void {
  const [, columns] = /\bterminal:(\d*)/.exec(outputs) ?? []
  if (columns !== undefined)
    Object.defineProperties(process.stdout, { isTTY: { value: true }, columns: { value: Number(columns) } })
  if (outputs.includes(TOGETHER)) process.stderr.write = process.stdout.write.bind(process.stdout)
}
