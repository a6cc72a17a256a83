/*
 * Reads the value of "on" into ActionTriggers, and puts the triggers of a finished definition into
 * one line for people. A map goes through readSettings, which calls a reader for each trigger that
 * takes settings; a single word or a list goes through readWords. Refusals are added to the shared
 * YamlValues while the readers still return something usable, so one mistake doesn't hide the
 * next. The readers for paths and for true or false also serve the rest of the definition.
 */
import { isMap, isScalar, isSeq, type Node } from 'yaml'
import { pathProblem } from './action-paths.ts'
import {
  ACTION_KINDS,
  type ActionDefinition,
  type ActionInput,
  type ActionTriggers,
  isActionId,
} from './action-types.ts'
import { cronProblem } from './cron.ts'
import { didYouMean } from './nearest-word.ts'
import { isBareYes, isNothing, scalarText, type Value, type YamlValues } from './yaml-values.ts'

/**
 * Both the keys allowed under on and the words it may be given as. A name added here also needs
 * its branch in readSettings, or it would be accepted and have no effect.
 */
const TRIGGERS = ['push', 'schedule', 'api', 'manual', 'action']
/**
 * From 1 to 64 characters, beginning with a letter or underscore; an empty name fails.
 */
const INPUT_NAME = /^[A-Za-z_][A-Za-z0-9_-]{0,63}$/

/** When an action runs, in one line. */
export function triggersOf(def: ActionDefinition): string {
  // manual isn't taken out, because the line ends with "by hand" in any case. With on: manual that
  // is the whole text.
  const { push, schedule, api, action } = def.on
  const parts: string[] = []
  if (push) {
    // A part without a limit is left out: a bare push reads "a save", and kinds are shown only
    // when fewer than all three are taken.
    const branches = push.branches.length > 0 ? ` on ${push.branches.join(', ')}` : ''
    const paths = push.paths.length > 0 ? ` touching ${push.paths.join(', ')}` : ''
    const kinds = push.kinds.length < ACTION_KINDS.length ? ` (${push.kinds.join(', ')})` : ''
    parts.push(`a save${branches}${paths}${kinds}`)
  }
  if (schedule?.length) parts.push(`on a schedule (${schedule.join('; ')})`)
  if (action?.length) parts.push(`after ${action.join(', ')}`)
  if (api) parts.push('when the API asks')
  // Every action can be started by hand, whether it says so or not.
  return [...parts, 'by hand'].join('; ')
}

/** Reads the value of `on`. */
export function readTriggers(values: YamlValues, on: Value, id: string | null, notes: string[]): ActionTriggers {
  // The shape of the node decides the reader. A node that is neither a map, a list nor a single
  // value is refused and gives no triggers.
  if (isMap(on.node)) {
    const given = values.keysOf(on.node, 'on', TRIGGERS)
    if (given.size === 0 && values.problems.length === 0)
      values.problem(on.at, `"on" is empty: say when it runs (${TRIGGERS.join(', ')})`)
    return readSettings(values, given, id, notes)
  }
  if (isScalar(on.node) || isSeq(on.node)) return readWords(values, on)
  values.problem(on.at, `"on" says when it runs: ${TRIGGERS.join(', ')}`)
  return {}
}

/** `on: push`, or `on: [push, manual]`. */
function readWords(values: YamlValues, on: Value): ActionTriggers {
  const triggers: ActionTriggers = {}
  for (const { text: word } of values.list(on, 'on') ?? []) {
    // The three words that work without settings come first, so of the known triggers only
    // schedule and action reach the message about settings. A word given twice just sets the same
    // trigger again.
    if (word === 'push') triggers.push = everySave()
    else if (word === 'api') triggers.api = true
    else if (word === 'manual') triggers.manual = { inputs: {} }
    else if (TRIGGERS.includes(word))
      values.problem(on.at, `on: "${word}" needs its own settings, written as a key under on`)
    else
      values.problem(
        on.at,
        `on: "${word}" is not a trigger${didYouMean(word, TRIGGERS)}; the triggers are ${TRIGGERS.join(', ')}`,
      )
  }
  return triggers
}

