import { existsSync } from 'node:fs'
import { constants } from 'node:os'
import { format } from 'node:util'
import { Command } from 'commander'
import { plainText } from '../src/base/plain-text.ts'
import { shellWord } from '../src/base/shell-word.ts'
import { LOCAL_CLOUD } from '../src/install/local-cloud-address.ts'
import { keepStartEnvironment } from '../src/install/start-environment.ts'
import { clientVersion } from '../src/vault/cloud/client-identity.ts'
import { stopVault } from '../src/vault/engine/stopping.ts'
import { projectsNow } from '../src/vault/projects/projects-file.ts'
import { takeVerdicts, type UntoldVerdict } from '../src/vault/projects/push-records.ts'
import { isServiceProcess } from '../src/vault/service-calls/service-process.ts'
import {
  advise,
  answerAsJson,
  CALLED_WRONGLY,
  endWhenUnread,
  jsonText,
  noteOnce,
  refuse,
  refuseCall,
  shown,
} from './answer.ts'
import { COMMANDS, wordsAsked } from './command-list.ts'
import { endLocalCloud, pointAtLocalCloud } from './local-cloud.ts'
import { clearProgress } from './progress.ts'
import { writeForCaller } from './run-in-service.ts'
import { outliveConnection, whenStopped } from './when-stopped.ts'

/** What gives commands their arguments, options and work, by name. */
export type Commands = Record<string, (command: Command) => void>

/** How long work that goes on behind an answer may keep the process. */
const LINGER_MS = 1000

/** Runs the command that this process was started for, which is one of these, and ends what it began. */
export async function run(commands: Commands, startVault: () => void): Promise<void> {
  writeForCaller()
  keepStartEnvironment()
  process.env.VELLORAN_CLIENT_SURFACE ||= 'cli'
  keepNotesPlain()
  endWhenUnread()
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
  // What goes its way is told nobody in a terminal.
  if (!isServiceProcess()) console.info = () => {}
  for (const level of ['error', 'warn'] as const) {
    const print = console[level]
    console[level] = (...said: unknown[]) => {
      const note = plainText(format(...said))
      // Which part of the vault speaks is for the service's log only.
      if (isServiceProcess()) print(note)
      else noteOnce(note.replace(/^(ALARM )?\[[a-z-]+\] /, ''), print)
    }
  }
}

/** The words for the parser, which answers help on a word that is no command as if nothing were wrong with it. */
export function wordsToParse(words: string[]): string[] {
  const asked = words[0] === 'help' ? words[1] : words[0]
  if (asked === undefined || /^-|^help$/.test(asked) || COMMANDS.some(({ name }) => name === asked)) return words
  return words.filter(word => !/^(help|-h|--help)$/.test(word))
}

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

async function prepare(command: Command): Promise<void> {
  outliveConnection()
  answerAsJson(command.opts<{ json?: boolean }>().json === true)
  await pointAtLocalCloud()
  const stays = COMMANDS.find(({ name }) => name === command.name())?.stays
  if (stays && (stays === true || stays === command.args[0])) process.env.VELLORAN_KELM_RESIDENT ||= '1'
  else endWhenStopped()
}

/** Ctrl+C ends a command at once, but in order: engines and half-made copies go with it. */
function endWhenStopped(): void {
  whenStopped(signal => {
    clearProgress()
    process.exit(128 + constants.signals[signal])
  })
}

/** What to say of a word that is no command, when people often mean one by it. */
function meantBy(word: string | undefined): string | undefined {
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
  mv: 'move the file as you always do, and `quarn commit` saves that. `quarn move <project> <folder>` is for whole projects',
  rm: 'delete the file as you always do, and `quarn commit` saves that. `quarn ignore <file>` keeps it here and shares it no more; `quarn delete <project> --local` removes a whole project from this computer',
}

/** Tells once what became of pushes that the vault took to merge later. Beside the answer, which scripts read. */
function tellVerdicts(): void {
  if (!projectsNow().projects.some(({ lastVerdict }) => lastVerdict && !lastVerdict.cliTold)) return
  advise(takeVerdicts().map(verdictWords))
}

function verdictWords({ project, verdict: { save, verdict, paths = [] } }: UntoldVerdict): string {
  const pushed = `${shown(project)}: your push of save ${save.slice(0, 12)}`
  if (verdict === 'merged') return `${pushed} was merged`
  const files = paths.length > 0 ? paths.map(shown).join(', ') : 'some files'
  return `${pushed} met other changes of ${files}: both versions are kept (\`quarn swap ${shellWord(project)}\` lists them)`
}
