/*
 * Checks which command the question shows for a definition, and how the question is worded for a
 * start and a save.
 */
import { expect, test } from 'vitest'
import { actionAskBox, firstCommand } from './ask-before-action.ts'

// Text that does not parse falls back to a search by line, which passes over `run :` and empty
// commands. In the row with `name: |`, the parsed step wins over the title's lookalike line.
test.each([
  ['steps:\n  - run: |\n\n      make build\n', 'make build'],
  ["steps:\r\n  - run: 'make test'\r\n", 'make test'],
  ['- run: "make\'', '"make\''],
  ['- run : x\n  run: y', 'y'],
  ['- run:\n- run: later', 'later'],
  [`run: ${'x'.repeat(250)}`, `${'x'.repeat(200)}...`],
  ['on: push\nname: |\n  - run: make\nsteps: [{ run: "wipe \\e[2J" }]\n', 'wipe \\u001b[2J'],
  ['name: nothing runs', null],
  [undefined, null],
])('%j shows %j', (text, command) => {
  expect(firstCommand(text)).toBe(command)
})

test('the box says what will run', () => {
  const box = actionAskBox('start', 'plans', 'build', 'make')
  expect([box.text, box.yes]).toEqual(['Run the action build in plans now?', 'Run'])
  expect(box.detail).toMatch(/^Its first command: make\n\n/)
  expect(actionAskBox('save', 'plans', 'build', null, '.velloran/actions/x.sh').text).toContain(
    'with its script .velloran/actions/x.sh?',
  )
})
