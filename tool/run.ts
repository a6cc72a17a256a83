import { constants } from 'node:os'
import { format } from 'node:util'
import type { Command } from 'commander'
import { plainText } from '../src/base/plain-text.ts'
import { keepStartEnvironment } from '../src/install/start-environment.ts'
import { stopVault } from '../src/vault/engine/stopping.ts'
import { isServiceProcess } from '../src/vault/service-calls/service-process.ts'
import { advise, answerAsJson, noteOnce, refuse, refuseCall } from './answers/answer.ts'
import { clearProgress } from './answers/progress-line.ts'
import { tellVerdicts } from './answers/what-became-of-pushes.ts'
import { wordsAsked } from './asked/words-asked.ts'
import { COMMANDS } from './command-list.ts'
import { endLocalCloud, pointAtLocalCloud } from './local-cloud.ts'
import { writeForCaller } from './outputs.ts'
import { type Commands, meantBy, quarn, wordsToParse } from './program.ts'

/** How long work that goes on behind an answer may keep the process. */
const LINGER_MS = 1000

/** Runs the command that this process was started for, which is one of these, and ends what it began. */
export async function run(commands: Commands, startVault: () => void): Promise<void> {
  writeForCaller()
  keepStartEnvironment()
  process.env.VELLORAN_CLIENT_SURFACE ||= 'cli'
  keepNotesPlain()
  // Whoever reads the output may stop before its end.
  process.stdout.on('error', ({ code, message }: NodeJS.ErrnoException) => {
    if (code === 'EPIPE') process.exit()
    advise(`the answer could not be written: ${message}`)
    process.exit(1)
  })
  const words = wordsToParse(wordsAsked())
  const program = quarn(commands, words[0]).hook('preAction', async (_, command) => {
    await prepare(command)
    startVault()
  })
  // The command itself knows better, once its words are understood.
  answerAsJson(words.includes('--json'))
  const meant = meantBy(words[0])
  // A request to a server that hangs up at once may never settle, nor hold the process: it would end as if all went well.
  const unanswered = () => refuse('it did not end, since an answer never came: the cloud cannot be reached right now')
  process.once('beforeExit', unanswered)
  try {
    if (meant) refuseCall(meant)
    else await program.parseAsync(words, { from: 'user' })
  } catch (error) {
    const { message, syscall } = error as NodeJS.ErrnoException
    refuse(syscall === 'uv_cwd' ? 'this folder does not exist any more: go to another one' : message)
  }
  process.off('beforeExit', unanswered)
  // A verdict is told once, and nobody reads what the service says.
  if (!isServiceProcess()) tellVerdicts()
  stopVault()
  await endLocalCloud()
  setTimeout(() => process.exit(), LINGER_MS).unref()
}

/** Refusals and the vault's own notes name files, projects and people as others named them. */
function keepNotesPlain(): void {
  for (const level of ['error', 'warn'] as const) {
    const print = console[level]
    console[level] = (...said: unknown[]) => {
      const note = plainText(format(...said))
      // Which part of the vault speaks is for the service's log only.
      if (isServiceProcess()) print(note)
      else noteOnce(note.replace(/^\[[a-z-]+\] /, ''), print)
    }
  }
}

async function prepare(command: Command): Promise<void> {
  answerAsJson(command.opts<{ json?: boolean }>().json === true)
  await pointAtLocalCloud()
  const stays = COMMANDS.find(({ name }) => name === command.name())?.stays
  if (stays && (stays === true || stays === command.args[0])) process.env.VELLORAN_KELM_RESIDENT ||= '1'
  else endWhenStopped()
}

/** Ctrl+C ends a command at once, but in order: engines and half-made copies go with it. */
function endWhenStopped(): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.once(signal, () => {
      clearProgress()
      process.exit(128 + constants.signals[signal])
    })
  }
}