function readSettings(
  values: YamlValues,
  given: Map<string, Value>,
  id: string | null,
  notes: string[],
): ActionTriggers {
  const triggers: ActionTriggers = {}
  const push = given.get('push')
  if (push) triggers.push = readPush(values, push)
  const schedule = given.get('schedule')
  if (schedule) triggers.schedule = readSchedule(values, schedule)
  const api = given.get('api')
  if (api) {
    // The type allows only true here, so false leaves the key out and adds a note. It must be the
    // boolean: the quoted text "false" is refused.
    if (isBareYes(api.node)) triggers.api = true
    else if (isScalar(api.node) && api.node.value === false) notes.push('on.api is false: left out')
    else values.problem(api.at, 'on.api takes nothing: write  api: true')
  }
  const manual = given.get('manual')
  if (manual) triggers.manual = { inputs: readInputs(values, manual) }
  const action = given.get('action')
  // The action's own id goes along so that following itself can be refused; it is null after a bad
  // file name, and then no name equals it.
  if (action) triggers.action = readFollowed(values, action, id)
  return triggers
}

/**
 * Empty lists set no limit. The kinds are copied because the constant is read-only and the
 * trigger's list isn't.
 */
function everySave(): NonNullable<ActionTriggers['push']> {
  return { branches: [], paths: [], kinds: [...ACTION_KINDS] }
}

function readPush(values: YamlValues, push: Value): NonNullable<ActionTriggers['push']> {
  // A wrong value is reported but still gives a push trigger, so readDefinition doesn't also
  // complain that a required action lacks one.
  if (!isMap(push.node)) {
    if (!isBareYes(push.node))
      values.problem(push.at, 'on.push takes branches, paths and kinds, or nothing for every save')
    return everySave()
  }
  const given = values.keysOf(push.node, 'on.push', ['branches', 'paths', 'kinds'])
  const branches = (values.list(given.get('branches'), 'on.push.branches') ?? []).map(branch => branch.text)
  const paths = readPaths(values, given.get('paths'), 'on.push.paths', false)
  const kinds = values.list(given.get('kinds'), 'on.push.kinds')
  // Kinds left out mean all of them, while an empty list is refused, as it would match nothing.
  if (!kinds) return { branches, paths, kinds: [...ACTION_KINDS] }
  if (kinds.length === 0)
    values.problem(given.get('kinds')?.at, 'on.push.kinds is empty: leave it out to take every kind')
  const named = kinds.map(kind => kind.text)
  for (const { text, at } of kinds) {
    if (!(ACTION_KINDS as readonly string[]).includes(text))
      values.problem(at, `on.push.kinds: "${text}" is not a kind; a file in a save was added, changed, deleted`)
  }
  // Filtering the constant instead of the given list fixes the order and drops repeats and unknown
  // words: [deleted, added, added] becomes added, deleted.
  return { branches, paths, kinds: ACTION_KINDS.filter(kind => named.includes(kind)) }
}

/**
 * Takes the lines under a cron key or directly as the value, one or several. A refused line is
 * reported at the place of the whole schedule, and "61 * * * *" is one, as minutes end at 59.
 */
function readSchedule(values: YamlValues, schedule: Value): string[] {
  const lines = isMap(schedule.node)
    ? values.list(values.keysOf(schedule.node, 'on.schedule', ['cron']).get('cron'), 'on.schedule.cron')
    : values.list(schedule, 'on.schedule')
  if (lines?.length === 0) values.problem(schedule.at, 'on.schedule needs a cron line')
  const texts = (lines ?? []).map(line => line.text)
  for (const line of texts) {
    const refusal = cronProblem(line)
    if (refusal) values.problem(schedule.at, `on.schedule: ${refusal}`)
  }
  return texts
}

