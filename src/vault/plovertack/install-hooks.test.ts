import {
  chmodSync,
  chownSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { writeAt } from '../../../test/support/folder-with.ts'
import type { HookTarget } from './harness.ts'
import { HARNESSES, harnessById, install, remove, status } from './install-hooks.ts'

const MARK = '--mytool-hook'
const TARGET: HookTarget = { command: ['/opt/my tool/bin/mytool', 'hook'], mark: MARK }
const WITH_ADDRESSES: HookTarget = {
  ...TARGET,
  urlMark: '/v1/hook/',
  http: (id, event) => (event === 'SessionStart' ? undefined : `http://127.0.0.1:9/v1/hook/SECRET/${id}/${event}`),
}
const MARKS = { mark: MARK, urlMark: '/v1/hook/' }

let home: string
const at = (...parts: string[]) => join(home, ...parts)
const context = () => ({ home, platform: 'linux', env: {} })
const read = (path: string) => readFileSync(path, 'utf8')
const one = (id: string) => ({ only: [id], context: context() })
const fileOf = (id: string) => harnessById(id)!.file(context(), MARK)

const FOLDERS = [
  '.claude',
  '.codex',
  '.copilot',
  '.cursor',
  '.gemini/antigravity',
  '.gemini/tmp',
  '.config/opencode',
  '.hermes',
  '.config/devin',
  '.qwen',
  '.factory',
  '.junie',
  '.kiro',
  '.config/kilo',
  '.trae',
  '.config/goose',
]

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'plovertack-'))
  for (const folder of FOLDERS) mkdirSync(at(folder), { recursive: true })
})
afterEach(() => {
  chmodSync(at('.claude'), 0o700)
  rmSync(home, { recursive: true, force: true })
})

/** What people have in a JSON file with hooks of their own at one event, in the layout of that agent. */
function jsonFiles(event: string, theirs: object): [string, string][] {
  const own = JSON.stringify(theirs)
  return [
    ['nothing', ''],
    ['an empty object', '{}\n'],
    ['settings on one line', '{"theme":"dark","allow":["a","b"]}'],
    ['lists kept on one line', '{\n  "permissions": {\n    "allow": ["Bash(ls:*)", "Read"]\n  },\n  "n": 1.50\n}\n'],
    ['empty hooks', '{\n  "hooks": {},\n  "theme": "dark"\n}\n'],
    ['an emptied event', `{\n  "hooks": {\n    "${event}": []\n  }\n}\n`],
    ['hooks of their own', `{\n\t"hooks": {\n\t\t"${event}": [ ${own} ],\n\t\t"Other": [${own}]\n\t},\n\t"a": 1\n}`],
    ['a mark, carriage returns and big numbers', '\uFEFF{\r\n    "id": 12345678901234567890,\r\n    "ü": "ß"\r\n}\r\n'],
    ['odd names', '{\n  "__proto__": { "polluted": true },\n  "constructor": {}\n}\n'],
  ]
}

const THEIR_ADDRESSES = ['https://ci.example.com/v1/hook/mine', 'http://127.0.0.1:8000/v1/hook/mine'].map(url => ({
  type: 'http',
  url,
}))
const CLAUDE_GROUP = { matcher: 'Bash', hooks: [{ type: 'command', command: 'say "done"' }, ...THEIR_ADDRESSES] }
const JSON_AGENTS: [string, object][] = [
  ['claude-code', CLAUDE_GROUP],
  ['codex', CLAUDE_GROUP],
  ['gemini-cli', CLAUDE_GROUP],
  ['devin', CLAUDE_GROUP],
  ['qwen', CLAUDE_GROUP],
  ['factory', CLAUDE_GROUP],
  ['junie', CLAUDE_GROUP],
  ['trae', CLAUDE_GROUP],
  ['cursor', { command: './mine.sh' }],
  ['antigravity', { enabled: false }],
]

const YAML_FILES: [string, string][] = [
  ['nothing', ''],
  ['settings with comments', '# mine\nmodel: x   # the best\n\nlist: [a, b]\n'],
  ['no last line end', 'model: x'],
  ['an empty key', 'hooks:\nmodel: x\n'],
  ['a key with null', 'model: x\nhooks: null\n'],
  ['a key with a tilde and no last line end', 'model: x\nhooks: ~'],
  ['an empty event', 'hooks:\n    pre_llm_call:\nmodel: x\n'],
  [
    'hooks of their own',
    'hooks:\n    pre_llm_call:\n    # why\n    - command: "mine"\n      timeout: 5\n\n    other:\n      - {command: x}\n# end\n\n\n',
  ],
  ['an entry with a name', 'hooks:\n  pre_llm_call:\n    - &pre-run\n      command: mine\n'],
  ['an empty key with a blank before its colon', 'hooks :\nmodel: x\n'],
  ['carriage returns', 'a: 1\r\nhooks:\r\n  pre_llm_call:\r\n    - command: mine\r\n'],
  [
    'text over many lines at the end',
    'hooks:\n  pre_llm_call:\n    - command: |\n        mine\n        more\nafter: x\n',
  ],
]

