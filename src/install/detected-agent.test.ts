/*
 * Pins how environment variables tell which agent runs a command, and what a save and its tags
 * record of it. The cases pass their own env objects, so the variables of the real process play no
 * part.
 */
import { expect, test } from 'vitest'
import { agentParent, aiTag, detectedAgent, sessionOf, tagSession } from './detected-agent.ts'

// Blank and '0' count as unset, so the second row falls through to AI_AGENT. With OPENCODE and
// KILO both set, the first match in RUNNING_AGENTS wins, so kilo must stand before opencode there.
test.each([
  [{ CLAUDECODE: '1', AI_AGENT: 'other' }, 'claude-code'],
  [{ CLAUDECODE: '0', GEMINI_CLI: ' ', AI_AGENT: ' other ' }, 'other'],
  [{ VELLORAN_MCP_CLIENT: 'x'.repeat(90), CLAUDECODE: '1' }, 'x'.repeat(80)],
  [{ CODEX_THREAD_ID: 't' }, 'codex'],
  [{ COPILOT_CLI: '1' }, 'copilot'],
  [{ QWEN_CODE: '1' }, 'qwen'],
  [{ OPENCODE: '1' }, 'opencode'],
  [{ OPENCODE: '1', KILO: '1' }, 'kilo'],
  [{}, null],
])('%j is the agent %s', (env, agent) => {
  expect(detectedAgent(env)).toBe(agent)
})

test('a session id that is none gives way to the next', () => {
  expect(sessionOf({ CLAUDE_CODE_SESSION_ID: 'a b', VELLORAN_MCP_SESSION: ' s-1 ' })).toBe('s-1')
  // One character over the 128 that an id may have.
  expect(sessionOf({ CLAUDE_CODE_SESSION_ID: 'x'.repeat(129) })).toBeNull()
  for (const name of ['CODEX_THREAD_ID', 'COPILOT_AGENT_SESSION_ID', 'QWEN_CODE_SESSION_ID'])
    expect(sessionOf({ [name]: 's' })).toBe('s')
})

test('a save made by an agent carries its model, session and name; the maker declared stands', () => {
  const env = {
    CLAUDECODE: '1',
    AI_AGENT: 'x',
    AI_AGENT_MODEL: 'wrong',
    ANTHROPIC_MODEL: ' big ',
    CLAUDE_CODE_SESSION_ID: 's:1',
    VELLORAN_SAVE_BY: 'person',
  }
  // AI_AGENT_MODEL counts only when no listed agent with model variables shows, so 'wrong' is
  // passed over.
  expect(aiTag(env, (agent, session) => `${agent} ${session}`)).toEqual({
    'velloran.by': 'person',
    'velloran.by_source': 'declared',
    'velloran.agent': 'claude-code',
    'velloran.agent_model': 'big',
    'velloran.agent_session': 's:1',
    'velloran.agent_name': 'claude-code s:1',
  })
  expect(aiTag({ VELLORAN_SAVE_BY: 'agent' })).toEqual({ 'velloran.by': 'agent', 'velloran.by_source': 'declared' })
  expect(aiTag({ VELLORAN_SAVE_BY: 'robot' })).toBeNull()
  // The slash fails the name pattern, which drops the name alone.
  expect(aiTag({ GEMINI_CLI: '1' }, () => 'a/b')).not.toHaveProperty('velloran.agent_name')
})

test('the tags of an agent are filed under its word', () => {
  // Three commas leave an empty word, which becomes 'agent'.
  expect([agentParent(' Claude_Code  Beta'), agentParent(',,,')]).toEqual(['claude-code-beta', 'agent'])
  expect(tagSession({ AI_AGENT: 'ai' })?.parents).toEqual(['ai'])
  expect(tagSession({ CLAUDECODE: '1' })?.parents).toEqual(['ai', 'claude-code'])
})
