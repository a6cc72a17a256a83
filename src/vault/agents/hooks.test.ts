import { chmodSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { writeAt } from '../../../test/support/folder-with.ts'
import { newPerson, type Person } from '../../../test/support/person.ts'
import { serviceHooks } from '../service/run-service.ts'
import { hookCommand, hooksInfo, hooksInstall, hooksRemove, hooksSwitch, httpRefused } from './hooks.ts'
import { HOOKS_FILE, hooksState, saveHooksState } from './hooks-state.ts'

let person: Person
beforeEach(() => {
  person = newPerson('Cleo')
  Object.assign(process.env, person.env)
  for (const agent of ['.claude', '.codex']) mkdirSync(join(person.home, agent))
})

const stateFile = () => join(person.userData, HOOKS_FILE)
const textOf = (...path: string[]) => readFileSync(join(person.home, ...path), 'utf8')
const home = () => ({ home: person.home })

test('the key lasts, and only its owner may read it', () => {
  const { key } = hooksState()
  expect(key).toMatch(/^[0-9a-f]{48}$/)
  expect(statSync(stateFile()).mode & 0o777).toBe(0o600)
  chmodSync(stateFile(), 0o644)
  expect(hooksState()).toEqual({ v: 1, key, port: null, off: false })
  expect(statSync(stateFile()).mode & 0o777).toBe(0o600)
})

test.each([
  [{ v: 2, key: 'a'.repeat(48) }, false],
  [{ v: 1, key: 'a'.repeat(47) }, false],
  [{ v: 1, key: 'A'.repeat(48) }, false],
  [{ v: 1, key: 'a'.repeat(48), port: 8123.5, off: 'yes' }, true],
])('of %j the key stays: %s', (written, stays) => {
  writeFileSync(stateFile(), JSON.stringify(written))
  const state = hooksState()
  expect(state.key === written.key).toBe(stays)
  expect(state).toMatchObject({ port: null, off: false })
})

test('hooks run the tool, also where the service could be called', () => {
  expect(hooksInstall('/opt/share-cli.js', { ...home(), port: 4242 })).toMatchObject({
    ok: true,
    off: false,
    port: 4242,
  })
  const { hooks } = JSON.parse(textOf('.claude', 'settings.json'))
  for (const event of ['SessionStart', 'PostToolUse'])
    expect(hooks[event][0].hooks[0].command).toContain(`/opt/share-cli.js hook claude-code ${event} --velloran-hook`)
  expect(textOf('.claude', 'settings.json') + textOf('.codex', 'hooks.json')).not.toContain('http://')
  const present = hooksInfo(home()).clients.filter(({ installed }) => installed)
  expect(present).toMatchObject([
    { client: 'claude-code', mode: 'command' },
    { client: 'codex', mode: 'command', approval: 'pending' },
  ])
  hooksRemove(home())
  expect(hooksInfo(home()).clients.some(({ installed }) => installed)).toBe(false)
})

test('an agent that runs none of its hooks is told from one that does', () => {
  const script = join(person.home, "Ann O'Neil’s", 'share-cli.js')
  writeAt(script, '')
  // Its file has a line for PowerShell, too.
  mkdirSync(join(person.home, '.copilot'))
  hooksInstall(script, home())
  const gone = () => hooksInfo(home()).clients.flatMap(client => (client.installed ? [client.programGone] : []))
  expect(gone()).toEqual([undefined, undefined, undefined])
  rmSync(script)
  expect(gone()).toEqual([true, true, true])
  const claude = () => hooksInfo(home()).clients[0]
  const settings = join(person.home, '.claude', 'settings.json')
  writeFileSync(settings, JSON.stringify({ ...JSON.parse(readFileSync(settings, 'utf8')), disableAllHooks: true }))
  expect(claude()).toMatchObject({ switchedOff: true })
})

test("an agent's settings that can't be read hide no other agent, and leave its hooks as installed", () => {
  hooksInstall('/opt/share-cli.js', home())
  writeFileSync(join(person.home, '.codex', 'config.toml'), Buffer.from('name = "Ren\xe9"\n', 'latin1'))
  const present = hooksInfo(home()).clients.filter(({ installed }) => installed)
  expect(present.map(({ client }) => client)).toEqual(['claude-code', 'codex'])
  saveHooksState({ ...hooksState(), port: 4242 })
  expect(() => serviceHooks('/opt/share-cli.js').onPort(5151)).not.toThrow()
})

test("hooks that called the service run the tool once their own service starts again, and no other data folder's", () => {
  saveHooksState({ ...hooksState(), port: 4242 })
  hooksInstall(null)
  expect(statSync(join(person.home, '.claude', 'settings.json')).mode & 0o077).toBe(0)
  process.env.VELLORAN_USER_DATA = join(person.home, 'trial')
  serviceHooks('/opt/share-cli.js').onPort(5151)
  expect(textOf('.claude', 'settings.json')).toContain(':4242/')
  process.env.VELLORAN_USER_DATA = person.userData
  serviceHooks('/opt/share-cli.js').onPort(6161)
  expect(textOf('.claude', 'settings.json')).not.toContain('http://')
})

test('switched off they are in no file, and stay out until switched on', () => {
  hooksSwitch(true, '/opt/share-cli.js', home())
  expect(hooksSwitch(false, null, home())).toMatchObject({ ok: true, off: true })
  expect(hooksInstall('/opt/share-cli.js', home())).toMatchObject({ ok: true, off: true })
  expect(readdirSync(join(person.home, '.codex'))).toEqual([])
  expect(hooksSwitch(true, null, home())).toEqual({
    ok: false,
    error: 'no way for a hook to reach this machine yet: start the service (`quarn service start`) or install the CLI',
  })
  saveHooksState({ ...hooksState(), port: 4242 })
  const { results } = hooksInstall(null, home()) as { results: object[] }
  expect(results).toContainEqual(expect.objectContaining({ client: 'claude-code', outcome: 'written', mode: 'http' }))
  expect(results).toContainEqual(expect.objectContaining({ client: 'codex', outcome: 'skipped' }))
})

test('switched off they are out of the usual places, too, where a variable names another', () => {
  hooksInstall('/opt/share-cli.js')
  process.env.CODEX_HOME = join(person.home, 'codex')
  mkdirSync(process.env.CODEX_HOME)
  hooksInstall('/opt/share-cli.js')
  hooksSwitch(false, null)
  expect([readdirSync(process.env.CODEX_HOME), readdirSync(join(person.home, '.codex'))]).toEqual([[], []])
  delete process.env.CODEX_HOME
})

test('the command is the installed tool, else the script run by what runs this', () => {
  expect(hookCommand('/x.js', false)).toEqual([process.execPath, '/x.js'])
  expect(hookCommand('/x.js', true, 'darwin')).toEqual([
    '/usr/bin/env',
    expect.stringMatching(/^\w+=1$/),
    process.execPath,
    '/x.js',
  ])
  expect(hookCommand('/x.js', true, 'win32')).toBeNull()
  expect(hookCommand(null)).toBeNull()
  const tool = join(person.userData, 'bin', 'quarn')
  mkdirSync(join(tool, '..'))
  writeFileSync(tool, '')
  expect(hookCommand('/x.js')).toEqual([tool, 'share'])
})

test.each([
  [null, false],
  [{ allowedHttpHookUrls: ['http://127.0.0.1:*'] }, false],
  [{ allowedHttpHookUrls: ['http://localhost:4242/*', 5] }, false],
  [{ allowedHttpHookUrls: [] }, true],
  [{ allowedHttpHookUrls: ['http://127.0.0.1:80/'] }, true],
  [{ hooks: [] }, false],
  [{ hookUrls: 'none' }, false],
])('managed settings %j keep hooks from the service: %s', (managed, refused) => {
  expect(httpRefused(managed, 4242)).toBe(refused)
})
