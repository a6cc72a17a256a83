// The command-line tool `quarn`. A run loads only the code that its command needs.
import type { Command } from 'commander'
import { stopVault } from '../src/vault/engine/stopping.ts'
import { startReading } from '../src/vault/start-reading.ts'
import { answerAsJson, refuse } from './answer.ts'
import { COMMANDS } from './command-list.ts'
import { endLocalCloud, pointAtLocalCloud } from './local-cloud.ts'
import { quarn } from './program.ts'
import { tellVerdicts } from './verdicts.ts'

/** How long work that goes on behind an answer may keep the process. */
const LINGER_MS = 5000

process.env.VELLORAN_CLIENT_SURFACE ||= 'cli'
// Whoever reads the output may stop before its end.
process.stdout.on('error', error => {
  if ((error as NodeJS.ErrnoException).code === 'EPIPE') process.exit()
  throw error
})
const words = process.argv.slice(2)
// Login entries and hooks put "share" first; messages leave it out.
if (words[0] === 'share') words.shift()
const program = await quarn(words)
program.hook('preAction', (_, command) => begin(command))
try {
  await program.parseAsync(words, { from: 'user' })
} catch (error) {
  refuse((error as Error).message)
}
await end()

async function begin(command: Command): Promise<void> {
  const { reads, stays } = COMMANDS.find(({ name }) => name === command.name())!
  answerAsJson(command.opts<{ json?: boolean }>().json === true)
  await pointAtLocalCloud()
  if (stays) process.env.VELLORAN_KELM_RESIDENT ||= '1'
  if (reads) startReading()
  else (await import('./changing.ts')).startChanging()
}

/** Stops what the command started, so that nothing keeps the process. */
async function end(): Promise<void> {
  tellVerdicts()
  stopVault()
  await endLocalCloud()
  setTimeout(() => process.exit(), LINGER_MS).unref()
}
