/*
 * Checks how the payloads of many agents turn into one form of event. The cases go through the
 * `event` helper, which hands parseEvent an environment of its own, so variables of the shell that
 * runs the tests can't change a result. Tables cover edits and refusals; single tests cover
 * patches, a whole payload and odd input.
 */
import { expect, test } from 'vitest'
import { parseEvent } from './hook-event.ts'

const event = (harness: string, name: string, payload: unknown, env = {}) => parseEvent(harness, name, payload, { env })

test.each([
  ['claude-code', '', { hook_event_name: 'PostToolUse', tool_name: 'Edit', tool_input: { file_path: 'a/../b.txt' } }],
  ['codex', 'posttooluse', { tool_name: 'apply_patch', tool_input: { command: 'x\n*** Add File: b.txt \n+1' } }],
  ['copilot', 'PostToolUse', { toolName: 'create', toolArgs: { path: '"/work/b.txt"' } }],
  ['copilot', 'PostToolUse', { tool_name: 'Edit', tool_input: '*** Begin Patch\n*** Update File: /work/b.txt\n@@' }],
  ['gemini-cli', 'AfterTool', { tool_name: 'write_file', tool_input: { file_path: '/work/b.txt' } }],
  ['cursor', 'afterFileEdit', { file_path: '/work/b.txt' }],
  ['antigravity', 'PostToolUse', { toolCall: { name: 'write_to_file', args: { TargetFile: '/work/b.txt' } } }],
  ['kilo', 'tool.execute.after', { tool_name: 'edit', tool_input: { file_path: '/work/b.txt' } }],
])('an edit in %s names its file', (harness, name, payload) => {
  // The shared cwd is what relative names resolve against: `a/../b.txt` becomes /work/b.txt, while
  // names that are absolute already stay as they are.
  expect(event(harness, name, { cwd: '/work', ...payload })).toMatchObject({ kind: 'edit', file: '/work/b.txt' })
})

test('a patch names every file that it changes', () => {
  const command =
    '*** Begin Patch\n*** Update File: a.txt\n*** Move to: b.txt\n+*** Add File: no\n*** Add File: c.txt\n'
  // The line with `+*** Add File: no` is text inside the patch. Its plus sign keeps it from
  // matching at the start of a line, so `no` must not appear, while the target of a move does.
  expect(event('codex', 'PostToolUse', { cwd: '/w', tool_name: 'apply_patch', tool_input: { command } })).toMatchObject(
    {
      file: '/w/a.txt',
      files: ['/w/a.txt', '/w/b.txt', '/w/c.txt'],
    },
  )
})

test('a whole payload is read', () => {
  const payload = {
    session_id: '',
    sessionId: 's1',
    cwd: 'C:\\work',
    tool_name: 'TodoWrite',
    model: { id: 'big/model-1' },
    transcript_path: 'C:\\t.jsonl',
    tool_input: {
      description: 'one\n two',
      path: 'sub\\a.txt',
      todos: [{ status: 'completed' }, { status: 'in_progress', content: 'Do', activeForm: 'Doing' }, null],
    },
  }
  expect(event('claude-code', 'PostToolUse', JSON.stringify(payload))).toEqual({
    harness: 'claude-code',
    kind: 'tool',
    event: 'PostToolUse',
    session: 's1',
    cwd: 'C:\\work',
    file: 'C:\\work\\sub\\a.txt',
    tool: 'TodoWrite',
    model: 'big/model-1',
    step: 'one two',
    plan: { now: 'Doing', done: 1, total: 3 },
    transcript: 'C:\\t.jsonl',
  })
})

// `constructor` is a name that plain objects inherit, so a lookup by id must not take it for an
// agent.
test.each([
  ['text that is not JSON', 'claude-code', 'Stop', 'x', {}],
  ['an event that is not hooked', 'claude-code', 'Other', {}, {}],
  ['an agent that is not known', 'constructor', 'Stop', {}, {}],
  ['an event without a name', 'claude-code', '', '', {}],
  ['what Devin runs of Claude Code', 'claude-code', 'Stop', {}, { DEVIN_PROJECT_DIR: '/x' }],
])('%s is no event', (_name, harness, name, payload, env) => {
  expect(event(harness, name, payload, env)).toBeUndefined()
})

test('odd payloads give what they hold', () => {
  expect(event('claude-code', 'Stop', '[1]')).toMatchObject({ kind: 'stop', session: 'unknown', cwd: process.cwd() })
  // An unknown agent still gets a `stop` through the legacy name. The model has a blank in it and
  // the transcript is no absolute path, so both are left out, which toEqual checks and
  // toMatchObject would not.
  expect(event('nobody', 'agent-turn-complete', { model: 'a b', transcript_path: 't' })).toEqual({
    harness: 'nobody',
    kind: 'stop',
    event: 'agent-turn-complete',
    session: 'unknown',
    cwd: process.cwd(),
  })
  // An empty workspace_roots is still an array, so it wins over workspacePaths and the folder
  // falls back to that of the process.
  expect(event('cursor', 'stop', { workspace_roots: [], workspacePaths: ['/w'] })?.cwd).toBe(process.cwd())
  expect(event('devin', 'Stop', {}, { DEVIN_PROJECT_DIR: '/devin' })?.cwd).toBe('/devin')
  expect(event('claude-code', 'Notification', { message: 'a\nb', tool_name: 'x' })).toMatchObject({ note: 'a b' })
})
