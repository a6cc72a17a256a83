import { existsSync, lstatSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { entriesOf, readRegularFile } from '../../base/files-and-folders.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { parseAction } from '../rules/action-definition.ts'
import { triggersOf } from '../rules/action-triggers.ts'
import {
  ACTION_EXT,
  ACTION_MAX_BYTES,
  ACTIONS_DIR,
  type ActionDefinition,
  type ActionInput,
  type ActionProblem,
  actionIdOf,
  definitionFile,
} from '../rules/action-types.ts'

/** The largest script that is written or read with a definition, in bytes. */
export const ACTION_SCRIPT_MAX = 262_144

/** One file of a project's actions, read and checked. */
type ActionEntry = { file: string } & (
  | { ok: true; id: string; def: ActionDefinition; notes: string[] }
  | { ok: false; id: string | null; problems: ActionProblem[] }
)

/** The same as the page and the command line show it. */
export type ActionRow = { name: string | null; file: string } & (
  | {
      ok: true
      title: string
      runsOn: string
      when: string
      api: boolean
      schedule: string[]
      inputs: ({ name: string } & ActionInput)[]
      notes: string[]
      definition: ActionDefinition
    }
  | { ok: false; problems: Pick<ActionProblem, 'line' | 'message'>[] }
)

export function projectActionsList(root: string): { ok: true; dir: string; actions: ActionRow[] } {
  const { actions, ...found } = actionsOf(root)
  return { ...found, actions: actions.map(rowOf) }
}

function rowOf(entry: ActionEntry): ActionRow {
  const { file } = entry
  if (!entry.ok) {
    return { name: entry.id, file, ok: false, problems: entry.problems.map(({ line, message }) => ({ line, message })) }
  }
  const { def, notes } = entry
  return {
    name: entry.id,
    file,
    ok: true,
    title: def.name,
    runsOn: def.runsOn,
    when: triggersOf(def),
    api: def.on.api === true,
    schedule: def.on.schedule ?? [],
    inputs: Object.entries(def.on.manual?.inputs ?? {}).map(([name, input]) => ({ name, ...input })),
    notes,
    definition: def,
  }
}

/** Every definition in a project's actions folder; a project without one has none. */
function actionsOf(root: string): { ok: true; dir: string; actions: ActionEntry[] } {
  const folder = join(resolve(root), ACTIONS_DIR)
  const actions = filesIn(folder).flatMap(name => entryOf(folder, name) ?? [])
  return { ok: true, dir: ACTIONS_DIR, actions }
}

function filesIn(folder: string): string[] {
  const files = entriesOf(folder).filter(entry => entry.isFile())
  // The plain order is that of the character codes.
  return files.map(({ name }) => name).sort()
}

function entryOf(folder: string, name: string): ActionEntry | undefined {
  const file = `${ACTIONS_DIR}/${name}`
  if (/\.yaml$/i.test(name)) {
    const message = `a definition ends in .yml: rename this file to ${name.slice(0, -5)}.yml`
    return { file, id: null, ok: false, problems: [{ line: 1, col: 1, message }] }
  }
  if (!name.endsWith(ACTION_EXT)) return undefined
  let text: string
  try {
    text = definitionText(join(folder, name))
  } catch (error) {
    const message = `could not be read: ${String((error as Error).message).slice(0, 160)}`
    return { file, id: null, ok: false, problems: [{ line: 1, col: 1, message }] }
  }
  const parsed = parseAction(text, name)
  if (parsed.ok) return { file, id: parsed.def.id, ok: true, def: parsed.def, notes: parsed.notes }
  return { file, id: name.slice(0, -ACTION_EXT.length), ok: false, problems: parsed.problems }
}

/** A file too large to be one is not read: as many blanks make the check say so. */
function definitionText(file: string): string {
  if (statSync(file).size > ACTION_MAX_BYTES) return ' '.repeat(ACTION_MAX_BYTES + 1)
  return readFileSync(file, 'utf8').replace(/^\ufeff/, '')
}

type ActionText = { ok: true; file: string; text: string; script?: { path: string; text: string | null } }

/** One definition as it is written, with the script that its steps start. */
export function projectActionRead(root: string, name: string): ActionText | Refused {
  const id = idNamed(name)
  if (id === null) return refused('no such action')
  const file = definitionFile(id)
  if (!existsSync(join(root, file))) return refused(`${file} is not in this folder`)
  const text = readRegularFile(join(root, file)).toString('utf8')
  const path = actionScriptOf(text)
  return { ok: true, file, text, ...(path !== null && { script: { path, text: scriptText(join(root, path)) } }) }
}

function scriptText(file: string): string | null {
  const found = statSync(file, { throwIfNoEntry: false })
  return found?.isFile() && found.size <= ACTION_SCRIPT_MAX ? readFileSync(file, 'utf8') : null
}

type ActionSaved = { ok: true; file: string; replaced: boolean; script?: string }
type ActionNotSaved = Refused & { problems?: Pick<ActionProblem, 'line' | 'message'>[] }

/** Writes a definition, and the script it starts; the next save of the project takes them up. */
export function projectActionSave(
  root: string,
  name: string,
  text: string,
  script?: { path: string; text: string },
): ActionSaved | ActionNotSaved {
  const id = idNamed(name)
  if (id === null)
    return refused(
      "an action's name is lowercase letters, digits, dots, dashes and underscores (it is its file's name)",
    )
  const parsed = parseAction(text, id + ACTION_EXT)
  if (!parsed.ok) {
    const problems = parsed.problems.map(({ line, message }) => ({ line, message }))
    const said = problems.map(({ line, message }) => `line ${line}: ${message}`).join('; ')
    return { ok: false, error: `not valid: ${said}`, problems }
  }
  const path = script && actionScriptPath(script.path)
  if (path === null)
    return refused(
      "an action's script is a file in .velloran/actions, named in letters, digits, dots, dashes and underscores, and not a definition (.yml)",
    )
  if (script && Buffer.byteLength(script.text) > ACTION_SCRIPT_MAX)
    return refused('a script written here is at most 256 KB: a bigger one is a file you add to the project yourself')

  const file = definitionFile(id)
  const replaced = existsSync(join(root, file))
  mkdirSync(join(root, ACTIONS_DIR), { recursive: true })
  // The script first: a definition never names one that is not there.
  if (script && path) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    write(join(root, path), script.text === '' ? '' : withLineEnd(script.text))
  }
  write(join(root, file), withLineEnd(text))
  return { ok: true, file, replaced, ...(path && { script: path }) }
}

