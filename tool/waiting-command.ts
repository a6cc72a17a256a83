// Started by the background service: it has the tool loaded, and runs the one command that it is sent.
import { startVault } from '../src/vault/index.ts'
import { callEnv } from '../src/vault/service/call-settings.ts'
import { startReading } from '../src/vault/start-reading.ts'
import { wordsAsked } from './asked/words-asked.ts'
import { CHANGING_COMMANDS } from './changing-commands.ts'
import { COMMANDS } from './command-list.ts'
import { diff } from './commands/diff.ts'
import { list } from './commands/list.ts'
import { log } from './commands/log.ts'
import { status } from './commands/status.ts'
import { writeFor } from './outputs.ts'
import { rehearse } from './rehearsal.ts'
import { run } from './run.ts'

type Call = {
  argv: string[]
  cwd: string
  env: Record<string, string>
  /** What to write behind each output, with the exit code: nobody has to wait for this process to be gone. */
  end: string
}

const READING = { diff, list, log, status }

let called = false

// Whoever waits for no command ends with the service.
const endAlone = () => process.exit()
process.once('disconnect', endAlone)
process.once('message', ({ argv, cwd, env, end }: Call) => {
  called = true
  process.off('disconnect', endAlone)
  const outputs = [process.stdout, process.stderr].map(stream => stream.write.bind(stream))
  process.argv = [process.execPath, process.argv[1]!, ...argv]
  process.chdir(cwd)
  for (const name of Object.keys(callEnv(process.env))) delete process.env[name]
  Object.assign(process.env, env)
  writeFor(env.VELLORAN_HUMAN_LINES)
  const reads = COMMANDS.find(({ name }) => name === wordsAsked()[0])?.reads
  const ended = reads ? run(READING, startReading) : run(CHANGING_COMMANDS, startVault)
  void ended.then(() => {
    for (const write of outputs) write(`${end}${process.exitCode ?? 0}\n`)
  })
})
void rehearse(READING)
  .catch(() => {})
  .finally(() => {
    // What all this left in the memory is cleared away now rather than while the command runs.
    if (!called) globalThis.gc?.()
  })
