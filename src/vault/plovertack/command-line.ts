import { powerShellText } from '../../base/run-program.ts'
import type { HarnessContext } from '../../install/agents/agent.ts'
import { type HookTarget, markOf, type Shell } from './harness.ts'

/** The line that an agent runs at one of its events, quoted for what will read it. */
export function lineFor(
  target: Pick<HookTarget, 'command' | 'mark'>,
  harness: string,
  event: string,
  context: HarnessContext,
  windowsShell: Shell,
): string {
  return commandLine([...target.command, harness, event, markOf(target)], shellFor(windowsShell, context))
}

function shellFor(windowsShell: Shell, context: HarnessContext): Shell {
  if (context.platform === 'win32') return windowsShell
  return windowsShell === 'split' ? 'split' : 'bash'
}

/** It ends quietly when what it runs has gone away, so that a removed tool never disturbs the agent. */
export function commandLine(words: string[], shell: Shell): string {
  const line = words.map(word => quoteArg(word, shell)).join(' ')
  const files = words.filter((word, at) => /[\\/]/.test(word) && (at === 0 || isScript(word)))
  const looks = (look: (quoted: string) => string) => files.map(file => look(quoteArg(file, shell))).join('')
  switch (shell) {
    case 'bash':
      return `${shTests(words).join(' && ')} || exit 0; ${line}`
    case 'cmd':
      return looks(file => `if exist ${file} `) + line
    case 'powershell':
      // Without the call operator PowerShell prints a quoted program's path in place of running it.
      return `${looks(file => `if (!(Test-Path -LiteralPath ${file})) { exit 0 }; `)}& ${line}`
    case 'win-any': {
      // Up to the hash it is for sh, and cmd takes that for a variable's text; the rest is for cmd, and a comment in sh.
      const forSh = `${looks(file => `if test -e ${file}; then `)}${line}${'; fi'.repeat(files.length)}`
      return `set sh=; ${forSh} # & ${commandLine(words, 'cmd')}`
    }
    case 'split':
      return line
  }
}

/** What such a line looks for before it runs anything. */
export function filesLookedFor(line: string): string[] {
  const looks = /(?:test -[xf]|if exist|-LiteralPath) (?:'((?:[^']|'\\''|'')+)'|"([^"]+)"|([^\s)]+))/g
  // A quote in a name is written as sh or as PowerShell takes it.
  const unquoted = (text?: string) => text?.replace(/'\\''|(['\u2018-\u201b])\1/g, (_, quote = "'") => quote)
  return [...line.matchAll(looks)].map(([, single, double, plain]) => unquoted(single) ?? double ?? plain!)
}

const PLAIN = /^[A-Za-z0-9_./=:@%+-]+$/
const PLAIN_CMD = /^[A-Za-z0-9_.:\\/=@+-]+$/
const PLAIN_ANY = /^[A-Za-z0-9_./:=@+-]+$/

export function quoteArg(word: string, shell: Shell): string {
  if (shell === 'cmd') return PLAIN_CMD.test(word) ? word : `"${word.replaceAll('"', '')}"`
  if (shell === 'win-any') {
    const slashed = word.replaceAll('\\', '/')
    return PLAIN_ANY.test(slashed) ? slashed : `"${slashed.replace(/["$`]/g, '')}"`
  }
  if (PLAIN.test(word)) return word
  return shell === 'powershell' ? powerShellText(word) : `'${word.replaceAll("'", "'\\''")}'`
}

function shTests([program = '', ...rest]: string[]): string[] {
  const tests = [programTest(program)]
  if (/(^|\/)env$/.test(program)) {
    const run = rest.find(word => !word.includes('='))
    if (run && !run.startsWith('-')) tests.push(programTest(run))
  }
  return [...tests, ...rest.filter(isScript).map(word => `test -f ${quoteArg(word, 'bash')}`)]
}

function programTest(word: string): string {
  const quoted = quoteArg(word, 'bash')
  return /[\\/]/.test(word) ? `test -x ${quoted}` : `command -v ${quoted} >/dev/null 2>&1`
}

function isScript(word: string): boolean {
  return /[\\/].*\.(js|cjs|mjs|ts|py|sh)$/s.test(word)
}
