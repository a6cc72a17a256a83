import { Command } from 'commander'
import { clientVersion } from '../src/vault/cloud/client-identity.ts'
import { COMMANDS, type ListedCommand } from './command-list.ts'

/** The tool's commands. Only the one that the words ask for is whole: the others are there for the help's list. */
export async function quarn(words: string[]): Promise<Command> {
  const program = new Command('quarn')
    .description('Keeps the history of your project folders, and syncs and shares them.')
    .version(clientVersion(), '-v, --version')
    .helpCommand('help [command]', 'tells more about a command')
  const asked = words.find(word => !word.startsWith('-') && word !== 'help')
  for (const listed of COMMANDS) {
    const command = program.command(listed.name).helpGroup(listed.group).description(listed.does)
    if (listed.name === asked) await define(command, listed)
  }
  return program
}

async function define(command: Command, { name, reads }: ListedCommand): Promise<void> {
  const { COMMANDS } = reads ? await import('./reading.ts') : await import('./changing.ts')
  const build: ((command: Command) => void) | undefined = COMMANDS[name]
  build!(command)
  command.option('--json', 'print the answer as one JSON text')
}
