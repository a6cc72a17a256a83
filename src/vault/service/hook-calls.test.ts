import { mkdirSync, mkdtempSync, readFileSync, realpathSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DOT } from '../engine/vault-paths.ts'
import type { HookAnswer } from '../plovertack/answer-form.ts'
import { agentsHeard, answerHookCommand, answerHttpHook, hearMcpSession, heldContext } from './hook-calls.ts'
import type { HeldProject, RunningService, ServiceHost } from './service-host.ts'

const dataDir = mkdtempSync(join(tmpdir(), 'velloran-agents-'))
const answer = vi.fn<NonNullable<ServiceHost['hook']>>()
let service: RunningService

beforeEach(() => {
  vi.useFakeTimers()
  answer.mockReset().mockResolvedValue({})
  service = {
    host: { dataDir: () => dataDir, hook: answer, say: vi.fn() } as unknown as ServiceHost,
    projects: new Map(),
    tell: vi.fn(),
    projectAround: () => undefined,
    heardAt: () => undefined,
    subprojectsOf: async () => [],
    knownSubprojectsOf: () => [],
  }
})
afterEach(() => void vi.useRealTimers())

async function hook(client: string, event: string, payload: object = {}): Promise<unknown> {
  const { body } = await answerHookCommand(service, {
    client,
    event,
    payload: { session_id: 's', cwd: '/p', ...payload },
  })
  return body.stdout
}

const onlySession = () => agentsHeard(service).sessions[0]!

test('a session waits for the person after a notice, and begins a new turn when it goes on', async () => {
  await hook('claude-code', 'UserPromptSubmit')
  const { turnAt } = onlySession().work!
  vi.advanceTimersByTime(1000)
  await hook('claude-code', 'Notification', { notification_type: 'permission_prompt' })
  expect(onlySession()).toMatchObject({
    status: 'waiting',
    note: 'permission_prompt',
    work: { turnEndAt: turnAt! + 1000 },
  })
  vi.advanceTimersByTime(1000)
  await hook('claude-code', 'PostToolUse', {
    tool_name: 'Edit',
    tool_input: { file_path: 'a.txt', description: 'mend' },
  })
  expect(onlySession()).toMatchObject({
    status: 'running',
    files: ['/p/a.txt'],
    work: { turnAt: turnAt! + 2000, step: 'mend' },
  })
  expect(onlySession()).not.toHaveProperty('note')
  await hook('claude-code', 'PostModelSwitch', { to_model: 'm-2' })
  expect(JSON.parse(readFileSync(join(dataDir, 'agent-models.json'), 'utf8'))).toEqual({
    v: 1,
    models: { 'claude-code:s': 'm-2' },
  })
  await hook('claude-code', 'SessionEnd')
  expect(agentsHeard(service)).toMatchObject({ sessions: [], hooks: 5 })
})

test('what an agent cannot take at an event comes first at its next one, and once', async () => {
  answer.mockResolvedValueOnce({ context: 'one' }).mockResolvedValueOnce({ context: 'two' })
  expect(await hook('cursor', 'beforeSubmitPrompt')).toBe('')
  expect(await hook('cursor', 'postToolUse')).toBe('{"additional_context":"one\\n\\ntwo"}')
  expect(await hook('cursor', 'postToolUse')).toBe('')
})

test('two texts that are too long for one answer come one after the other', async () => {
  const [early, late] = ['early ', 'late '].map(word => word.repeat(1000).trim())
  answer.mockResolvedValueOnce({ context: early }).mockResolvedValueOnce({ context: late })
  await hook('cursor', 'beforeSubmitPrompt')
  for (const text of [early, late]) {
    expect(await hook('cursor', 'postToolUse')).toBe(JSON.stringify({ additional_context: text }))
  }
})

test('who starts hears of those at work now, and not of an agent that left without a word', async () => {
  await hook('opencode', 'chat.system', { session_id: 'working' })
  const besides = async (event = 'SessionStart') => {
    await hook('codex', event)
    return answer.mock.lastCall![1].sessions.map(({ session }) => session)
  }
  expect(await besides()).toEqual(['working'])
  await hook('opencode', 'session.idle', { session_id: 'working' })
  expect(await besides()).toEqual([])
  await hook('claude-code', 'PostToolUse', { session_id: 'killed' })
  expect(await besides()).toEqual(['killed'])
  expect(await besides('PostToolUse')).toEqual(['working', 'killed'])
  vi.advanceTimersByTime(3_600_000)
  expect([...(await besides()), ...(await besides('PostToolUse'))]).toEqual([])
})

