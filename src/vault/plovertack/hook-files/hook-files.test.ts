import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { writeAt } from '../../../../test/support/folder-with.ts'
import type { HarnessContext } from '../../../install/agents/agent.ts'
import { harnessById, install, remove, status } from '../install-hooks.ts'

const MARK = '--mytool-hook'
const TARGET = { command: ['C:\\My Tool\\mytool.exe', 'hook'], mark: MARK }

let home: string
const at = (...parts: string[]) => join(home, ...parts)
const read = (path: string) => readFileSync(path, 'utf8')
const json = (path: string) => JSON.parse(read(path))
const only = (id: string, context: Partial<HarnessContext> = {}) => ({
  only: [id],
  context: { home, platform: 'linux', env: {}, ...context },
})

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'plovertack-'))
})
afterEach(() => rmSync(home, { recursive: true, force: true }))

test.each([
  ['claude-code', { CLAUDE_CONFIG_DIR: 'x' }, 'x/settings.json'],
  ['codex', { CODEX_HOME: 'x' }, 'x/hooks.json'],
  ['copilot', { COPILOT_HOME: 'x' }, 'x/hooks/mytool-hook.json'],
  ['cursor', { CURSOR_CONFIG_DIR: 'x' }, 'x/hooks.json'],
  ['gemini-cli', { GEMINI_CLI_HOME: 'x' }, 'x/.gemini/settings.json'],
  ['opencode', { OPENCODE_CONFIG_DIR: 'x' }, 'x/plugins/mytool-hook.js'],
  ['hermes', { HERMES_HOME: 'x' }, 'x/config.yaml'],
  ['hermes', { HERMES_DATA_DIR_SUFFIX: '-2' }, '.hermes-2/config.yaml'],
  ['goose', { GOOSE_PATH_ROOT: 'x' }, 'x/.agents/plugins/mytool-hook/hooks/hooks.json'],
  ['cursor', { CURSOR_CONFIG_DIR: '' }, '.cursor/hooks.json'],
])('%s with %j keeps its hooks in %s', (id, variables, file) => {
  const env = Object.fromEntries(
    Object.entries(variables).map(([key, value]) => [key, value === 'x' ? at('x') : value]),
  )
  expect(harnessById(id)!.file({ home, platform: 'linux', env }, MARK)).toBe(at(file))
})

test.each([
  [['config', 'antigravity'], false],
  [['config', 'settings.json'], true],
  [[], true],
])('a .gemini folder with %j tells whether Gemini CLI is there', (names, present) => {
  mkdirSync(at('.gemini'))
  for (const name of names) mkdirSync(at('.gemini', name))
  expect(status({}, only('gemini-cli'))[0]!.present).toBe(present)
  expect(status({}, only('antigravity'))[0]!.present).toBe(names.includes('config'))
})