function readInputs(values: YamlValues, manual: Value): Record<string, ActionInput> {
  if (!isMap(manual.node)) {
    if (!isBareYes(manual.node)) values.problem(manual.at, 'on.manual takes inputs, or nothing')
    return {}
  }
  const inputs = values.keysOf(manual.node, 'on.manual', ['inputs']).get('inputs')
  if (!inputs) return {}
  if (!isMap(inputs.node)) {
    values.problem(
      inputs.at,
      'on.manual.inputs is a list of named inputs, each with a description, a default or required',
    )
    return {}
  }
  const read: [string, ActionInput][] = []
  // Walks the pairs itself, since the names of inputs are free and there is no list of allowed
  // keys for keysOf.
  for (const pair of inputs.node.items) {
    const key = pair.key as Node | null
    // A key that isn't a plain value becomes an empty text, which INPUT_NAME refuses.
    const name = scalarText(key) ?? ''
    if (INPUT_NAME.test(name)) {
      const node = pair.value as Node | null
      // An input written without a value, such as note: alone, takes the place of its key, so a
      // problem can still point somewhere.
      read.push([name, readInput(values, { node, at: node ?? key }, `on.manual.inputs.${name}`)])
    } else values.problem(key, `on.manual.inputs: "${name}" is not a name (letters, digits, dashes and underscores)`)
  }
  // An input may be called "__proto__": this way it stays a plain name.
  return Object.fromEntries(read)
}

function readInput(values: YamlValues, input: Value, what: string): ActionInput {
  if (isNothing(input.node)) return {}
  if (!isMap(input.node)) {
    values.problem(input.at, `${what} takes description, default and required, or nothing`)
    return {}
  }
  const given = values.keysOf(input.node, what, ['description', 'default', 'required'])
  const description = values.text1(given.get('description'), `${what}.description`)
  const standard = given.get('default')
  // The default is kept as text, so 1.10 doesn't become 1.1. It is undefined both when left out
  // and when it isn't one value, which is why the next line also asks whether it was given.
  const text = standard && scalarText(standard.node)
  if (standard && text === undefined) values.problem(standard.at, `${what}.default is one value`)
  const required = readYesOrNo(values, given.get('required'), `${what}.required is true or false`)
  // Unlike the required of the whole action, a false is kept here, as the test is against
  // undefined.
  return {
    ...(description !== undefined && { description }),
    ...(text !== undefined && { default: text }),
    ...(required !== undefined && { required }),
  }
}

/**
 * Each name is reported at its own place, and refused names stay in the list that is returned.
 */
function readFollowed(values: YamlValues, action: Value, id: string | null): string[] {
  const followed = values.list(action, 'on.action')
  if (followed?.length === 0) values.problem(action.at, 'on.action needs the name of the action it follows')
  for (const { text, at } of followed ?? []) {
    if (!isActionId(text))
      values.problem(at, `on.action: "${text}" is not an action's name (its file's name without .yml)`)
    else if (text === id)
      values.problem(at, 'on.action names this action itself: it would run after its own save, for ever')
  }
  return (followed ?? []).map(item => item.text)
}

/**
 * Paths come back as they were written, "./src" included; nodeOf drops the dot later. No value
 * gives an empty list.
 */
export function readPaths(values: YamlValues, paths: Value | undefined, what: string, written: boolean): string[] {
  const items = values.list(paths, what) ?? []
  for (const { text, at } of items) {
    const refusal = pathProblem(text, written)
    if (refusal) values.problem(at, `${what}: ${refusal}`)
  }
  return items.map(item => item.text)
}

/**
 * Undefined stands for a key left out and for a refused value, and only the second is reported. A
 * quoted "true" is text and is refused.
 */
export function readYesOrNo(values: YamlValues, value: Value | undefined, refusal: string): boolean | undefined {
  if (!value) return undefined
  if (isScalar(value.node) && typeof value.node.value === 'boolean') return value.node.value
  values.problem(value.at, refusal)
  return undefined
}
