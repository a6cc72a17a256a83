import { Command } from 'commander'
import { clientVersion } from '../src/vault/cloud/client-identity.ts'
import { jsonText } from './answer.ts'
import { COMMANDS } from './command-list.ts'
import { wordsAsked } from './words-asked.ts'

/** What gives commands their arguments, options and work, by name. */
export type Commands = Record<string, (command: Command) => void>

/** The tool with these commands; the others are there for the list in its help. */
export function quarn(commands: Commands): Command {
  const program = new Command('quarn')
    .description('Keeps the history of your project folders, and syncs and shares them.')
    .version(clientVersion(), '-v, --version')
    .showHelpAfterError('(--help tells more)')
    .configureOutput({ outputError: wrongWords })
    .configureHelp({ subcommandTerm: command => command.name() })
    .helpCommand('help [command]', 'tells more about a command')
  for (const { name, does, group } of COMMANDS) {
    const command = program.command(name).helpGroup(group).description(does)
    commands[name]?.(command)
    command.option('--json', 'print the answer as one JSON text')
  }
  return program
}

/** Words that the parser refuses never reach a command, which would answer scripts. */
function wrongWords(text: string, write: (text: string) => void): void {
  if (wordsAsked().includes('--json')) console.log(jsonText({ ok: false, error: text.replace(/^error: /, '').trim() }))
  write(text)
}

/** What to say of a word that is no command, when people often mean one by it. */
export function meantBy(word: string | undefined): string | undefined {
  const meant = COMMANDS.find(({ guesses }) => word !== undefined && guesses?.includes(word))
  return meant && `quarn has no "${word}": \`quarn ${meant.name}\` ${meant.does}`
}
