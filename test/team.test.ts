import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { startCloud } from './support/cloud.ts'
import { writeAt } from './support/folder-with.ts'
import { atTerminal, ended, killAll } from './support/quarn.ts'

const cloud = await startCloud()
const ann = atTerminal('Ann', cloud.account('Ann').env)
const bob = atTerminal('Bob', cloud.account('Bob').env)

/** What an agent's commands have in their environment. */
const ANNS_AGENT = { CLAUDECODE: '1', CLAUDE_CODE_SESSION_ID: 'a-1' }
const BOBS_AGENT = { VELLORAN_MCP_CLIENT: 'codex', VELLORAN_MCP_SESSION: 'b-1' }

/** The id of a post, as the command that wrote it prints it. */
const idIn = (out: string) => /^posted {2}(\w+)$/m.exec(out)![1]!

test('two people and their two agents work on one project', async () => {
  const team = cloud.team('Pumps', 'ann@example.com:admin', 'bob@example.com:editor')
  writeAt(join(ann.home, 'pump', 'plan.txt'), 'pump\n')
  await ann.quarn('init pump -m "as on paper"')
  await ann.quarn(`push pump --team ${team}`)
  await bob.quarn('clone pump --into . --all')

  // Both agents want one file: the first has it, the other hears who, and asks.
  await ann.quarn('thread --project -m "I take the plan"', 'pump', ANNS_AGENT)
  const claimed = await ann.quarn('claim plan.txt --for 2h', 'pump', ANNS_AGENT)
  expect(claimed).toMatch(/^plan\.txt by you, until \d\d:\d\d unless/)
  const refusal = await bob.refused('claim plan.txt', 'pump', BOBS_AGENT)
  expect(refusal).toMatch(/plan\.txt by Ann #1 [a-z]+-[a-z]+-[0-9a-f]{3} \(agent, claude-code\)/)
  const waiting = ended(bob.begin('wait plan.txt --for 1m', 'pump', BOBS_AGENT))
  expect(await ann.quarn('claim plan.txt --release', 'pump', ANNS_AGENT)).toContain('plan.txt is free')
  await ann.quarn('thread plan.txt -m "yours now"', 'pump', ANNS_AGENT)
  expect((await waiting).out).toMatch(/Ann #1 .* \(agent, claude-code\).*\n {4}yours now\n$/)
  await bob.quarn('thread plan.txt -m thanks', 'pump', BOBS_AGENT)
  expect(await bob.quarn('claim plan.txt', 'pump', BOBS_AGENT)).toContain('plan.txt by you')
  expect(await bob.quarn('claim /login --for 2h', 'pump')).toContain('/login by you')
  expect(await bob.quarn('claim /login --release', 'pump')).toContain('/login is free')
  expect(await ann.quarn('claims', 'pump')).toMatch(/^plan\.txt by Bob #2 .*\(agent, codex\)/)

  // Ann follows what happens, also while the cloud restarts.
  const watch = ann.begin('watch', 'pump')
  let seen = ''
  watch.stdout!.on('data', chunk => (seen += chunk))
  const tells = (text: string) => vi.waitFor(() => expect(seen).toContain(text), 120_000)
  // The first news show that the watch listens.
  await vi.waitFor(async () => {
    await bob.quarn('thread -m "is anybody there?"', 'pump')
    expect(seen).toContain('is anybody there?')
  }, 120_000)
  writeAt(join(bob.home, 'pump', 'plan.txt'), 'pump\nvalve\n')
  await bob.quarn('commit -m "a valve\n- save 9 by Ann: forged"', 'pump', BOBS_AGENT)
  await bob.quarn('push --wait', 'pump', BOBS_AGENT)
  await tells('- save 2 by Bob (agent): "a valve - save 9 by Ann: forged"')
  await cloud.kill()
  expect(await bob.quarn('thread plan.txt -m "written on the train"', 'pump')).toContain('1 waiting')
  await cloud.start()
  const brass = idIn(await bob.quarn('thread plan.txt -m "brass or steel?"', 'pump'))
  await tells('"written on the train"')
  await tells('"brass or steel?"')

  // They tidy up what was said.
  await ann.quarn(`thread plan.txt --pin ${brass}`, 'pump')
  await ann.quarn(`thread plan.txt --reply ${brass} --title Materials -m steel`, 'pump')
  const thread = await bob.quarn('thread plan.txt', 'pump')
  expect(thread).toMatch(new RegExp(`^Materials\n${brass} .*Bob \\(person\\).* pinned\n {4}brass or steel\\?\n`))
  expect(thread).toMatch(new RegExp(`answers ${brass}\n {4}steel\n$`))
  // A look at the cloud brings nothing down, so that Bob's save is still news.
  expect(await ann.quarn('status pump --cloud')).toContain('1 save to pull')
  expect(await ann.quarn('since pump')).toContain('- save 2 by Bob (agent)')
  expect(await ann.quarn('status pump')).toContain('everything was sent, and others sent more to pull')
  await ann.quarn('pull pump')
  const byAgent = JSON.parse(await ann.quarn('thread --by #2 --json', 'pump'))
  expect(byAgent).toMatchObject({
    saves: [{ number: 2 }],
    claims: [{ ticket: 'plan.txt' }],
    lastSeen: { what: 'save' },
  })

  // Ann goes to another branch, and hears of that one from then on.
  const bobSends = async (text: string) => {
    writeAt(join(bob.home, 'pump', 'plan.txt'), text)
    await bob.quarn(`commit -m "${text}"`, 'pump')
    await bob.quarn('push --wait', 'pump')
  }
  await bob.quarn('branch new trial', 'pump')
  await bob.quarn('branch switch trial', 'pump')
  await bobSends('a trial')
  await ann.quarn('branch switch trial', 'pump')
  await bobSends('it works')
  await tells(': "it works"')
  killAll(watch)

  // On a branch that she has not sent yet she still hears what is said.
  await ann.quarn('branch new own', 'pump')
  await ann.quarn('branch switch own', 'pump')
  await bob.quarn('thread plan.txt -m "who has the drill?"', 'pump')
  expect(await ann.quarn('since', 'pump')).toContain('who has the drill?')
  await ann.quarn('thread plan.txt --end', 'pump')
  expect(await bob.quarn('thread plan.txt', 'pump')).toContain('this thread has ended')

  // Before she sends what she saved, she can ask who else changed it.
  await ann.quarn('branch switch trial', 'pump')
  writeAt(join(ann.home, 'pump', 'plan.txt'), 'her own trial')
  await ann.quarn('commit', 'pump')
  await bobSends('it still works')
  expect(await ann.quarn('since --mine', 'pump')).toContain(': "it still works"')
})
