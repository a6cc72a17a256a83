/*
 * Turns the YAML text of an action into a checked ActionDefinition with notes, or into a list of
 * problems with their places. parseAction checks the file's name, the size and the nesting, parses
 * the YAML, and then readDefinition hands the value of each key to its own reader. The readers
 * share one YamlValues, which collects problems, and they return a fallback after a refusal so
 * that the rest is still checked. A definition therefore counts only when no problem was
 * collected. Notes are remarks that don't refuse anything.
 */
import { isMap, isScalar, isSeq, LineCounter, type Node, parseDocument, type YAMLMap } from 'yaml'
import { readPaths, readTriggers, readYesOrNo } from './action-triggers.ts'
import {
  ACTION_EXT,
  ACTION_MAX_BYTES,
  ACTION_OS,
  ACTION_SHELLS,
  type ActionDefinition,
  type ActionNeeds,
  type ActionParse,
  type ActionProblem,
  type ActionStep,
  actionIdOf,
  isSecretName,
  secretNameLike,
} from './action-types.ts'
import { didYouMean } from './nearest-word.ts'
import { readTimeout } from './run-timeout.ts'
import { isNestedDeeper, type Value, type YamlValues, yamlValues } from './yaml-values.ts'

/**
 * The keys that keysOf accepts at the top level, in the order that the message for an unknown key
 * lists them. A new key has to be named here and also read in readDefinition.
 */
const ROOT_KEYS = ['name', 'on', 'runs-on', 'os', 'shell', 'needs', 'steps', 'save', 'timeout', 'required']
/**
 * From 1 to 63 characters, beginning with a letter or digit: "gpu-box.2" fits, "my box" fails on
 * its space.
 */
const RUNNER_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,62}$/
/** A definition needs seven levels. */
const DEEPEST = 64
/**
 * Recognised so that readSave can answer this form with a message of its own;
 * "branch:actions/release" fits.
 */
const OWN_BRANCH = /^branch:actions\/[a-z0-9][a-z0-9._/-]{0,62}$/
/** Names that the addresses of a project's run records use. */
const RESERVED_ACTION_IDS: readonly string[] = ['saves', 'made', 'owed']

/** Reads and checks an action's definition, so that a person sees everything that is wrong with it at once. */
export function parseAction(text: string, fileName: string): ActionParse {
  // The same counter goes to yamlValues and to parseDocument. The parse fills it with the line
  // starts, which turn an offset in the text into a line and column.
  const lines = new LineCounter()
  const values = yamlValues(lines, unknownKey)
  // Comes before the checks that return early, so a bad file name is reported together with
  // whatever stops the reading.
  const id = readId(values, fileName)
  if (Buffer.byteLength(text) > ACTION_MAX_BYTES) {
    values.problem(
      null,
      `the file is larger than ${ACTION_MAX_BYTES / 1024} KB: a definition is a page of text, and the script it runs is its own file beside it`,
    )
    return failed(values.problems)
  }
  // The size limit doesn't bound the depth: 13,000 openings of five characters are 65,000 bytes
  // and pass it. Both checks stand before parseDocument, so the parser isn't given such a text.
  if (isNestedDeeper(text, DEEPEST)) {
    values.problem(null, 'not valid YAML: lists and keys stand inside each other too deep')
    return failed(values.problems)
  }
  // With uniqueKeys a second "on" in the same map is an error instead of one value winning over
  // the other. Without prettyErrors the message has no place or excerpt added, as the place is
  // worked out below.
  const document = parseDocument(text, { lineCounter: lines, uniqueKeys: true, prettyErrors: false })
  if (document.errors.length > 0) {
    const broken = document.errors.map(({ pos, message }) => {
      const place = lines.linePos(pos[0])
      return { line: place.line || 1, col: place.col || 1, message: `not valid YAML: ${message.split('\n')[0]}` }
    })
    return { ok: false, problems: [...values.problems, ...broken] }
  }
  // An empty text has null contents, and a list or a bare word is another kind of node; these end
  // here, since the readers need a map.
  const root = document.contents as Node | null
  if (!isMap(root)) {
    values.problem(root, 'a definition is a list of keys: name, on, runs-on, needs, steps, save')
    return failed(values.problems)
  }
  const notes: string[] = []
  const def = readDefinition(values, root, id, fileName, notes)
  // A problem from readId counts here too, so a faultless text under a bad file name is still
  // refused.
  return values.problems.length > 0 ? failed(values.problems) : { ok: true, def, notes }
}

