/*
 * Turns one command line into a run of its verb and an exit status, with failures told through the
 * same output rather than thrown.
 */
import { readArguments } from './arguments.ts'
import { asFailure, Failure } from './output/failure.ts'
import { type OutputKind, openOutput } from './output/output.ts'
import { findVerb } from './verbs.ts'

type Ask = { argv: readonly string[]; folder: string; env: NodeJS.ProcessEnv } & Omit<OutputKind, 'debug'>

/** Does what the arguments say and answers the exit status. */
export async function runOnce(ask: Ask): Promise<number> {
  const { argv, job, isResident } = ask
  // Reading the arguments may fail, and the failure needs an output already, so a plain search for
  // --json decides until the flags are parsed.
  let out = openOutput(argv.includes('--json'), { job, isResident })
  try {
    const call = readArguments(argv)
    out = openOutput(call.flags.has('--json'), { job, isResident, debug: call.flags.has('--debug') })
    const verb = findVerb(call.verb)
    if (!verb) throw new Failure(call.verb === '' ? 'kelm needs a verb' : `kelm has no verb "${call.verb}"`)
    await verb({ call, folder: ask.folder, env: ask.env, out, isResident })
    out.flush()
    return 0
  } catch (error) {
    const failure = asFailure(error)
    out.error(failure.message, failure.lines)
    return failure.status
  }
}
