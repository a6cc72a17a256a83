/*
 * Runs parseAction over small YAML texts and checks the definition, notes or problems that come
 * back, then feeds parsed definitions to triggersOf, inputRoots and runView. Two helpers split the
 * cases: one is for texts that must pass and throws the problem lines if they don't, the other
 * turns each refusal into a "line:col message" text and gives an empty list for a text that
 * passes.
 */
import { expect, test } from 'vitest'
import { parseAction, problemLine } from './action-definition.ts'
import { inputRoots, runView } from './action-paths.ts'
import { triggersOf } from './action-triggers.ts'

/**
 * Appended to the short texts, because a definition without steps is refused and would add a
 * problem of its own.
 */
const STEPS = 'steps: [{ run: make }]\n'
const definition = (text: string) => {
  const parsed = parseAction(text, 'build.yml')
  if (!parsed.ok) throw new Error(parsed.problems.map(problem => problemLine('build.yml', problem)).join('\n'))
  return parsed
}
const problems = (text: string, name = 'build.yml') => {
  const parsed = parseAction(text, name)
  return parsed.ok ? [] : parsed.problems.map(problem => `${problem.line}:${problem.col} ${problem.message}`)
}

test('a whole definition is read field by field', () => {
  const { def, notes } = definition(`
name: Build the game
on:
  push: { branches: [main], paths: [src/**], kinds: [deleted, added] }
  schedule: { cron: "0 3 * * *" }
  manual: { inputs: { level: { default: 1.10, required: true }, note: } }
runs-on: gpu-box.2
os: linux
shell: bash
needs: { read: src/**, write: [out/*.bin], tools: [make], secrets: [API_TOKEN] }
steps:
  - run: |
      make
      make test
    name: build
  - { run: lint $FILE, each: changed }
save: { message: "Built {count}" }
timeout: "30"
required: true
`)
  // Some values come back in another form than written: kinds in the order of ACTION_KINDS, a
  // single path or cron line as a list of one, the quoted timeout as the number 30, and the
  // default 1.10 as text, which keeps its last zero.
  expect(def).toEqual({
    id: 'build',
    name: 'Build the game',
    on: {
      push: { branches: ['main'], paths: ['src/**'], kinds: ['added', 'deleted'] },
      schedule: ['0 3 * * *'],
      manual: { inputs: { level: { default: '1.10', required: true }, note: {} } },
    },
    runsOn: 'gpu-box.2',
    needs: { read: ['src/**'], write: ['out/*.bin'], tools: ['make'], secrets: ['API_TOKEN'] },
    steps: [
      { run: 'make\nmake test\n', name: 'build' },
      { run: 'lint $FILE', each: 'changed' },
    ],
    os: 'linux',
    shell: 'bash',
    save: { message: 'Built {count}', to: 'same-branch' },
    timeout: 30,
    required: true,
  })
  expect(notes).toEqual([])
  expect(triggersOf(def)).toBe('a save on main touching src/** (added, deleted); on a schedule (0 3 * * *); by hand')
  expect(runView(def).roots).toEqual(['.velloran/actions', 'out', 'src'])
})

test('who may have mistyped the machine reads which one it waits for', () => {
  // The runs-on note comes first because readRunsOn runs before readNeeds. For gpu-box.2 the first
  // note is the one on the empty needs.write.
  const noted = (machine: string) => definition(`on: push\nruns-on: ${machine}\n${STEPS}`).notes[0]
  expect(noted('makr')).toBe('runs-on: only a runner called "makr" takes it (did you mean "maker"?)')
  expect(noted('gpu-box.2')).not.toContain('runs-on')
})

test('triggers may be plain words, and a trigger switched off leaves none', () => {
  expect(definition(`on: push\n${STEPS}`).def.on).toEqual({
    push: { branches: [], paths: [], kinds: ['added', 'changed', 'deleted'] },
  })
  // One key under on is enough for it not to count as empty, so this passes with a note.
  const off = definition(`on: { api: false }\n${STEPS}`)
  expect(off.notes[0]).toBe('on.api is false: left out')
  expect(triggersOf(off.def)).toBe('by hand')
})

