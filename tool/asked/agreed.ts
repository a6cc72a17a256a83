import { refuse } from '../answers/answer.ts'
import { inputLine } from './input-line.ts'

/** Whether the person wants what cannot simply be undone: they said --yes, or say so now. Scripts have to say --yes. */
export async function agreed(what: string, yes: boolean | undefined): Promise<boolean> {
  if (yes) return true
  if (!process.stdin.isTTY || !process.stderr.isTTY) {
    refuse(`${what}. Say it again with --yes to go ahead`)
    return false
  }
  // Without an answer, as after Ctrl+D, it is a no.
  const said = await inputLine(`${what}. Go ahead? [y/N] `)
  if (/^y(es)?$/i.test(said)) return true
  refuse('nothing was done')
  return false
}