const FILES = [
  ...JSON_AGENTS.flatMap(([id, theirs]) =>
    jsonFiles(harnessById(id)!.events[1]!.theirs, theirs).map(([name, text]) => [id, name, text] as const),
  ),
  ...YAML_FILES.map(([name, text]) => ['hermes', name, text] as const),
]

describe.each([
  ['commands', TARGET, WITH_ADDRESSES],
  ['addresses', WITH_ADDRESSES, TARGET],
])('with %s', (_how, target, later) => {
  test.each(FILES)('%s gets a file with %s back as it was', (id, _name, text) => {
    writeAt(fileOf(id), text)
    expect(install(target, one(id))).toMatchObject([{ outcome: 'written' }])
    const written = read(fileOf(id))
    expect(status(MARKS, one(id))).toMatchObject([{ present: true, installed: true }])
    expect(install(target, one(id))).toMatchObject([{ outcome: 'kept' }])
    expect(read(fileOf(id))).toBe(written)
    install(later, one(id))
    expect(remove(MARKS, one(id))).toMatchObject([{ outcome: 'removed' }])
    expect(read(fileOf(id))).toBe(text)
    expect(remove(MARKS, one(id))).toMatchObject([{ outcome: 'kept', note: 'nothing of ours' }])
  })
})

const NOT_OURS = expect.stringContaining('exists and is not ours: left as it is') as string
test.each<[string, string, string]>([
  ...JSON_AGENTS.flatMap(([id]): [string, string, string][] => [
    [id, '{\n  // mine\n  "a": 1\n}\n', 'not plain JSON (comments or trailing commas?): left as it is'],
    [id, '[1]', 'not a JSON object: left as it is'],
  ]),
  ['claude-code', '{"hooks":[]}', '`hooks` is not an object: left as it is'],
  ['claude-code', '{"hooks":{"Stop":{}}}', '`Stop` is not a list: left as it is'],
  ['cursor', '{"hooks":null}', '`hooks` is not an object: left as it is'],
  ['antigravity', '{"mytool-hook":{"mine":1}}', 'a group named "mytool-hook" exists and is not ours: left as it is'],
  ['hermes', 'hooks: {}\n', '`hooks:` is not a block mapping: left as it is'],
  ['hermes', 'hooks:\n  Stop: [a]\n', '`hooks: Stop` is not a block list: left as it is'],
  ['hermes', '- a\n', 'not a YAML mapping: left as it is'],
  ['hermes', '{a: 1}\n', 'a flow-style mapping: left as it is'],
  ['copilot', '{"version":1}', NOT_OURS],
  ['kiro', '{"version":"v1"}', NOT_OURS],
  ['goose', '{"hooks":{}}', NOT_OURS],
  ['opencode', 'export const Mine = 1', NOT_OURS],
  ['kilo', 'export const Mine = 1', NOT_OURS],
])('%s keeps %j, and the person hears why', (id, text, note) => {
  writeAt(fileOf(id), text)
  expect(install(TARGET, one(id))).toMatchObject([{ outcome: 'skipped', note }])
  expect(['skipped', 'kept']).toContain(remove(MARKS, one(id))[0]!.outcome)
  expect(read(fileOf(id))).toBe(text)
})

test.each(HARNESSES.map(({ id }) => id))('%s gets files of ours, which go again', id => {
  const before = readdirSync(home, { recursive: true })
  expect(install(TARGET, one(id))).toMatchObject([{ outcome: 'written', mode: 'command' }])
  expect(install(TARGET, one(id))).toMatchObject([{ outcome: 'kept' }])
  expect(status(MARKS, one(id))).toMatchObject([{ installed: true }])
  expect(remove(MARKS, one(id))).toMatchObject([{ outcome: 'removed', file: fileOf(id) }])
  expect(readdirSync(home, { recursive: true })).toEqual(before)
})

test('every agent on the machine is visited, in order, and one that fails stops no other', () => {
  mkdirSync(fileOf('claude-code'))
  rmSync(at('.qwen'), { recursive: true })
  const outcomes = install(TARGET, { context: context() })
  expect(outcomes.map(({ harness }) => harness)).toEqual(HARNESSES.map(({ id }) => id))
  const odd = outcomes.filter(({ outcome }) => outcome !== 'written')
  expect(odd.map(({ harness, outcome }) => [harness, outcome])).toEqual([
    ['claude-code', 'failed'],
    ['qwen', 'absent'],
  ])
  expect(existsSync(at('.qwen'))).toBe(false)
  // What cannot be read is not taken for a file without hooks.
  const note = `${fileOf('claude-code')} is no ordinary file: left as it is`
  expect(remove(MARKS, one('claude-code'))).toMatchObject([{ outcome: 'failed', note }])
})

