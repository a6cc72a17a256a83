// Started by the background service: it has the tool loaded, and runs the one command that it is sent.
import { startVault } from '../src/vault/index.ts'
import { callEnv } from '../src/vault/service/call-environment.ts'
import { CHANGING_COMMANDS } from './changing-commands.ts'
import { writeFor } from './outputs.ts'
import { run } from './run.ts'

type Call = {
  argv: string[]
  cwd: string
  env: Record<string, string>
  /** What to write behind each output, with the exit code: nobody has to wait for this process to be gone. */
  end: string
}

// Whoever waits for no command ends with the service.
const endAlone = () => process.exit()
process.once('disconnect', endAlone)
process.once('message', begin)
process.send?.('loaded')

async function begin({ argv, cwd, env, end }: Call): Promise<void> {
  process.off('disconnect', endAlone)
  const outputs = [process.stdout, process.stderr].map(stream => stream.write.bind(stream))
  process.argv = [process.execPath, process.argv[1]!, ...argv]
  process.chdir(cwd)
  for (const name of Object.keys(callEnv(process.env))) delete process.env[name]
  Object.assign(process.env, env)
  writeFor(env.VELLORAN_HUMAN_LINES)
  await run(CHANGING_COMMANDS, startVault)
  for (const write of outputs) write(`${end}${process.exitCode ?? 0}\n`)
}
