/*
 * Checks listing, reading and saving of a project's actions on real files. Each test gets its own
 * temporary folder in `root`, removed afterwards, so nothing that one test writes can reach the
 * next. Most tests save or write files there and then read them back, while the last ones try the
 * script path rules on strings alone.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  actionScriptOf,
  actionScriptPath,
  projectActionRead,
  projectActionSave,
  projectActionsList,
} from './action-files.ts'

/**
 * The run line names a script in the actions folder, which is how a read finds the script again.
 * The text already ends in a line end, so a save adds none and it reads back unchanged.
 */
const GOOD = 'on: push\nsteps:\n  - run: bash .velloran/actions/tools/build.sh --fast\n'
let root: string

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'action-files-'))
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

test('a folder without actions lists none; with some, each good or bad file is told', () => {
  expect(projectActionsList(root)).toEqual({ ok: true, dir: '.velloran/actions', actions: [] })
  const folder = join(root, '.velloran/actions')
  // A folder whose name ends like a definition: only regular files are listed, so it must not show
  // up.
  mkdirSync(join(folder, 'folder.yml'), { recursive: true })
  const files = {
    'a.yml': `\ufeff${GOOD}`,
    'Build.YAML': '',
    'Build.YML': '',
    'notes.txt': '',
    'big.yml': 'x'.repeat(65_537),
  }
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
  const { actions } = projectActionsList(root)
  // Capitals sort before small letters by character code. `Build.YML` and `notes.txt` are skipped
  // without a problem, since the ending must be exactly `.yml`.
  expect(actions.map(action => [action.file.split('/')[2], action.ok])).toEqual([
    ['Build.YAML', false],
    ['a.yml', true],
    ['big.yml', false],
  ])
  expect(actions[0]).toMatchObject({ name: null, problems: [{ message: expect.stringContaining('to Build.yml') }] })
  expect(actions[1]).toMatchObject({ name: 'a', when: 'a save; by hand', schedule: [], api: false })
  expect(actions[2]).toMatchObject({ problems: [{ message: expect.stringContaining('larger than 64 KB') }] })
})

test('a definition saved with its script reads back with it', () => {
  const script = { path: 'tools\\build.sh', text: 'make' }
  expect(projectActionSave(root, ' Deploy ', GOOD, script)).toEqual({
    ok: true,
    file: '.velloran/actions/deploy.yml',
    replaced: false,
    script: '.velloran/actions/tools/build.sh',
  })
  expect(projectActionRead(root, 'deploy')).toEqual({
    ok: true,
    file: '.velloran/actions/deploy.yml',
    text: GOOD,
    script: { path: '.velloran/actions/tools/build.sh', text: 'make\n' },
  })
  expect(projectActionSave(root, 'deploy', GOOD)).toMatchObject({ replaced: true })
  rmSync(join(root, '.velloran/actions/tools'), { recursive: true })
  // The path still comes from the run line; only the text is null once the script is gone.
  expect(projectActionRead(root, 'deploy')).toMatchObject({ script: { text: null } })
})

test('a definition is written over a link, not into the file that it leads to', () => {
  mkdirSync(join(root, '.velloran/actions'), { recursive: true })
  writeFileSync(join(root, 'mine.txt'), 'mine')
  // Writing straight to this path would follow the link and overwrite `mine.txt`, so the save has
  // to remove the link first.
  symlinkSync(join(root, 'mine.txt'), join(root, '.velloran/actions/build.yml'))
  expect(projectActionSave(root, 'build', GOOD)).toMatchObject({ ok: true })
  expect(projectActionRead(root, 'build')).toMatchObject({ text: GOOD })
  expect(readFileSync(join(root, 'mine.txt'), 'utf8')).toBe('mine')
})

test('what is refused is not written', () => {
  expect(projectActionSave(root, '../up', GOOD)).toMatchObject({ ok: false })
  expect(projectActionSave(root, 'saves', GOOD)).toMatchObject({
    error: expect.stringContaining('not valid: line 1: '),
  })
  expect(projectActionSave(root, 'a', GOOD, { path: '../x.sh', text: '' })).toMatchObject({ ok: false })
  // One byte over the 262,144 that a script may have.
  expect(projectActionSave(root, 'a', GOOD, { path: 'x.sh', text: 'x'.repeat(262_145) })).toMatchObject({ ok: false })
  expect(projectActionsList(root).actions).toEqual([])
  expect(() => readFileSync(join(root, '.velloran/actions/a.yml'))).toThrow()
})

test('a line of blanks costs no more than any other', () => {
  const start = performance.now()
  // Guards the run line pattern against backtracking: trying a million blanks again from each
  // position would take far longer than the limit below.
  expect(actionScriptOf(' '.repeat(1_000_000))).toBe(null)
  expect(performance.now() - start).toBeLessThan(5000)
})

// The folder's prefix is taken off and put back, so both spellings give one path. The length limit
// of 200 counts only what follows the prefix.
test.each([
  ['./.velloran/actions/tools/build.sh', '.velloran/actions/tools/build.sh'],
  ['tools/build.sh', '.velloran/actions/tools/build.sh'],
  ['../x.sh', null],
  ['.hidden.sh', null],
  ['tools//x.sh', null],
  ['x.yml', null],
  ['x.YML', null],
  ['x'.repeat(201), null],
])('the script path %s is %s', (path, normal) => {
  expect(actionScriptPath(path)).toBe(normal)
})
