import { existsSync } from 'node:fs'
import { Command } from 'commander'
import { shellWord } from '../src/base/shell-word.ts'
import { LOCAL_CLOUD } from '../src/install/local-cloud-address.ts'
import { clientVersion } from '../src/vault/cloud/client-identity.ts'
import { CALLED_WRONGLY, jsonText } from './answers/answer.ts'
import { wordsAsked } from './asked/words-asked.ts'
import { COMMANDS } from './command-list.ts'

/** What gives commands their arguments, options and work, by name. */
export type Commands = Record<string, (command: Command) => void>

/** The tool with the command that is asked for, or else with all, as its help lists them. */
export function quarn(commands: Commands, asked?: string): Command {
  const program = new Command('quarn')
    .description('Keeps the history of your project folders, and syncs and shares them.')
    .version(clientVersion(), '-v, --version')
    .showHelpAfterError('(--help tells more)')
    .configureOutput({ outputError: wrongWords })
    .exitOverride(({ exitCode }) => process.exit(exitCode === 0 ? 0 : CALLED_WRONGLY))
    .configureHelp({ subcommandTerm: command => command.name() })
    .helpCommand('help [command]', 'tells more about a command')
  const alone = COMMANDS.filter(({ name }) => name === asked)
  for (const { name, does, group } of alone.length > 0 ? alone : COMMANDS) {
    const command = program.command(name).helpGroup(group).description(does)
    commands[name]?.(command)
    command.configureOutput({ outputError: (text, write) => wrongWords(withUsage(text, command), write) })
    command.option('--json', 'print the answer as one JSON text')
  }
  return program
}

/** Words that the parser refuses never reach a command, which would answer scripts. */
function wrongWords(text: string, write: (text: string) => void): void {
  if (wordsAsked().includes('--json')) console.log(jsonText({ ok: false, error: text.replace(/^error: /, '').trim() }))
  write(text)
}

/** The parser names what is missing as the code does; the usage line says it for people. */
function withUsage(text: string, command: Command): string {
  const usage = `quarn ${command.name()} ${command.usage()}`
  const blanks = command.registeredArguments.length > 0 ? '; a name with blanks goes in quotes, as in "my plans"' : ''
  return text
    .replace(/missing required argument .*/, `something is missing: ${usage}`)
    .replace(/too many arguments .*/, `too many words: ${usage}${blanks}`)
    .replace(/unknown option '(.+)'/, (all, word) => (existsSync(word) ? `${all}; the file is ./${word}` : all))
}

/** What to say of a word that is no command, when people often mean one by it. */
export function meantBy(word: string | undefined): string | undefined {
  if (word === undefined) return undefined
  const meant = COMMANDS.find(({ guesses }) => guesses?.includes(word))
  const how = Object.hasOwn(DONE_OTHERWISE, word)
    ? DONE_OTHERWISE[word]
    : meant && `\`quarn ${meant.name}\` ${meant.does}`
  return how && `no command is called "${word}": ${how}`
}

const TO_OTHERS = `\`quarn visibility <project> public\` opens it to whoever has its link. One person gets in by an invitation: \`node ${shellWord(LOCAL_CLOUD)} invite <project> <address>\` where your cloud runs on this computer, else on the page of your account`
/** What people look for among the commands, and no single one does. */
const DONE_OTHERWISE: Record<string, string> = {
  share: TO_OTHERS,
  invite: TO_OTHERS,
  rm: 'delete the file as you always do, and `quarn commit` saves that. `quarn ignore <file>` keeps it here and shares it no more; `quarn delete <project>` is for whole projects',
}

/** The words for the parser, which answers help on a word that is no command as if nothing were wrong with it. */
export function wordsToParse(words: string[]): string[] {
  const asked = words[0] === 'help' ? words[1] : words[0]
  if (asked === undefined || /^-|^help$/.test(asked) || COMMANDS.some(({ name }) => name === asked)) return words
  return words.filter(word => !/^(help|-h|--help)$/.test(word))
}
