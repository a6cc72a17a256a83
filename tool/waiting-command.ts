// Started by the background service: it has the tool loaded, and runs the one command that it is sent.
import { cloudList } from '../src/vault/cloud/cloud-list.ts'
import { kelmInvocation } from '../src/vault/engine/invocation.ts'
import type { KelmResult } from '../src/vault/engine/kelm-result.ts'
import { type CopyRead, expectReads, readsAsked } from '../src/vault/engine/reads-ahead.ts'
import { startVault } from '../src/vault/index.ts'
import { callEnv } from '../src/vault/service/call-settings.ts'
import { startReading } from '../src/vault/start-reading.ts'
import { onlyProject } from './asked/project-named.ts'
import { wordsAsked } from './asked/words-asked.ts'
import { CHANGING_COMMANDS } from './changing-commands.ts'
import { COMMANDS } from './command-list.ts'
import { diff } from './commands/diff.ts'
import { list } from './commands/list.ts'
import { log } from './commands/log.ts'
import { status } from './commands/status.ts'
import { pointAtLocalCloud } from './local-cloud.ts'
import { writeFor } from './outputs.ts'
import { quarn } from './program.ts'
import { rehearse } from './rehearsal.ts'
import { run } from './run.ts'

type Call = {
  argv: string[]
  cwd: string
  env: Record<string, string>
  /** What to write behind each output, with the exit code: nobody has to wait for this process to be gone. */
  end: string
  /** What the service has the engine read for it; each answer comes as a message of its own. */
  reads: CopyRead[]
}
type ReadDone = { read: number; result?: KelmResult }
/** A call with these words is about to come. */
type Coming = { coming: string[]; cwd: string }

/** Opened while nobody waits for it. */
const OUTPUTS = [process.stdout, process.stderr]
const READING = { diff, list, log, status }

let called = false
const awaited = new Map<number, (result?: KelmResult) => void>()

// Whoever waits for no command ends with the service.
const endAlone = () => process.exit()
process.once('disconnect', endAlone)
process.on('message', hear)

function hear(message: Call | ReadDone | Coming): void {
  if ('coming' in message) getReady(message)
  else if ('read' in message) {
    awaited.get(message.read)?.(message.result)
    awaited.delete(message.read)
  } else begin(message)
  // Listening on would keep this process.
  if (called && awaited.size === 0) process.off('message', hear)
}

/** Goes part of the way ahead of the call: after a rest everything is slow, but only once. */
function getReady({ coming, cwd }: Coming): void {
  const [name = ''] = coming
  if (name === 'list' && !coming.includes('--here')) void pointAtLocalCloud().then(() => cloudList.get('fresh'))
  quarn(READING, name)
  const found = onlyProject([], cwd)
  if (typeof found === 'string') return
  kelmInvocation(found.root, ['--json', 'status'], { offline: true }).catch(() => {})
}

function begin({ argv, cwd, env, end, reads }: Call): void {
  called = true
  process.off('disconnect', endAlone)
  // Without the service each read is made again.
  process.once('disconnect', () => {
    for (const answer of awaited.values()) answer()
  })
  expectReads(reads, at => new Promise(answer => awaited.set(at, answer)))
  const outputs = OUTPUTS.map(stream => stream.write.bind(stream))
  process.argv = [process.execPath, process.argv[1]!, ...argv]
  process.chdir(cwd)
  for (const name of Object.keys(callEnv(process.env))) delete process.env[name]
  Object.assign(process.env, env)
  writeFor(env.VELLORAN_HUMAN_LINES)
  const onlyReads = COMMANDS.find(({ name }) => name === wordsAsked()[0])?.reads
  const ended = onlyReads ? run(READING, startReading) : run(CHANGING_COMMANDS, startVault)
  void ended.then(() => {
    for (const write of outputs) write(`${end}${process.exitCode ?? 0}\n`)
    if (onlyReads) process.send?.({ asked: readsAsked() })
  })
}
void rehearse(READING)
  .catch(() => {})
  .finally(() => {
    // What all this left in the memory is cleared away now rather than while the command runs.
    if (!called) globalThis.gc?.()
  })
