// What `quarn` loads first. What people ask for all the time has two small programs, one for commands that only read and one
// for those that save: they start sooner than the one with all commands.
import { homedir } from 'node:os'
import { join } from 'node:path'
import { COMMANDS, type ListedCommand, wordsAsked } from '../command-list.ts'
import { loadProgram } from '../load-program.ts'
import { THROUGH_SERVICE } from '../run-in-service.ts'
import type * as InService from './in-service.ts'

/** The script that this is a part of, whichever program has loaded it. */
process.argv[1] = join(__dirname, 'share-cli.js')

needHome()
const words = wordsAsked()
const asked = COMMANDS.find(({ name }) => name === words.find(word => !/^-|^help$/.test(word)))
// Only AI agents run this one, which no list shows.
if (words[0] === 'hook') require(join(__dirname, 'hook.cjs'))
else if (asked?.quick && words[0] === asked.name && process.env[THROUGH_SERVICE] === '1') void throughService(asked)
else runHere(asked)

/** A container may run programs as somebody whom its system does not know. */
function needHome(): void {
  try {
    homedir()
  } catch {
    console.error('this system names no home folder for you: set HOME to a folder where you can write')
    process.exit(1)
  }
}

async function throughService(command: ListedCommand): Promise<void> {
  const { runInService }: typeof InService = require(join(__dirname, 'in-service.cjs'))
  if (!(await runInService(words))) runHere(command)
}

function runHere(command: ListedCommand | undefined): void {
  // It can also print the list of commands.
  if (!command || command.reads) loadProgram(join(__dirname, 'reading.cjs'))
  else if (command.quick) loadProgram(join(__dirname, 'saving.cjs'))
  else loadProgram(join(__dirname, 'everything.cjs'))
}