/** A problem as the command line shows it. */
export function problemLine(fileName: string, { line, message }: Pick<ActionProblem, 'line' | 'message'>): string {
  return `${fileName}:${line}: ${message}`
}

/**
 * Sorts a copy by line, then column, because problems are collected in the order of the checks and
 * not of the file.
 */
function failed(problems: readonly ActionProblem[]): ActionParse {
  return { ok: false, problems: [...problems].sort((a, b) => a.line - b.line || a.col - b.col) }
}

/**
 * Passed to yamlValues, which words its refusals with it. The text of didYouMean brings its own
 * leading space and brackets, so it is joined without one.
 */
function unknownKey(key: string, where: string, allowed: readonly string[]): string {
  return `${where}: "${key}" is not a key here${didYouMean(key, allowed)}; it takes ${allowed.join(', ')}`
}

/**
 * A reserved id is reported and still returned, so readFollowed can go on comparing it; null means
 * that the name can't be an id.
 */
function readId(values: YamlValues, fileName: string): string | null {
  const id = actionIdOf(fileName)
  if (id === null)
    values.problem(
      null,
      `the file's name: "${fileName}" must be <name>.yml, the name in lower case letters, digits, dots, dashes and underscores (it is what \`quarn actions run <name>\` takes)`,
    )
  else if (RESERVED_ACTION_IDS.includes(id))
    values.problem(
      null,
      `the file's name: "${id}" is a name the project's run records use; give the action another name`,
    )
  return id
}

function readDefinition(
  values: YamlValues,
  root: YAMLMap,
  id: string | null,
  fileName: string,
  notes: string[],
): ActionDefinition {
  const given = values.keysOf(root, 'the definition', ROOT_KEYS)
  const on = given.get('on')
  if (!on)
    values.problem(
      root,
      '"on" is missing: say when it runs, for example  on: { push: { branches: [main], paths: [Characters/**] } }',
    )
  // The order of the next calls is the order of the notes: triggers, runs-on, then needs. A
  // missing "on" becomes an empty set of triggers, so the other keys are still read.
  const triggers = on ? readTriggers(values, on, id, notes) : {}
  const runsOn = readRunsOn(values, given.get('runs-on'), notes)
  const os = readOneOf(
    values,
    given.get('os'),
    'os',
    ACTION_OS,
    'windows, mac or linux (only a machine of that system claims the run)',
  )
  const shell = readOneOf(values, given.get('shell'), 'shell', ACTION_SHELLS, 'bash, sh, pwsh or cmd')
  // An os left out is not windows either, so shell: cmd on its own is refused as well.
  if (shell === 'cmd' && os !== 'windows')
    values.problem(
      given.get('shell')?.at,
      'shell: cmd runs on Windows only: say os: windows beside it (so no other machine claims the run), or pick bash, sh or pwsh',
    )
  const needs = readNeeds(values, given.get('needs'), notes)
  const steps = readSteps(values, root, given.get('steps'))
  const message = readSave(values, given.get('save'))
  const timeout = readTimeout(values, given.get('timeout'))
  const required = readYesOrNo(
    values,
    given.get('required'),
    'required is true or false: true makes main wait for this action on every save',
  )
  // Only true asks for a push trigger; required: false passes beside any trigger.
  if (required && !triggers.push)
    values.problem(
      given.get('required')?.at,
      'a required action needs a push trigger (on: push), or nothing would ever run it for a save main waits on',
    )
  const name = values.text1(given.get('name'), 'name') ?? id ?? fileName
  // The id made by cutting the ending is used only when readId returned null, and then parseAction
  // throws this object away. Optional fields are spread in only when set, so an absent one has no
  // key at all, and required: false is left out like one never written.
  return {
    id: id ?? fileName.slice(0, -ACTION_EXT.length),
    name,
    on: triggers,
    runsOn,
    needs,
    steps,
    ...(os && { os }),
    ...(shell && { shell }),
    save: { message: message ?? `Action: ${name}`, to: 'same-branch' },
    timeout,
    ...(required && { required }),
  }
}

