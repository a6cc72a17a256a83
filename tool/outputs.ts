import { fstatSync } from 'node:fs'
import { isatty } from 'node:tty'

/** Tells how the outputs of the process are that a command is run for. */
export const OUTPUTS = 'VELLORAN_HUMAN_LINES'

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

/** Makes a process that runs a command for another one write as that would. What it starts writes for itself. */
export function writeForCaller(): void {
  const outputs = process.env[OUTPUTS] ?? ''
  delete process.env[OUTPUTS]
  const [, columns] = /\bterminal:(\d*)/.exec(outputs) ?? []
  if (columns !== undefined)
    Object.defineProperties(process.stdout, { isTTY: { value: true }, columns: { value: Number(columns) } })
  if (outputs.includes(TOGETHER)) process.stderr.write = process.stdout.write.bind(process.stdout)
}
