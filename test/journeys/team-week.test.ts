import type { ChildProcess } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { startCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'
import { atTerminal, killAll, type Terminal } from '../support/quarn.ts'

const cloud = await startCloud()
const ann = atTerminal('Ann', { ...cloud.account('Ann').env, VELLORAN_SERVICE_NO_LOGIN: '1' })
const bob = atTerminal('Bob', { ...cloud.account('Bob').env, VELLORAN_SERVICE_NO_LOGIN: '1' })
const ANNS_AGENT = { CLAUDECODE: '1', CLAUDE_CODE_SESSION_ID: 'a-1' }
const BOBS_AGENT = { VELLORAN_MCP_CLIENT: 'codex', VELLORAN_MCP_SESSION: 'b-1' }

const runners: ChildProcess[] = []
afterAll(async () => {
  runners.forEach(killAll)
  await Promise.all([ann.quarn('service stop'), bob.quarn('service stop')])
})

/** The first run waits in its machine's home folder until the test lets it go on. */
const BUILD = `
on: { push: { paths: [src] } }
runs-on: team
needs: { read: [src], write: [out] }
steps:
  - run: echo begun > "$HOME/begun"; until test -e "$HOME/go"; do sleep 0.1; done
  - run: mkdir -p out; cat src/* > out/all.txt
`

const at = ({ home }: Terminal, path: string) => join(home, 'pump', path)
const homeOf = ({ userData }: Terminal) => resolve(userData, '../../..')
const arrives = (check: () => unknown) => vi.waitFor(check, { timeout: 120_000, interval: 500 })

test('a team of two people and two agents gets through a week in which everything fails once', async () => {
  const team = cloud.team('Pumps', 'ann@example.com:owner', 'bob@example.com:admin')
  writeAt(at(ann, 'plan.txt'), 'pump\n')
  writeAt(at(ann, 'src/a.txt'), 'one\n')
  writeAt(at(ann, '.velloran/actions/build.yml'), BUILD)
  await ann.quarn('init pump -m first')
  await ann.quarn(`push pump --team ${team}`)
  await bob.quarn('clone pump --into . --all')
  await Promise.all([ann.quarn('service start'), bob.quarn('service start')])

  // Monday: the agents share out the work, and one hears from the other while it works.
  await agentHears('SessionStart', {})
  await ann.quarn('claim plan.txt --for 2h', 'pump', ANNS_AGENT)
  expect(await bob.refused('claim plan.txt', 'pump', BOBS_AGENT)).toMatch(/plan\.txt is claimed by .*claude-code/)
  await bob.quarn('thread plan.txt -m "please leave room for a valve"', 'pump', BOBS_AGENT)
  await arrives(async () => {
    const reads = { tool_name: 'Read', tool_input: { file_path: at(ann, 'plan.txt') } }
    expect(await agentHears('PostToolUse', reads)).toContain('please leave room for a valve')
  })

  // Tuesday and Wednesday: the cloud is gone, and Ann's service dies. Both people work on.
  await cloud.kill()
  writeAt(at(ann, 'plan.txt'), 'pump\n\ntank\n')
  await ann.quarn('commit -m "room for a valve"', 'pump', ANNS_AGENT)
  await ann.quarn('push', 'pump')
  await ann.quarn('tag plan.txt --add ready', 'pump')
  await ann.quarn('thread plan.txt -m "there is room now"', 'pump', ANNS_AGENT)
  writeAt(at(bob, 'notes.txt'), 'bought a valve\n')
  await bob.quarn('commit -m "a valve"', 'pump')
  await bob.quarn('push', 'pump')
  process.kill(JSON.parse(await ann.quarn('service status --json')).status.pid, 'SIGKILL')
  await arrives(async () => expect(await ann.quarn('service status')).toContain('no service runs'))
  await ann.quarn('service start')
  await cloud.start()
  await arrives(async () => {
    await bob.quarn('pull', 'pump')
    expect(readFileSync(at(bob, 'plan.txt'), 'utf8')).toBe('pump\n\ntank\n')
    expect(await bob.quarn('tags --marks --fresh', 'pump')).toContain('plan.txt: ready')
    expect((await bob.quarn('thread plan.txt', 'pump')).split('there is room now')).toHaveLength(2)
  })

  // Thursday: Bob's machine takes a run and loses its power, and Ann's carries it out.
  await startRunner(bob)
  writeAt(at(bob, 'src/b.txt'), 'two\n')
  await bob.quarn('commit -m "more to build"', 'pump')
  await bob.quarn('push --wait', 'pump')
  await arrives(() => expect(existsSync(join(homeOf(bob), 'begun'))).toBe(true))
  killAll(runners[0]!)
  await cloud.switches({ runSilenceMs: 0 })
  await arrives(async () => expect(await ann.quarn('runs', 'pump')).toContain('offered'))
  await cloud.clear()
  writeAt(join(homeOf(ann), 'go'), '')
  await startRunner(ann)
  await arrives(async () => expect(await ann.quarn('runs', 'pump')).toMatch(/^#\d+ .* ok {7}build on main/m))

  // Friday: everybody has everything, once.
  for (const person of [ann, bob]) {
    await person.quarn('pull', 'pump')
    expect(readFileSync(at(person, 'out/all.txt'), 'utf8')).toBe('one\ntwo\n')
    expect(readFileSync(at(person, 'notes.txt'), 'utf8')).toBe('bought a valve\n')
    expect(await person.quarn('status --cloud', 'pump')).toContain('the same as in the cloud')
    expect(await person.quarn('swap', 'pump')).toContain('no file is in two versions')
    const { saves } = JSON.parse(await person.quarn('log --json -n 50', 'pump')) as { saves: { message: string }[] }
    const messages = saves.map(({ message }) => message).filter(message => message !== 'merge')
    expect(messages.sort()).toEqual(['Action: build', 'a valve', 'first', 'more to build', 'room for a valve'])
  }
})

/** What Ann's agent is told at an event of its. */
function agentHears(event: string, payload: object): Promise<string> {
  const told = JSON.stringify({ session_id: 'a-1', cwd: join(ann.home, 'pump'), ...payload })
  return ann.quarn(`hook claude-code ${event} --velloran-hook`, 'pump', ANNS_AGENT, told)
}

async function startRunner(person: Terminal): Promise<void> {
  const code = cloud.enroll(`${person === ann ? 'ann' : 'bob'}@example.com`)
  const runner = person.begin(`runner start --enroll ${code}`, 'pump')
  runners.push(runner)
  let said = ''
  runner.stderr!.on('data', text => (said += text))
  await arrives(() => expect(said).toContain('Ctrl+C ends it'))
}
