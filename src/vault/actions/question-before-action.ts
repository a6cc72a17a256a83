import { visibleText } from '../../base/plain-text.ts'
import { parseAction } from '../rules/action-definition.ts'

/** The most characters of a command that the box shows. */
const SHOWN = 200

/** What a box says that asks before an action is started, or saved with a script that its next run starts. */
export function actionAskBox(
  verb: 'start' | 'save',
  project: string,
  action: string,
  command?: string | null,
  script = '',
): { text: string; detail: string; yes: string } {
  const starts = verb === 'start'
  const first = command ? `Its first command: ${command}` : 'It names no command Velloran could read.'
  const caution = starts
    ? 'It runs with what your account may do. If you did not just ask for this, choose Cancel.'
    : 'The next run starts what this script says. If you did not just write it, choose Cancel.'
  return {
    text: starts
      ? `Run the action ${action} in ${project} now?`
      : `Save the action ${action} in ${project} with its script ${script}?`,
    detail: `${first}\n\n${caution}`,
    yes: starts ? 'Run' : 'Save',
  }
}

/** The first command of a definition, cut to what the box shows. */
export function firstCommand(text: unknown): string | null {
  const written = typeof text === 'string' ? text : ''
  const command = visibleText(definedCommand(written) ?? commandWritten(written) ?? '')
  if (command === '') return null
  return command.length > SHOWN ? `${command.slice(0, SHOWN)}...` : command
}

/** What a valid definition runs first: a line that only looks like a step, as in its title, is none. */
function definedCommand(text: string): string | undefined {
  const parsed = parseAction(text, 'action.yml')
  return parsed.ok ? parsed.def.steps[0]?.run.trim().split('\n')[0]?.trim() : undefined
}

/** The same found without reading the YAML, so that a broken definition shows it too. */
function commandWritten(text: string): string | undefined {
  const lines = text.split(/\r?\n/)
  for (const [at, line] of lines.entries()) {
    const written = /^\s*(?:-\s+)?run:(.*)$/.exec(line)?.[1]?.trim()
    if (written === undefined) continue
    const isBlock = /^[|>][+-]?$/.test(written)
    const command = isBlock ? (lines.slice(at + 1).find(next => next.trim() !== '') ?? '').trim() : written
    const bare = /^(["'])(.*)\1$/.exec(command)?.[2] ?? command
    if (bare !== '') return bare
  }
  return undefined
}
