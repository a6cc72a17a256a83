import { createInterface } from 'node:readline/promises'
import { Writable } from 'node:stream'
import { refuse } from './answer.ts'

/** Whether the person wants what cannot simply be undone: they said --yes, or say so now. Scripts have to say --yes. */
export async function agreed(what: string, yes: boolean | undefined): Promise<boolean> {
  if (yes) return true
  if (!process.stdin.isTTY || !process.stderr.isTTY) {
    refuse(`${what}. Say it again with --yes to go ahead`)
    return false
  }
  // Without an answer, as after Ctrl+D, it is a no.
  const said = await inputLine(`${what}. Go ahead? [y/N] `)
  if (/^y(es)?$/i.test(said)) return true
  refuse('nothing was done')
  return false
}

/** One line of the standard input; at a terminal the question stands before it. */
export async function inputLine(question: string, output: NodeJS.WritableStream = process.stderr): Promise<string> {
  const terminal = createInterface({ input: process.stdin, output, terminal: process.stdin.isTTY === true })
  // A terminal that is read by the key sends no signal.
  terminal.once('SIGINT', () => process.emit('SIGINT'))
  if (process.stdin.isTTY) terminal.setPrompt(question)
  if (process.stdin.isTTY) terminal.prompt()
  try {
    for await (const line of terminal) return line.trim()
    return ''
  } finally {
    terminal.close()
  }
}

/** The same for what nobody may read over a shoulder. */
export async function hiddenLine(question: string): Promise<string> {
  if (process.stdin.isTTY) process.stderr.write(question)
  const line = await inputLine('', new Writable({ write: (_chunk, _encoding, done) => done() }))
  if (process.stdin.isTTY) process.stderr.write('\n')
  return line
}

/** A secret typed unseen, or everything on the standard input, which may have many lines, without its last line end. */
export async function hiddenText(question: string): Promise<string> {
  if (process.stdin.isTTY) return hiddenLine(question)
  const chunks: Buffer[] = []
  for await (const chunk of process.stdin) chunks.push(chunk as Buffer)
  return Buffer.concat(chunks)
    .toString('utf8')
    .replace(/\r?\n$/, '')
}
