import { fstatSync } from 'node:fs'
import { isatty } from 'node:tty'

const TERMINAL = 'terminal'
const TOGETHER = 'together'

/** How this process's outputs are, for a command that writes for it in another process. */
export function outputsHere(): string {
  return [isatty(1) && TERMINAL, goTogether() && TOGETHER].filter(Boolean).join(' ')
}

/** Whether both outputs go to one place, where their order shows. */
function goTogether(): boolean {
  try {
    const [out, error] = [fstatSync(1), fstatSync(2)]
    return out.dev === error.dev && out.ino === error.ino
  } catch {
    return false
  }
}

/** Makes this process write as the caller's own would. */
export function writeFor(outputs = ''): void {
  if (outputs.includes(TERMINAL)) Object.defineProperty(process.stdout, 'isTTY', { value: true })
  if (outputs.includes(TOGETHER)) process.stderr.write = process.stdout.write.bind(process.stdout)
}