test('permissions and links stay, and a file that holds a key is closed to others', () => {
  const real = at('dotfiles', 'claude.json')
  writeAt(real, '{}')
  chmodSync(real, 0o640)
  const isAdmin = process.getuid?.() === 0
  if (isAdmin) chownSync(real, 1234, 1234)
  symlinkSync(real, fileOf('claude-code'))
  install(TARGET, one('claude-code'))
  if (isAdmin) expect(statSync(real)).toMatchObject({ uid: 1234, gid: 1234 })
  expect(lstatSync(fileOf('claude-code')).isSymbolicLink()).toBe(true)
  expect(statSync(real).mode & 0o777).toBe(0o640)

  install(WITH_ADDRESSES, one('claude-code'))
  expect(statSync(real).mode & 0o777).toBe(0o600)
  chmodSync(real, 0o644)
  expect(install(WITH_ADDRESSES, one('claude-code'))).toMatchObject([{ outcome: 'kept', mode: 'http' }])
  expect(statSync(real).mode & 0o777).toBe(0o600)

  remove(MARKS, one('claude-code'))
  install(WITH_ADDRESSES, one('claude-code'))
  expect(read(real)).toContain('SECRET')
  expect(readdirSync(at('.claude'))).toEqual(['settings.json'])
})

test('a file in letters of another kind is left as it is', () => {
  const file = fileOf('claude-code')
  writeAt(file, '')
  writeFileSync(file, '{"folder":"/home/José"}', 'latin1')
  expect(install(TARGET, one('claude-code'))).toMatchObject([
    { outcome: 'failed', note: expect.stringContaining('not written in UTF-8') },
  ])
  expect(readFileSync(file, 'latin1')).toBe('{"folder":"/home/José"}')
})

test.skipIf(process.getuid?.() === 0)('a file that is closed to writing is left as it is', () => {
  const file = fileOf('claude-code')
  writeAt(file, '{}')
  chmodSync(file, 0o444)
  expect(install(TARGET, one('claude-code'))).toMatchObject([{ outcome: 'failed' }])
  expect(read(file)).toBe('{}')
})

test('a link whose target is still to come stays a link', () => {
  rmSync(at('.claude'), { recursive: true })
  mkdirSync(at('dotfiles', 'claude'), { recursive: true })
  symlinkSync(at('dotfiles', 'claude'), at('.claude'))
  symlinkSync('../later.json', fileOf('claude-code'))
  install(TARGET, one('claude-code'))
  expect(lstatSync(fileOf('claude-code')).isSymbolicLink()).toBe(true)
  expect(read(at('dotfiles', 'later.json'))).toContain(MARK)
})

test("a person's hooks keep their places around ours", () => {
  const file = fileOf('claude-code')
  const mine = (name: string) => ({ hooks: [{ type: 'command', command: name }] })
  install(TARGET, one('claude-code'))
  const settings = JSON.parse(read(file))
  const ours = settings.hooks.Stop[0]
  settings.hooks.Stop = [mine('first'), ours, mine('last')]
  settings.hooks.Unknown = [{ hooks: [...ours.hooks, ...mine('shared').hooks] }]
  writeAt(file, JSON.stringify(settings))
  install({ ...TARGET, command: ['other'] }, one('claude-code'))
  const { hooks } = JSON.parse(read(file))
  expect(hooks.Stop).toMatchObject([mine('first'), { hooks: [{ timeout: 10 }] }, mine('last')])
  expect(hooks.Stop[1].hooks[0].command).toContain('other')
  expect(hooks.Unknown).toEqual([mine('shared')])
})

test('what an agent writes into its settings while they are edited stays', () => {
  const file = fileOf('claude-code')
  writeAt(file, '{"theme":"dark"}')
  let asked = 0
  const http = () => {
    if (asked++ === 0) writeAt(file, '{"theme":"dark","model":"new"}')
    return 'http://127.0.0.1:9/v1/hook/SECRET'
  }
  expect(install({ ...WITH_ADDRESSES, http }, one('claude-code'))).toMatchObject([{ outcome: 'written' }])
  expect(JSON.parse(read(file))).toMatchObject({ theme: 'dark', model: 'new', hooks: {} })
})

test('without a command only an agent that takes addresses is served', () => {
  const outcomes = install({ ...WITH_ADDRESSES, command: [] }, { context: context() })
  expect(outcomes[0]).toMatchObject({ outcome: 'written', mode: 'http' })
  expect(Object.keys(JSON.parse(read(fileOf('claude-code'))).hooks)).not.toContain('SessionStart')
  for (const outcome of outcomes.slice(1))
    expect(outcome).toMatchObject({
      outcome: 'skipped',
      note: 'no command for a hook to run, and this harness takes no http hooks',
    })
  expect(() => install({ command: [] })).toThrow('plovertack: a target needs a command to run')
})