test('on Windows each agent gets a line for its own shell', () => {
  const windows = { platform: 'win32' }
  for (const folder of ['.claude', '.codex', '.copilot', 'AppData/Roaming/devin', '.config/goose'])
    mkdirSync(at(folder), { recursive: true })
  for (const id of ['claude-code', 'codex', 'copilot', 'devin', 'goose']) install(TARGET, only(id, windows))
  expect(json(at('.claude/settings.json')).hooks.Stop[0].hooks[0]).toEqual({
    type: 'command',
    command: expect.stringMatching(/^if .* & 'C:\\My Tool\\mytool.exe' hook claude-code Stop --mytool-hook$/),
    timeout: 10,
    shell: 'powershell',
  })
  const codex = json(at('.codex/hooks.json')).hooks.Stop[0].hooks[0]
  const program = '"C:\\My Tool\\mytool.exe"'
  expect(codex.command).toBe(`if exist ${program} ${program} hook codex Stop --mytool-hook`)
  expect(codex.commandWindows).toBe(codex.command)
  const copilot = json(at('.copilot/hooks/mytool-hook.json')).hooks.Stop[0]
  expect(copilot.powershell).toContain("}; & 'C:")
  expect(copilot.bash).toMatch(/^test -x .* \|\| exit 0; /)
  expect(json(at('AppData/Roaming/devin/config.json')).hooks.Stop[0].hooks[0].command).toMatch(/^set .*"C:\/My Tool/)
  expect(json(at('.agents/plugins/mytool-hook/hooks/hooks.json')).hooks.Stop[0].hooks[0].command).toMatch(
    /^test -x 'C:/,
  )
})

test('Codex runs what it trusts, and the status tells', () => {
  const config = at('.codex/config.toml')
  writeAt(config, 'model = "x"\r\nnotify = ["mine"]\r\nnotify = ["tool", "--mytool-hook"]\r\n')
  expect(install(TARGET, only('codex'))).toMatchObject([
    { outcome: 'written', approval: 'pending', note: 'our old notify line removed from config.toml' },
  ])
  expect(read(config)).toBe('model = "x"\r\nnotify = ["mine"]\r\n')

  const { hooks } = json(at('.codex/hooks.json'))
  const command = (event: string) => JSON.stringify(hooks[event][0].hooks[0].command)
  const limited = (name: string, event: string, timeout: number) =>
    `{"event_name":"${name}","hooks":[{"additionalContextLimit":3000,"async":false,"command":${command(event)},"timeout":${timeout},"type":"command"}]}`
  const plain = (name: string, event: string, timeout: number) =>
    `{"event_name":"${name}","hooks":[{"async":false,"command":${command(event)},"timeout":${timeout},"type":"command"}]}`
  const trusted = [
    limited('session_start', 'SessionStart', 30),
    limited('user_prompt_submit', 'UserPromptSubmit', 10),
    limited('post_tool_use', 'PostToolUse', 10),
    plain('stop', 'Stop', 10),
    plain('session_end', 'SessionEnd', 3),
  ].map(text => `trusted_hash = "sha256:${createHash('sha256').update(text).digest('hex')}"`)
  writeAt(config, trusted.slice(1).join('\n'))
  expect(status({ mark: MARK }, only('codex'))).toMatchObject([{ approval: 'pending' }])
  writeAt(config, trusted.join('\n'))
  expect(status({ mark: MARK }, only('codex'))).toMatchObject([{ approval: 'approved' }])
  expect(install({ ...TARGET, timeout: { other: 5 } }, only('codex'))).toMatchObject([{ approval: 'pending' }])
})

test('Codex with only an old notify line of ours is rid of it', () => {
  writeAt(at('.codex/config.toml'), 'notify=["--mytool-hook"]')
  const [outcome] = remove({ mark: MARK }, only('codex'))
  expect(outcome).toMatchObject({ outcome: 'removed', note: 'our old notify line removed from config.toml' })
  expect(read(at('.codex/config.toml'))).toBe('')
})

test('Hermes Agent runs what the person approved, and the status tells', () => {
  mkdirSync(at('.hermes'))
  install(TARGET, only('hermes'))
  const approval = () => status({ mark: MARK }, only('hermes'))[0]!.approval
  expect(approval()).toBe('pending')
  const approvals = ['on_session_start', 'pre_llm_call', 'post_tool_call', 'post_llm_call', 'on_session_end'].map(
    event => ({ event, command: `'C:\\My Tool\\mytool.exe' hook hermes ${event} --mytool-hook` }),
  )
  writeAt(at('.hermes/shell-hooks-allowlist.json'), JSON.stringify({ approvals }))
  expect(approval()).toBe('approved')
  writeAt(at('.hermes/shell-hooks-allowlist.json'), JSON.stringify({ approvals: approvals.slice(1) }))
  expect(approval()).toBe('pending')
})

test('Factory Droid has one of two files, and both are cleaned', () => {
  mkdirSync(at('.factory'))
  install(TARGET, only('factory'))
  writeAt(at('.factory/hooks.json'), '{"Stop":[]}')
  install(TARGET, only('factory'))
  expect(json(at('.factory/hooks.json')).Stop[0].hooks[0].command).toContain(MARK)
  expect(remove({ mark: MARK }, only('factory'))).toMatchObject([{ outcome: 'removed' }])
  expect(read(at('.factory/hooks.json'))).toBe('{"Stop":[]}')
  expect(existsSync(at('.factory/settings.json'))).toBe(false)
})
