// The command-line tool `quarn`. A run loads only the code of the command it was asked for.
import { Command } from 'commander'
import { clientVersion } from '../src/vault/cloud/client-identity.ts'
import { stopVault } from '../src/vault/engine/stopping.ts'
import { startReading } from '../src/vault/start-reading.ts'
import { answerAsJson, refuse } from './answer.ts'
import { COMMANDS, type ListedCommand } from './command-list.ts'
import { endLocalCloud, pointAtLocalCloud } from './local-cloud.ts'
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
await run(words)

async function run(words: string[]): Promise<void> {
  const program = new Command('quarn')
    .description('Keeps the history of your project folders, and syncs and shares them.')
    .version(clientVersion(), '-v, --version')
    .helpCommand('help [command]', 'tells more about a command')
  const asked = words.find(word => !word.startsWith('-') && word !== 'help')
  for (const listed of COMMANDS) {
    const command = program.command(listed.name).helpGroup(listed.group).description(listed.does)
    if (listed.name === asked) await define(command, listed)
  }
  try {
    await program.parseAsync(words, { from: 'user' })
  } catch (error) {
    refuse((error as Error).message)
  }
}

async function define(command: Command, { name, reads, stays }: ListedCommand): Promise<void> {
  const build: Record<string, (command: Command) => void> = reads
    ? (await import('./reading.ts')).COMMANDS
    : (await import('./changing.ts')).COMMANDS
  build[name]!(command)
  command.option('--json', 'print the answer as one JSON text')
  command.hook('preAction', async () => {
    answerAsJson(command.opts<{ json?: boolean }>().json === true)
    await pointAtLocalCloud()
    if (stays) process.env.VELLORAN_KELM_RESIDENT ||= '1'
    if (reads) startReading()
    else (await import('./changing.ts')).startChanging()
  })
  command.hook('postAction', async () => {
    tellVerdicts()
    stopVault()
    await endLocalCloud()
    setTimeout(() => process.exit(), LINGER_MS).unref()
  })
}