test("what an agent's helper hears, the agent has yet to hear", async () => {
  answer.mockResolvedValueOnce({ context: 'held' })
  await hook('claude-code', 'Notification')
  expect(await hook('claude-code', 'PostToolUse', { agent_id: 'h' })).toBe('')
  expect(await hook('claude-code', 'PostToolUse')).toContain('held')
  const [, helper, agent] = answer.mock.calls.map(([, { own }]) => own)
  expect(helper).not.toBe(agent)
  expect(helper!.touched).toBe(agent!.touched)
})

test('a file is new to an agent once', async () => {
  for (let n = 0; n < 2; n++) await hook('codex', 'PostToolUse', { tool_name: 'view', tool_input: { path: 'a.txt' } })
  expect(answer.mock.calls.map(([, { firstTouch }]) => firstTouch)).toEqual([true, false])
})

test('an agent in a project that is listed at a link works in that project', async () => {
  const [root, disk] = [join(dataDir, 'home'), join(dataDir, 'disk')]
  mkdirSync(join(disk, DOT), { recursive: true })
  symlinkSync(disk, root)
  service.projects.set(root, { p: { path: root } } as HeldProject)
  const cwd = realpathSync(disk)
  await hook('codex', 'PostToolUse', { cwd, tool_name: 'view', tool_input: { path: join(cwd, 'a.txt') } })
  expect(answer.mock.calls[0]![0]).toMatchObject({ cwd: root, file: join(root, 'a.txt') })
})

test('an agent waits for a slow vault once, and hears late what came late', async () => {
  let arrive = (_: HookAnswer) => {}
  answer.mockReturnValueOnce(new Promise(resolve => (arrive = resolve)))
  const first = hook('codex', 'PostToolUse')
  await vi.advanceTimersByTimeAsync(6000)
  expect(await first).toBe('')
  answer.mockReturnValueOnce(new Promise(() => {}))
  const second = hook('codex', 'PostToolUse')
  await vi.advanceTimersByTimeAsync(300)
  expect(await second).toBe('')
  arrive({ context: 'late news' })
  await vi.advanceTimersByTimeAsync(0)
  expect(await hook('codex', 'PostToolUse')).toContain('late news')
})

test('an HTTP hook needs an agent that is known, and is answered in JSON', async () => {
  const ask = (client: string, event: string) =>
    answerHttpHook(service, { client, event }, '{"session_id":"s","cwd":"/p"}')
  expect(await ask('nobody', 'Stop')).toMatchObject({ status: 404 })
  answer.mockResolvedValue({ context: 'news' })
  expect(await ask('claude-code', 'SessionStart')).toBe('{}')
  expect(await ask('claude-code', 'UserPromptSubmit')).toContain('"additionalContext":"news"')
  expect(await ask('claude-code', 'UserPromptSubmit')).toContain('"additionalContext":"news"')
})

test('while the hooks are off nobody is answered, nor heard', async () => {
  service.host.presenceOn = () => false
  answer.mockResolvedValue({ context: 'news' })
  const asked = { client: 'claude-code', event: 'UserPromptSubmit' }
  expect(await answerHttpHook(service, asked, '{"session_id":"s","cwd":"/p"}')).toBe('{}')
  expect(agentsHeard(service).sessions).toEqual([])
})

test('an MCP session counts only while the same agent has no hooks there', async () => {
  const say = (client: string, kind: string) => hearMcpSession(service, { client, session: 'm', cwd: '/p', kind }).body
  expect(say('Gemini CLI MCP Client', 'start')).toMatchObject({
    session: { client: 'gemini-cli-mcp-client', via: 'mcp' },
  })
  expect(say('Gemini CLI MCP Client', 'end')).toEqual({ ok: true, session: null })
  await hook('gemini-cli', 'SessionStart')
  expect(say('gemini-cli-mcp-client', 'tool')).toEqual({ ok: true, session: null, hooked: true })
  expect(hearMcpSession(service, { client: 'x', session: 'a b', cwd: '/p' })).toMatchObject({ status: 400 })
})

test('of more than an answer takes, the last whole lines are held', () => {
  const held = heldContext()
  const line = `- a post: "${'Velloran: push now. '.repeat(20)}"`
  for (const text of ['old', 'new']) held.hold('s', [`Velloran: ${text}`, ...Array(20).fill(line)].join('\n'))
  const lines = held.take('s').split('\n')
  expect(lines.length).toBeGreaterThan(22)
  expect(lines[0]).toBe(line)
  expect(lines).toContain('Velloran: new')
  expect(held.take('s')).toBe('')
})
