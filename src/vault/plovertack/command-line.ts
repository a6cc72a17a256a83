import type { HarnessContext } from '../../install/agents/harness-context.ts'
import type { HookTarget, Shell } from './harness.ts'
import { markOf } from './marks.ts'

/** The line that an agent runs at one of its events, quoted for what will read it. */
export function lineFor(
  target: Pick<HookTarget, 'command' | 'mark'>,
  harness: string,
  event: string,
  context: HarnessContext,
  windowsShell: Shell,
): string {
  return lineIn([...target.command, harness, event, markOf(target)], windowsShell, context)
}

function lineIn(words: string[], windowsShell: Shell, context: HarnessContext): string {
  return commandLine(words, shellFor(windowsShell, context), context.platform)
}

function shellFor(windowsShell: Shell, context: HarnessContext): Shell {
  if (context.platform === 'win32') return windowsShell
  return windowsShell === 'split' ? 'split' : 'bash'
}

export function commandLine(words: string[], shell: Shell, platform: string = process.platform): string {
  const line = words.map(word => quoteArg(word, shell)).join(' ')
  // Without the call operator PowerShell prints a quoted program's path in place of running it.
  return shell === 'powershell' ? `& ${line}` : guard(words, shell, platform) + line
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
  return `'${word.replaceAll("'", shell === 'powershell' ? "''" : "'\\''")}'`
}

/** Ends the line quietly when its program has gone away, so that a removed tool never disturbs the agent. */
export function guard(words: string[], shell: Shell, platform: string = process.platform): string {
  const [program, ...rest] = words
  if (shell !== 'bash' || platform === 'win32' || program === undefined) return ''
  const tests = [programTest(program)]
  if (/(^|\/)env$/.test(program)) {
    const run = rest.find(word => !word.includes('='))
    if (run && !run.startsWith('-')) tests.push(programTest(run))
  }
  for (const word of rest)
    if (/\/.*\.(js|cjs|mjs|ts|py|sh)$/s.test(word)) tests.push(`test -f ${quoteArg(word, 'bash')}`)
  return `${tests.join(' && ')} || exit 0; `
}

function programTest(word: string): string {
  const quoted = quoteArg(word, 'bash')
  return word.includes('/') ? `test -x ${quoted}` : `command -v ${quoted} >/dev/null 2>&1`
}