/** Writes in place, so that a script stays one that can be started. */
function write(file: string, text: string): void {
  // A link that came with the project leads to somebody's file elsewhere.
  if (!lstatSync(file, { throwIfNoEntry: false })?.isFile()) rmSync(file, { force: true })
  writeFileSync(file, text)
}

function idNamed(name: string): string | null {
  return actionIdOf(String(name).trim().toLowerCase() + ACTION_EXT)
}

function withLineEnd(text: string): string {
  return text.endsWith('\n') ? text : `${text}\n`
}

const LONGEST_SCRIPT_PATH = 200
const RUN_LINE = /^\s*(?:-\s*)?run\s*:/
const NAMED = /(?:^|[\s'"=])(?:\.\/)?(\.velloran\/actions\/[A-Za-z0-9_][A-Za-z0-9._/-]*)/m

/** The script that a definition's run lines start; nothing when they name none in the actions folder. */
export function actionScriptOf(text: string): string | null {
  const lines = text.split(/\r?\n/).filter(line => RUN_LINE.test(line))
  const named = NAMED.exec(lines.join('\n'))?.[1]
  return named === undefined ? null : actionScriptPath(named)
}

/** A script's path in its project, however it was written; nothing when it can't be an action's script. */
export function actionScriptPath(path: string): string | null {
  const rest = String(path)
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\.\//, '')
    .replace(/^\.velloran\/actions\//, '')
  const isScript =
    rest.length <= LONGEST_SCRIPT_PATH &&
    rest.split('/').every(part => /^[A-Za-z0-9_][A-Za-z0-9._-]*$/.test(part)) &&
    // Where letter case doesn't count, "deploy.YML" is the definition of `deploy`.
    !/\.ya?ml$/i.test(rest)
  return isScript ? `${ACTIONS_DIR}/${rest}` : null
}
