import { visibleText } from '../base/plain-text.ts'
import type { Box } from '../desktop/desktop.ts'

const SHOWN = 200

type Asked = {
  /** The name of the project's folder. */
  project: string
  action: string
  /** The definition's text, if it could be read. */
  definition?: string | undefined
}

/** Asks before an action runs. */
export function startBox({ project, action, definition }: Asked): Box {
  return box(
    `Run the action ${action} in ${project} now?`,
    definition,
    'It runs with what your account may do. If you did not just ask for this, choose Cancel.',
    'Run',
  )
}

/** Asks before a script is written that an action starts. */
export function saveBox({ project, action, definition, script }: Asked & { script: string }): Box {
  return box(
    `Save the action ${action} in ${project} with its script ${script}?`,
    definition,
    'The next run starts what this script says. If you did not just write it, choose Cancel.',
    'Save',
  )
}

function box(text: string, definition: string | undefined, after: string, yes: string): Box {
  const command = firstCommand(definition)
  const first = command ? `Its first command: ${visibleText(command)}` : 'It names no command Velloran could read.'
  return {
    kind: 'warning',
    title: 'Velloran',
    text,
    detail: `${first}\n\n${after}`,
    buttons: ['Cancel', yes],
    cancel: 0,
    standard: 0,
  }
}

/** The first command of a definition, also of one that is not valid yet. */
export function firstCommand(definition = ''): string | null {
  const lines = definition.split(/\r?\n/)
  for (const [at, line] of lines.entries()) {
    const run = /^\s*(?:-\s+)?run:(.*)$/.exec(line)?.[1]?.trim()
    if (run === undefined) continue
    const isBlock = /^[|>][+-]?$/.test(run)
    const command = isBlock ? (lines.slice(at + 1).find(next => next.trim() !== '') ?? '').trim() : run
    const plain = /^(["'])(.*)\1$/.exec(command)?.[2] ?? command
    if (plain !== '') return plain.length > SHOWN ? `${plain.slice(0, SHOWN)}...` : plain
  }
  return null
}
