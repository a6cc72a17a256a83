/*
 * Checks how a loosely written target becomes the thread sent to the board, once from inside a
 * project and once with only a team. Each table pairs a target with the expected thread, or with
 * the refusal's text when it is a string.
 */
import { expect, test } from 'vitest'
import { type ThreadTarget, threadOn, threadOnTeam } from './thread-target.ts'

/**
 * Lowercase matters: the same length in capitals is refused as an id in the second table.
 */
const id = 'a'.repeat(32)
const project = { root: '/work/pump', id }

test.each<[ThreadTarget, unknown]>([
  [{}, {}],
  [{ project: true }, { project: id }],
  [{ path: './src//a.c' }, { project: id, path: 'src/a.c' }],
  [{ path: '..notes' }, { project: id, path: '..notes' }],
  [{ path: '/work/pump/src' }, { project: id, path: 'src' }],
  [{ path: 'src/../../other' }, 'src/../../other is not inside this project'],
  [{ path: '.' }, '. is not inside this project'],
  [{ path: 'a', project: true }, 'label a post with the project or with a path in it, not both'],
  [{ place: { level: 'team', key: 'x' } }, {}],
  [{ place: { level: 'file', key: `${id}:a`, label: 'a' } }, { level: 'file', key: `${id}:a`, label: 'a' }],
])('in a project, %j is %j', (target, expected) => {
  const found = threadOn(project, target)
  expect(found.ok ? found.on : found.error).toEqual(expected)
})

// Backslashes and outer slashes are tidied here, but a doubled inner slash is refused, while
// `./src//a.c` is accepted inside a project.
test.each<[ThreadTarget, unknown]>([
  [
    { project: id, path: '\\src\\a.c/' },
    { project: id, path: 'src/a.c' },
  ],
  [{ project: id }, { project: id }],
  [{ path: 'a' }, 'a file or folder is labelled with its project too: name the project'],
  [{ project: 'A'.repeat(32) }, `${'A'.repeat(32)} is not a project's id`],
  [{ project: id, path: 'a//b' }, 'a//b is not a file or folder of the project'],
  [{ project: id, path: '../b' }, '../b is not a file or folder of the project'],
])('on a team board, %j is %j', (target, expected) => {
  const found = threadOnTeam(target)
  expect(found.ok ? found.on : found.error).toEqual(expected)
})
