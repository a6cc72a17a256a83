import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { HOUSE } from '../test/support/person.ts'
import { CHANGING_COMMANDS } from './changing-commands.ts'
import { COMMANDS } from './command-list.ts'
import { diff } from './commands/diff.ts'
import { list } from './commands/list.ts'
import { log } from './commands/log.ts'
import { show } from './commands/show.ts'
import { status } from './commands/status.ts'
import { quarn } from './program.ts'

/** The cloud tells other people's services of pushes; nothing here sets that up yet. */
const LATER = 'auth webhooks '

/** Every command that a message of the vault tells people to type, with a word wherever a name is filled in. */
function commandsInMessages(): string[] {
  const files = readdirSync(join(HOUSE, 'src'), { recursive: true, encoding: 'utf8' })
  const texts = files
    .filter(file => file.endsWith('.ts') && !file.endsWith('.test.ts'))
    .map(file => readFileSync(join(HOUSE, 'src', file), 'utf8'))
  const found = texts.flatMap(text =>
    [...filled(text).matchAll(/(?<!\.)\bquarn ([a-z][^`\\';)\n]*)/g)].map(match => match[1]!),
  )
  return [...new Set(found.map(words => words.replace(/\s{3}.*| and .*/, '').trim()))].sort()
}

function filled(text: string): string {
  return text
    .replace(/(\w)\$\{[^}]*\}/g, '$1 word')
    .replace(/\$\{[^}]*\}/g, 'word')
    .replace(/<[a-z][^<>\n]*>/gi, 'word')
    .replace(/(\w+)(\|\w+)+/g, '$1')
    .replace(/[[\]]|\.\.\. /g, '')
}

const EVERY = { ...CHANGING_COMMANDS, diff, list, log, show, status }
const commands = commandsInMessages()

test.each(COMMANDS)('the help of $name has an example', ({ name }) => {
  let help = ''
  const command = quarn(EVERY).commands.find(one => one.name() === name)!
  command.configureOutput({ writeOut: text => void (help += text) }).outputHelp()
  expect(help).toMatch(new RegExp(`Examples?:\\n  quarn ${name}`))
})

test('the messages name commands', () => {
  expect(commands).toEqual(expect.arrayContaining(['push --wait', 'resolve word mine', 'cache --drop word']))
})

test.each(commands.filter(command => !command.startsWith(LATER)))('quarn %s', async command => {
  const words = command.split(' ').map(word => word.replaceAll('"', ''))
  const program = quarn(EVERY)
  let ran = false
  const asked = program.commands.find(one => one.name() === words[0])
  expect(asked, 'the command exists').toBeDefined()
  asked!.exitOverride().action(() => {
    ran = true
  })
  await program.parseAsync(words, { from: 'user' })
  expect(ran).toBe(true)
})
