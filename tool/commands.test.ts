import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { transformSync } from 'esbuild'
import { expect, test } from 'vitest'
import { CHANGING_COMMANDS } from './changing-commands.ts'
import { COMMANDS } from './command-list.ts'
import { diff } from './commands/diff.ts'
import { list } from './commands/list.ts'
import { log } from './commands/log.ts'
import { show } from './commands/show.ts'
import { status } from './commands/status.ts'
import { quarn, wordsToParse } from './run.ts'

const HOUSE = join(import.meta.dirname, '..')
/** What stands for a name or text that a message fills in. */
const FILLED = 'word'
const EVERY = { ...CHANGING_COMMANDS, diff, list, log, show, status }
const commands = [...new Set([...commandsInMessages(['src', 'tool', 'stand-ins']), ...commandsInReadme()])].sort()

function helpOf(name: string): string {
  let help = ''
  const command = quarn(EVERY).commands.find(one => one.name() === name)!
  command.configureOutput({ writeOut: text => void (help += text) }).outputHelp()
  return help
}

test.each(COMMANDS)('the help of $name has an example', ({ name }) => {
  expect(helpOf(name)).toMatch(new RegExp(`Examples?:\\n  quarn ${name}`))
})

test('the messages name commands', () => {
  // From the vault, from this tool, from the cloud's page, with a column of its own, with a text filled in.
  const some = [
    'push --wait',
    'resolve word mine',
    'cache --drop word',
    'service start',
    'clone word/s/word --all',
    'auth login',
  ]
  expect(commands).toEqual(expect.arrayContaining(some))
})

test.each(commands)('quarn %s', async command => {
  const [name = '', ...words] = [...command.matchAll(/"([^"]*)"|\S+/g)].map(match => match[1] ?? match[0])
  const program = quarn(EVERY)
  let ran = words.includes('--help')
  const asked = program.commands.find(one => one.name() === name)
  expect(asked, 'the command exists').toBeDefined()
  asked!.exitOverride().action(() => {
    ran = true
  })
  if (!ran) await program.parseAsync([name, ...words], { from: 'user' })
  expect(ran).toBe(true)
  // What it is to do stands in its help.
  const plain = words.filter(word => /^[a-z][a-z-]+$/.test(word) && word !== FILLED)
  for (const word of plain) expect(helpOf(name)).toMatch(new RegExp(`\\b${word}\\b`))
})

test.each([
  ['help comit', 'comit'],
  ['comit --help', 'comit'],
  ['comit -h --json', 'comit --json'],
  ['help commit', 'help commit'],
  ['commit --help', 'commit --help'],
  ['help', 'help'],
  ['--help', '--help'],
])('"quarn %s" is read as "quarn %s": help on no command is a mistake', (given, read) => {
  expect(wordsToParse(given.split(' '))).toEqual(read.split(' '))
})

/**
 * Every command of `quarn` that a text of these folders tells people to type, without the tool's name. Whatever a
 * message fills in, or leaves to the reader, reads as one word.
 */
function commandsInMessages(folders: string[]): string[] {
  const files = folders.flatMap(folder =>
    readdirSync(join(HOUSE, folder), { recursive: true, encoding: 'utf8' }).map(file => join(HOUSE, folder, file)),
  )
  const sources = files.filter(file => file.endsWith('.ts') && !file.endsWith('.test.ts'))
  return sources.flatMap(file => commandsIn(readFileSync(file, 'utf8')))
}

function commandsInReadme(): string[] {
  const lines = readFileSync(join(HOUSE, 'README.md'), 'utf8').matchAll(/\bquarn(?:\.cmd)? ([a-z][^`\n]*)/g)
  return [...lines].map(([, words]) => words!.replace(/\$\(.*\)|\bplans\b/g, FILLED))
}

function commandsIn(source: string): string[] {
  // Comments go, and every text that is filled in stands in backquotes, the others in double quotes.
  const { code } = transformSync(source, { loader: 'ts', target: 'esnext' })
  const texts = filled(code).matchAll(/(\\`|`)?(?<![\w.{])quarn ((?!word\b)[a-z-](?:(?!quarn )[^`\\\n])*)/g)
  return [...texts].map(([, quote, words]) => (quote ? words!.split('   ', 1)[0]! : unquoted(words!)).trim())
}

/** A command without quotes of its own ends where the sentence goes on, or the next column begins. */
function unquoted(words: string): string {
  return words.split(/\s{3}|["'];?$|["'][,)\]} ]|[;)]| [(<]|: |, | and /, 1)[0]!
}

function filled(code: string): string {
  return code
    .replace(/<\/?pre>/g, ' ')
    .replace(/(\w)\$\{[^{}]*\}/g, `$1 ${FILLED}`)
    .replace(/\$\{[^{}]*\}/g, FILLED)
    .replace(/<[a-z][^<>\n]*>/gi, FILLED)
    .replace(/(\w+)(\|\w+)+/g, '$1')
    .replace(/\[options\]|[[\]]|\.\.\. /g, '')
}
