/** The most characters of a command that the box shows. */
const SHOWN = 200

/** The options of the platform's message box; the answer is the index of the chosen button. */
export type AskBox = {
  type: 'warning'
  title: string
  message: string
  detail: string
  buttons: [string, string]
  defaultId: 0
  cancelId: 0
  noLink: true
}

/** The box that asks before an action is started, or saved with a script that its next run starts. */
export function actionAskBox(
  verb: 'start' | 'save',
  project: string,
  action: string,
  command?: string | null,
  script = '',
): AskBox {
  const starts = verb === 'start'
  const first = command ? `Its first command: ${command}` : 'It names no command Velloran could read.'
  const caution = starts
    ? 'It runs with what your account may do. If you did not just ask for this, choose Cancel.'
    : 'The next run starts what this script says. If you did not just write it, choose Cancel.'
  return {
    type: 'warning',
    title: 'Velloran',
    message: starts
      ? `Run the action ${action} in ${project} now?`
      : `Save the action ${action} in ${project} with its script ${script}?`,
    detail: `${first}\n\n${caution}`,
    buttons: ['Cancel', starts ? 'Run' : 'Save'],
    // Return and Escape, pressed without reading, start nothing.
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  }
}

/** The first command of a definition, found without reading its YAML, so that a broken one shows it too. */
export function firstCommand(text: unknown): string | null {
  const lines = (typeof text === 'string' ? text : '').split(/\r?\n/)
  for (const [at, line] of lines.entries()) {
    const written = /^\s*(?:-\s+)?run:(.*)$/.exec(line)?.[1]?.trim()
    if (written === undefined) continue
    const isBlock = /^[|>][+-]?$/.test(written)
    const command = isBlock ? (lines.slice(at + 1).find(next => next.trim() !== '') ?? '').trim() : written
    const bare = /^(["'])(.*)\1$/.exec(command)?.[2] ?? command
    if (bare !== '') return bare.length > SHOWN ? `${bare.slice(0, SHOWN)}...` : bare
  }
  return null
}
