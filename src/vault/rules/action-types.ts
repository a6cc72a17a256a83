/** The folder of a project that holds its actions: a definition each, and the scripts they run beside them. */
export const ACTIONS_DIR = '.velloran/actions'
export const ACTION_EXT = '.yml'
/** The largest definition, in bytes of UTF-8. */
export const ACTION_MAX_BYTES = 65_536
export const ACTION_KINDS = ['added', 'changed', 'deleted'] as const
export const ACTION_OS = ['windows', 'mac', 'linux'] as const
export const ACTION_SHELLS = ['bash', 'sh', 'pwsh', 'cmd'] as const

export type ActionKind = (typeof ACTION_KINDS)[number]
export type ActionOs = (typeof ACTION_OS)[number]
export type ActionShell = (typeof ACTION_SHELLS)[number]

/** A checked action. */
export type ActionDefinition = {
  id: string
  /** The title. */
  name: string
  on: ActionTriggers
  /** "maker", "team" or a runner's name. */
  runsOn: string
  needs: ActionNeeds
  steps: ActionStep[]
  /** Only a machine of this system claims a run. */
  os?: ActionOs
  shell?: ActionShell
  save: { message: string; to: 'same-branch' }
  /** In minutes. */
  timeout: number
  /** Saves on main wait for this action. */
  required?: true
}

export type ActionTriggers = {
  /** No branches or paths named means every one of them. */
  push?: { branches: string[]; paths: string[]; kinds: ActionKind[] }
  /** Cron lines, in UTC. */
  schedule?: string[]
  api?: true
  manual?: { inputs: Record<string, ActionInput> }
  /** The actions after whose save this one runs. */
  action?: string[]
}

export type ActionInput = { description?: string; default?: string; required?: boolean }
export type ActionNeeds = { read: string[]; write: string[]; tools: string[]; secrets: string[] }
/** With `each` the step runs once for every file that the trigger matched. */
export type ActionStep = { run: string; name?: string; each?: 'changed' }

export type ActionProblem = { line: number; col: number; message: string }
export type ActionParse =
  { ok: true; def: ActionDefinition; notes: string[] } | { ok: false; problems: ActionProblem[] }

export function isActionId(text: string): boolean {
  return /^[a-z0-9][a-z0-9._-]{0,62}$/.test(text)
}

/** The id that a definition's file name gives its action; nothing for a name that can't be one. */
export function actionIdOf(fileName: string): string | null {
  if (!fileName.endsWith(ACTION_EXT)) return null
  const id = fileName.slice(0, -ACTION_EXT.length)
  return isActionId(id) ? id : null
}

/** The file of a project that defines an action. */
export function definitionFile(id: string): string {
  return `${ACTIONS_DIR}/${id}${ACTION_EXT}`
}

/** A secret becomes an environment variable of the steps. */
export function isSecretName(text: string): boolean {
  return /^[A-Z_][A-Z0-9_]{0,63}$/.test(text)
}

/** A name that a secret could have in place of the given one. */
export function secretNameLike(text: string): string {
  return text.toUpperCase().replace(/[^A-Z0-9_]/g, '_')
}
