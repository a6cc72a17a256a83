// What `quarn` loads first. What people ask for all the time has two small programs, one for commands that only read and one
// for those that save: they start sooner than the one with all commands.
import { join } from 'node:path'
import { COMMANDS, type ListedCommand, wordsAsked } from '../command-list.ts'
import { importProgram, loadProgram } from '../load-program.ts'
import { askService, THROUGH_SERVICE } from '../run-in-service.ts'

/** The script that this is a part of, whichever program has loaded it. */
process.argv[1] = join(__dirname, 'share-cli.js')

const words = wordsAsked()
const asked = COMMANDS.find(({ name }) => name === words.find(word => !/^-|^help$/.test(word)))
// Only AI agents run this one, which no list shows.
if (words[0] === 'hook') require(join(__dirname, 'hook.cjs'))
else if (asked?.quick && words[0] === asked.name && process.env[THROUGH_SERVICE] === '1') void throughService(asked)
else runHere(asked)

async function throughService(command: ListedCommand): Promise<void> {
  const done = await askService(words).catch(() => undefined)
  if (!done) return runHere(command)
  // Ending by itself, with everything cleared away, takes the platform a while.
  const end = () => process.exit(done.code)
  // The write itself is told what went wrong.
  process.stdout.on('error', () => {})
  process.stdout.write(done.stdout, error => {
    // Whoever reads the output may stop before its end.
    const notWritten = error && (error as NodeJS.ErrnoException).code !== 'EPIPE'
    if (notWritten) process.stderr.write(`the answer could not be written: ${error.message}\n`, () => process.exit(1))
    else if (done.stderr) process.stderr.write(done.stderr, end)
    else end()
  })
}

function runHere(command: ListedCommand | undefined): void {
  // It can also print the list of commands.
  if (!command || command.reads) loadProgram(join(__dirname, 'reading.cjs'))
  else if (command.quick) loadProgram(join(__dirname, 'saving.cjs'))
  else importProgram(join(__dirname, 'everything.js'))
}