export const RUNS_ON_DEFAULT = 'maker'
/** The machines that an action can be given to, in the words a person chooses by. */
export const RUNS_ON = [
  {
    value: RUNS_ON_DEFAULT,
    means:
      'a runner of whoever pushed the save runs it: the default, right for a solo developer or a small team; nothing is rented',
  },
  {
    value: 'team',
    means:
      "any machine the project's team has switched on as a runner (for every project of the team): for work that needs a tool or a GPU only some machines have, or that should not depend on who pushed; such a machine runs the code of every writer of the team's open projects, with nothing of its owner's environment but what a program needs to start",
  },
  {
    value: '<runner name>',
    means: 'that one registered machine and no other: when exactly one machine holds the licence or the hardware',
  },
] as const

function readRunsOn(values: YamlValues, given: Value | undefined, notes: string[]): string {
  if (!given) {
    // Quotes the first entry of RUNS_ON, so the entry for the default has to stay first in that
    // list.
    notes.push(`no runs-on: it runs on ${RUNS_ON_DEFAULT} (${RUNS_ON[0].means})`)
    return RUNS_ON_DEFAULT
  }
  const machine = values.text1(given, 'runs-on')
  // Tested before the pattern, because "hosted" fits RUNNER_NAME and would otherwise pass as the
  // name of a runner.
  if (machine === 'hosted')
    values.problem(
      given.at,
      "runs-on: hosted is gone: an action runs on your own machines (maker, team or a runner's name)",
    )
  else if (machine !== undefined && !RUNNER_NAME.test(machine)) {
    const choices = RUNS_ON.map(choice => `${choice.value}: ${choice.means}`).join('. ')
    values.problem(given.at, `runs-on: "${machine}" is not maker, team or a runner's name. ${choices}`)
  } else if (machine !== undefined && machine !== RUNS_ON_DEFAULT && machine !== 'team') {
    // A near miss is a note and not a problem, since a runner may really be called "makr".
    const meant = didYouMean(machine, [RUNS_ON_DEFAULT, 'team'])
    if (meant) notes.push(`runs-on: only a runner called "${machine}" takes it${meant}`)
  }
  return machine ?? RUNS_ON_DEFAULT
}

/**
 * Gives undefined both for a key left out and for a word that isn't in the list; only the second
 * reports a problem. Returning the found candidate, not the text, gives the result its narrow
 * type.
 */
function readOneOf<Word extends string>(
  values: YamlValues,
  given: Value | undefined,
  key: string,
  words: readonly Word[],
  shown: string,
): Word | undefined {
  const text = values.text1(given, key)
  const word = words.find(candidate => candidate === text)
  if (text !== undefined && !word) values.problem(given?.at, `${key}: "${text}" is not ${shown}`)
  return word
}

