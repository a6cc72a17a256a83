/*
 * Runs the stored news order against a real file in a new person's data folder, made afresh before
 * each test. Environment variables decide whether a setting counts for a session or for the
 * machine, so `asSession` switches from one to the other, and what was kept is then read back.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { newPerson, type Person } from '../../../test/support/person.ts'
import { NEWS_FIRST_FILE, newsFirstFor, readNewsFirst, setNewsFirst } from './news-first.ts'

let person: Person
beforeEach(() => {
  // The first test expects the scope `machine` until `asSession` is called, so traces of a
  // surrounding agent session have to go first.
  for (const name of [
    'VELLORAN_MCP_CLIENT',
    'VELLORAN_MCP_SESSION',
    'CLAUDECODE',
    'CLAUDE_CODE_SESSION_ID',
    'GEMINI_CLI',
    'CODEX_SANDBOX',
    'CURSOR_AGENT',
    'AI_AGENT',
  ])
    delete process.env[name]
  person = newPerson('Cleo')
  Object.assign(process.env, person.env)
})

const asSession = (session: string) => {
  Object.assign(process.env, { VELLORAN_MCP_CLIENT: 'codex', VELLORAN_MCP_SESSION: session })
}

test("a session's own order comes before the machine's, also when it is empty", () => {
  expect(setNewsFirst('Branch')).toEqual({ ok: true, scope: 'machine', first: ['branch'] })
  expect(newsFirstFor('codex', 's')).toEqual(['branch'])
  asSession('s')
  // A lone comma parses to an empty order, which is stored and hides the machine's; null removes
  // the entry instead.
  expect(setNewsFirst(' , ')).toEqual({ ok: true, scope: 'session', first: [] })
  expect(newsFirstFor('codex', 's')).toEqual([])
  expect(newsFirstFor('codex', 'constructor')).toEqual(['branch'])
  expect(setNewsFirst(null)).toEqual({ ok: true, scope: 'session', first: null })
  expect(newsFirstFor('codex', 's')).toEqual(['branch'])
  expect(setNewsFirst('everything')).toMatchObject({ ok: false })
})

test('the sessions set longest ago are forgotten', () => {
  const sessions = Object.fromEntries(Array.from({ length: 500 }, (_, n) => [`codex:s${n}`, ['editing']]))
  writeFileSync(join(person.userData, NEWS_FIRST_FILE), JSON.stringify({ v: 1, sessions }))
  // Setting s0 again moves it to the end and leaves 500; `new` makes 501, so s1 drops out and s2
  // leads.
  for (const session of ['s0', 'new']) {
    asSession(session)
    setNewsFirst('branch')
  }
  const kept = Object.keys(readNewsFirst().sessions!)
  expect([kept.length, kept[0], ...kept.slice(-2)]).toEqual([500, 'codex:s2', 'codex:s0', 'codex:new'])
})
