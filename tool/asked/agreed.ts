import { once } from 'node:events'
import { createInterface } from 'node:readline/promises'
import { refuse } from '../answers/answer.ts'

/** Whether the person wants what cannot simply be undone: they said --yes, or say so now. Scripts have to say --yes. */
export async function agreed(what: string, yes: boolean | undefined): Promise<boolean> {
  if (yes) return true
  if (!process.stdin.isTTY || !process.stderr.isTTY) {
    refuse(`${what}. Say it again with --yes to go ahead`)
    return false
  }
  const terminal = createInterface({ input: process.stdin, output: process.stderr })
  // Without an answer, as after Ctrl+D, it is a no.
  const silence = once(terminal, 'close').then(() => '')
  const said = await Promise.race([terminal.question(`${what}. Go ahead? [y/N] `), silence])
  terminal.close()
  if (/^y(es)?$/i.test(said.trim())) return true
  refuse('nothing was done')
  return false
}
