// The command-line tool `quarn`. A run loads only the code of the command it was asked for.
import { Command } from 'commander'
import { clientVersion } from '../src/vault/cloud/client-identity.ts'
import { answerAsJson, refuse } from './answer.ts'
import { COMMANDS, type ListedCommand } from './command-list.ts'
import { endLocalCloud, pointAtLocalCloud } from './local-cloud.ts'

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

async function define(command: Command, { load, reads, stays }: ListedCommand): Promise<void> {
  const build = await load()
  build(command)
  command.option('--json', 'print the answer as one JSON text')
  command.hook('preAction', async () => {
    answerAsJson(command.opts<{ json?: boolean }>().json === true)
    await pointAtLocalCloud()
    if (stays) process.env.VELLORAN_KELM_RESIDENT ||= '1'
    if (reads) (await import('../src/vault/start-reading.ts')).startReading()
    else (await import('../src/vault/start.ts')).startVault()
    if (!reads && process.stderr.isTTY) (await import('./transfer-progress.ts')).showTransfers()
  })
  command.hook('postAction', async () => {
    const { tellVerdicts } = await import('./verdicts.ts')
    tellVerdicts()
    const { stopVault } = await import('../src/vault/engine/stopping.ts')
    stopVault()
    await endLocalCloud()
    setTimeout(() => process.exit(), LINGER_MS).unref()
  })
}
