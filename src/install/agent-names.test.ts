import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { agentLabel, agentName, agentStable, sameAgent, sessionKeyOf, threadAuthor } from './agent-names.ts'

const before = { ...process.env }
beforeEach(() => {
  for (const name of ['CLAUDECODE', 'CLAUDE_CODE_SESSION_ID', 'AI_AGENT', 'VELLORAN_SAVE_BY']) delete process.env[name]
  process.env.VELLORAN_USER_DATA = tempFolder('data')
})
afterEach(() => {
  process.env = { ...before }
})

test('one kind of agent has one name on a machine, with a suffix for each session', () => {
  const name = agentName('claude-code')
  expect(name).toMatch(/^[a-z]+-[a-z]+$/)
  expect(agentName('CLAUDE-CODE', 's1')).toBe(agentName('claude-code', 's1'))
  expect(agentName('claude-code', 's1')).toMatch(new RegExp(`^${name}-[0-9a-f]{3}$`))
  expect(agentName('claude-code', 's2')).not.toBe(agentName('claude-code', 's1'))
  const names = () => ['a', 'b', 'c', 'd'].map(client => agentName(client))
  const here = names()
  process.env.VELLORAN_USER_DATA = tempFolder('another machine')
  expect(names()).not.toEqual(here)
  process.env.VELLORAN_AGENT_NAME = ` ${'x'.repeat(90)} `
  expect(agentName('claude-code', 's1')).toBe('x'.repeat(80))
})

test.each([
  [{}, 'person'],
  [{ CLAUDECODE: '1' }, 'agent'],
  [{ CLAUDECODE: '1', VELLORAN_SAVE_BY: 'person' }, 'person'],
  [{ VELLORAN_SAVE_BY: 'agent' }, 'agent'],
  [{ VELLORAN_SAVE_BY: 'Agent' }, 'person'],
])('in the environment %j the author is the %s', (env, by) => {
  Object.assign(process.env, env)
  expect(threadAuthor()).toMatchObject({ by, ...(by === 'agent' && { agent: { name: expect.any(String) } }) })
  expect(threadAuthor({ person: true })).toEqual({ by: 'person' })
})

test('an agent says its session, and the model that is known of it', () => {
  Object.assign(process.env, { CLAUDECODE: '1', CLAUDE_CODE_SESSION_ID: 's1' })
  const noteModel = (model: string) => {
    const text = JSON.stringify({ models: { 'claude-code:s1': model } })
    writeFileSync(join(process.env.VELLORAN_USER_DATA!, 'agent-models.json'), text)
  }
  noteModel('opus-5')
  const agent = { client: 'claude-code', session: 's1', name: agentName('claude-code', 's1') }
  expect(threadAuthor()).toEqual({ by: 'agent', agent: { ...agent, model: 'opus-5' } })
  noteModel('no model')
  expect(threadAuthor()).toEqual({ by: 'agent', agent })
})

test.each([
  ['', 'cbf29ce484222325'],
  ['a', 'af63dc4c8601ec8c'],
])('the key of the session %j is %s', (session, key) => {
  expect(sessionKeyOf(session)).toBe(key)
})

test('a session is asked for by its whole name, an agent by its two words', () => {
  expect(agentStable('  AMBER-Otter-3F2 ')).toBe('amber-otter')
  expect(sameAgent('amber-otter-3f2', 'amber-otter')).toBe(true)
  expect(sameAgent('amber-otter-3f2', 'amber-otter-3f3')).toBe(false)
  expect(agentLabel({ number: 554, of: 'Ovrin', name: 'amber-otter-3f2' })).toBe('Ovrin #554 amber-otter-3f2')
  expect(agentLabel({ name: 'amber-otter' })).toBe('amber-otter')
  expect(agentLabel({}, 'someone')).toBe('someone')
})