test.each([
  ['on: schedule', 'on: "schedule" needs its own settings, written as a key under on'],
  ['on: psuh', 'on: "psuh" is not a trigger (did you mean "push"?)'],
  ['on: {}', '"on" is empty: say when it runs'],
  ['on: { schedule: [] }', 'on.schedule needs a cron line'],
  ['on: { schedule: "61 * * * *" }', 'on.schedule: "61 * * * *" is not a cron line'],
  ['on: { action: build }', 'on.action names this action itself'],
  ['on: push\nruns-on: hosted', 'runs-on: hosted is gone'],
  ['on: push\nruns-on: my box', 'runs-on: "my box" is not maker, team or a runner\'s name. maker: a runner'],
  ['on: push\nos: mac\nshell: cmd', 'shell: cmd runs on Windows only'],
  ['on: push\nneeds: { write: [../up] }', 'a path cannot leave the project'],
  ['on: push\nneeds: { write: [./.Velloran/actions/build.yml] }', 'an action cannot write under .velloran'],
  ['on: push\nneeds: { read: [.quarn/id] }', ".quarn is the engine's own folder"],
  ['on: push\nneeds: { secrets: [api-token] }', 'quarn action-secrets set API_TOKEN'],
  ['on: push\nsave: { to: branch:actions/release }', 'is not built yet'],
  ['on: push\nsave: { to: main }', '"main" is not a place a run saves to'],
  ['on: push\ntimeout: 1.5', 'timeout is whole minutes'],
  ['on: push\ntimeout: true', 'timeout is whole minutes'],
  ['on: manual\nrequired: true', 'a required action needs a push trigger'],
  ['on: push\non: push', 'not valid YAML'],
])('%s is refused', (text, message) => {
  // With exactly one problem expected, a case also fails when its mistake sets off a second
  // refusal.
  const found = problems(`${text}\n${STEPS}`)
  expect(found).toHaveLength(1)
  expect(found[0]).toContain(message)
})

test('every problem is told at once, in the order of the file', () => {
  // The bad "on" at 3:5 is read before the step at 1:9, so this order depends on the sort by
  // position.
  expect(
    problems('steps: [{ name: x }]\ntimeuot: 5\non: nothing\n', 'Build.yml').map(line => line.split(' ')[0]),
  ).toEqual(['1:1', '1:9', '2:1', '3:5'])
})

test('a reserved name, a file too large and a text that nests without end are refused', () => {
  expect(problems(`on: push\n${STEPS}`, 'saves.yml')[0]).toContain("a name the project's run records use")
  // Each é is two bytes in UTF-8, so 32,769 of them make 65,538 bytes, two over the limit.
  expect(problems('é'.repeat(32_769))).toEqual([expect.stringContaining('larger than 64 KB')])
  // The longest of these texts is 5 × 13,000 = 65,000 bytes, under the size limit, so the nesting
  // check is the one that answers.
  for (const endless of ['- ', '[{a: ', '? ']) {
    expect(problems(endless.repeat(13_000))).toEqual([expect.stringContaining('inside each other too deep')])
  }
})

test.each([
  [
    ['a', 'a/b/**'],
    ['.velloran/actions', 'a'],
  ],
  [
    ['a', 'a-b', 'a/b'],
    ['.velloran/actions', 'a', 'a-b'],
  ],
  [['**/*.png'], ['']],
])('reading %j takes the folders %j', (read, roots) => {
  // A JSON list is valid YAML too. In the second case a/b lies inside a and is dropped, while a-b
  // stays, because a slash must follow the folder's name.
  expect(inputRoots(definition(`on: push\nneeds: { read: ${JSON.stringify(read)} }\n${STEPS}`).def)).toEqual(roots)
})
