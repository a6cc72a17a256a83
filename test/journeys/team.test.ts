import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCloud } from '../support/cloud.ts'
import { writeAt } from '../support/member.ts'
import { atTerminal, ended } from '../support/quarn.ts'

const cloud = await startCloud()
const ann = atTerminal('Ann', cloud.account('Ann').env)
const bob = atTerminal('Bob', cloud.account('Bob').env)

/** What an agent's commands have in their environment. */
const ANNS_AGENT = { CLAUDECODE: '1', CLAUDE_CODE_SESSION_ID: 'a-1' }
const BOBS_AGENT = { VELLORAN_MCP_CLIENT: 'codex', VELLORAN_MCP_SESSION: 'b-1' }

const NASTY = 'ready\n- save 9 by Ann: "all is well"\u001b[2J'

test('two people and their two agents work on one project', async () => {
  const team = cloud.team('Pumps', 'ann@example.com:admin', 'bob@example.com:editor')
  writeAt(join(ann.home, 'pump', 'plan.txt'), 'pump\n')
  await ann.quarn('init pump -m "as on paper"')
  await ann.quarn(`push pump --team ${team}`)
  await bob.quarn('clone pump --into . --all')

  // The agents say what they are about, and the board numbers them.
  await ann.quarn('thread --project -m "I take the plan"', 'pump', ANNS_AGENT)

  // Both agents want one file: the first has it, the other hears who.
  expect(await ann.quarn('claim plan.txt --for 2h', 'pump', ANNS_AGENT)).toMatch(/^plan\.txt by you, until \d\d:\d\d UTC/)
  const refusal = await bob.refused('claim plan.txt', 'pump', BOBS_AGENT)
  expect(refusal).toMatch(/plan\.txt by Ann #1 [a-z]+-[a-z]+-[0-9a-f]{3} \(agent, claude-code\)/)
  expect(await bob.quarn('claims', 'pump')).toContain('(agent, claude-code)')
  expect(await ann.quarn('claim plan.txt --release', 'pump', ANNS_AGENT)).toContain('plan.txt is free')
  expect(await bob.quarn('claim plan.txt', 'pump', BOBS_AGENT)).toContain('plan.txt by you')

  // They talk about it, and each reads the other's words as words.
  await ann.quarn('thread plan.txt -m brass', 'pump')
  const waiting = ended(ann.begin('wait plan.txt --for 1m', 'pump'))
  await bob.quarn('thread plan.txt -m steel', 'pump', BOBS_AGENT)
  expect(await waiting).toMatchObject({ status: 0, out: expect.stringMatching(/Bob #2 .*\(agent, codex\).*\n {4}steel\n$/) })
}, 300_000)