function readNeeds(values: YamlValues, given: Value | undefined, notes: string[]): ActionNeeds {
  if (given && !isMap(given.node)) values.problem(given.at, 'needs takes read, write, tools and secrets')
  // Without a usable map the reads below run on an empty one and give empty lists.
  const keys = isMap(given?.node)
    ? values.keysOf(given.node, 'needs', ['read', 'write', 'tools', 'secrets'])
    : new Map<string, Value>()
  const read = readPaths(values, keys.get('read'), 'needs.read', false)
  // The last argument marks paths that are written: .velloran is refused here but may be named
  // under needs.read.
  const write = readPaths(values, keys.get('write'), 'needs.write', true)
  const tools = values.list(keys.get('tools'), 'needs.tools') ?? []
  const secrets = values.list(keys.get('secrets'), 'needs.secrets') ?? []
  // Each bad name is reported at its own place with a name that would fit: api-token is answered
  // with API_TOKEN.
  for (const { text, at } of secrets) {
    if (!isSecretName(text))
      values.problem(
        at,
        `needs.secrets: "${text}" is not a secret's name; one is CAPITALS, digits and underscores (it becomes an environment variable), and its value is never written in this file: set it with  quarn action-secrets set ${secretNameLike(text)}`,
      )
  }
  if (write.length === 0)
    notes.push(
      'needs.write is empty: the run can change nothing, so it saves nothing back (right for a check or a deploy)',
    )
  if (write.some(path => path === '*' || path.startsWith('**') || path.startsWith('*/')))
    notes.push(
      "needs.write reaches across the project; .velloran is never a run's to change (a save that touches it is refused), so its actions and settings stay as people wrote them",
    )
  return { read, write, tools: tools.map(tool => tool.text), secrets: secrets.map(secret => secret.text) }
}

function readSteps(values: YamlValues, root: YAMLMap, given: Value | undefined): ActionStep[] {
  if (!given) {
    values.problem(root, '"steps" is missing: the commands to run, for example  steps: [{ run: "bun run build.ts" }]')
    return []
  }
  if (!isSeq(given.node) || given.node.items.length === 0) {
    values.problem(given.at, 'steps is a list of at least one step, each with run')
    return []
  }
  // readStep gives a list of one step or none, so flatMap drops the items that aren't maps.
  return given.node.items.flatMap(item => readStep(values, item as Node | null, given))
}

function readStep(values: YamlValues, item: Node | null, steps: Value): ActionStep[] {
  if (!isMap(item)) {
    values.problem(item ?? steps.at, 'a step is  - run: <command>')
    return []
  }
  const given = values.keysOf(item, 'a step', ['run', 'name', 'each'])
  const run = given.get('run')
  // A value that YAML reads as a number or boolean isn't a command: run: true gives an empty text
  // and is refused, while run: "true" passes. The trim below serves the check alone, and the
  // command keeps its line breaks.
  const command = isScalar(run?.node) && typeof run.node.value === 'string' ? run.node.value : ''
  if (!run) values.problem(item, 'a step needs "run": the command, as you would type it')
  else if (command.trim() === '')
    values.problem(run.at, 'run is a command, as you would type it (several lines after  run: |  )')
  const name = values.text1(given.get('name'), "a step's name")
  const each = given.get('each')
  const perFile = isScalar(each?.node) && each.node.value === 'changed'
  if (each && !perFile)
    values.problem(
      each.at,
      'each: the only value is "changed": the step runs once for every file the trigger matched, with the file\'s path in $FILE; leave it out to run once for the whole set',
    )
  // Also returned when run was refused, with whatever text was read; the problem already recorded
  // keeps it out of a result.
  return [{ run: command, ...(name !== undefined && { name }), ...(perFile && { each: 'changed' as const }) }]
}

/** Gives the save's message; where it goes can only be the branch that the run is for. */
function readSave(values: YamlValues, given: Value | undefined): string | undefined {
  // With no message, readDefinition writes one from the name, such as "Action: build".
  if (!given) return undefined
  if (!isMap(given.node)) {
    values.problem(given.at, 'save takes message and to')
    return undefined
  }
  const keys = values.keysOf(given.node, 'save', ['message', 'to'])
  const to = values.text1(keys.get('to'), 'save.to')
  // Stands before the general refusal, which would otherwise take this form for an unknown place.
  if (to !== undefined && OWN_BRANCH.test(to))
    values.problem(
      keys.get('to')?.at,
      `save.to: ${to} is not built yet: a run saves to the branch it ran on (same-branch, or leave save.to out)`,
    )
  else if (to !== undefined && to !== 'same-branch')
    values.problem(
      keys.get('to')?.at,
      `save.to: "${to}" is not a place a run saves to; it is same-branch (the branch the save landed on) or branch:actions/<name> (a branch of the action's own)`,
    )
  return values.text1(keys.get('message'), 'save.message')
}
