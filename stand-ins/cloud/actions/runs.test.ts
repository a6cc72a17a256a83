/*
 * Drives a running cloud through its HTTP routes and through real clones, and checks the life of a
 * run from the push, start or clock that sets it off to the claim, the push of what it made and
 * the report. Two accounts do the work: Ann, who owns the team, and Ben, who edits in it, so that
 * many cases turn on whose doing a run is and who must approve it. A claim hands back a run id, a
 * lease and a token of its own; the id and lease go into beats and reports, the token into the
 * machine's push. The cloud, the accounts and the team are made once and shared, while each test
 * publishes a repository of its own.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { type Account, cloudClient, DONE, type Json } from '../../../test/support/cloud-client.ts'

/**
 * Started once, before any test is defined. The accounts and the team below are also made just
 * once, so tests go on using them after cloud.clear() has run between them.
 */
const cloud = await startCloud()
const { ask, token, publish, cloned, listen } = cloudClient(cloud)
const ann = cloud.account('Ann')
const ben = cloud.account('Ben')
/**
 * The difference in roles matters: an owner may approve a run, while the editor gets a 403 for the
 * same request.
 */
const team = cloud.team('Builders', `${ann.email}:owner`, `${ben.email}:editor`)
const HER_MACHINE = { machine: 'm-her-machine', os: 'linux' }
const HIS_MACHINE = { machine: 'm-his-machine', os: 'linux' }
const BUILD = '.velloran/actions/build.yml'

afterEach(() => cloud.clear())

/** A definition whose steps no cloud ever looks at. */
const action = (on: string, more = 'needs: { write: [out] }') => `on: ${on}\nsteps: [{ run: make }]\n${more}\n`

/**
 * The place is { team } or { project } and decides for whom the machine is registered. The answer
 * is checked here, so that a refused registration fails at once and not later as a puzzling
 * refused claim.
 */
async function register(account: Account, place: Json, machine: Json, name: string): Promise<void> {
  const answer = await ask(account.credential, 'POST', '/api/runners/register', { ...place, ...machine, name })
  expect(answer.json).toMatchObject({ ok: true })
}

/**
 * The word "default" in the path stands for the default branch; a run on a branch of another name
 * has that name there instead. The verb is simply the end of the path, so `${claim.run}/log` fits
 * as well as "claim".
 */
const runRoute = (id: string, verb: string, name = 'build') => `/v1/repositories/${id}/runs/${name}/default/${verb}`

// Follows one run from end to end. Each refusal comes before the step that succeeds, which also
// shows that a refused claim or push does not use the run up.
test('a push sets an action off, its machine saves to its branch alone, and the next action follows', async () => {
  const { id } = await publish(ann, {
    'src/a.txt': 'one',
    [BUILD]: action('{ push: { paths: [src] } }', 'needs: { write: [out/*.bin], secrets: [KEY] }'),
    '.velloran/actions/after.yml': action('{ action: build }'),
  })
  const jwt = await token(ann, { repository: id })
  // Must listen before the run is finished: the frame about the next action is rung when that one
  // is offered, and a later listener could miss it.
  const bell = await listen(jwt, id)
  // KEY is named by the action but not set yet, so the claim is refused. The run stays on offer,
  // and the same claim succeeds once the secret exists.
  const first = await ask(jwt, 'POST', runRoute(id, 'claim'), HER_MACHINE)
  expect(first.json).toMatchObject({ code: 'no_secret' })
  await ask(ann.credential, 'POST', '/api/secrets/set', { project: id, name: 'KEY', value: 'hidden' })
  expect((await ask(ann.credential, 'GET', `/api/secrets?project=${id}`)).text).not.toContain('hidden')

  const claim = (await ask(jwt, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json
  // An array must match in length too, so this also proves that the two action files, published in
  // the same save, are left out of `changed`: they lie outside the paths [src].
  expect(claim).toMatchObject({
    secrets: { KEY: 'hidden' },
    ask: { action: 'build', branch_name: 'main', number: 1, changed: [{ path: 'src/a.txt', kind: 'added' }] },
  })
  // The very machine that holds the run is refused as well: a second claim is not taken as a
  // repeat of the first.
  const again = await ask(jwt, 'POST', runRoute(id, 'claim'), HER_MACHINE)
  expect(again.json).toMatchObject({ code: 'taken' })

  // Each of the three pushes comes from a fresh clone. A refused save stays in the clone that made
  // it, and would otherwise be part of the next push too.
  const runner = await cloned(jwt, id)
  await runner.save('made', { 'src/a.txt': 'changed' })
  expect((await runner.online(String(claim.token), 'push')).out).toContain('not named under needs.write')
  // The path out/a.bin is allowed here, so that the branch is the only thing left to refuse.
  const aside = await cloned(jwt, id)
  await aside.run('branch', 'create', 'other')
  await aside.run('branch', 'switch', 'other')
  await aside.save('made', { 'out/a.bin': 'built' })
  expect((await aside.online(String(claim.token), 'push')).out).toContain('saves to the branch it ran on')
  const clean = await cloned(jwt, id)
  await clean.save('made', { 'out/a.bin': 'built' })
  expect(await clean.online(String(claim.token), 'push')).toMatchObject(DONE)
  const report = { run: claim.run, lease: claim.lease, outcome: 'ok', seconds: 1.5, log: 'all good' }
  expect((await ask(jwt, 'POST', runRoute(id, 'finish'), report)).json).toMatchObject({ ok: true })
  expect((await ask(jwt, 'GET', runRoute(id, `${claim.run}/log`))).text).toBe('all good')
  await bell.until('run', frame => frame.action === 'after' && frame.state === 'offered')

  // After a restart the runs have to come from what was stored, not from memory.
  await cloud.kill()
  await cloud.start()
  const { runs } = (await ask(jwt, 'GET', `/v1/repositories/${id}/runs`)).json as { runs: Json[] }
  expect(runs.map(({ action }) => action)).toEqual(['build', 'after'])
  expect(runs[0]).toMatchObject({ ended: { run: claim.run, outcome: 'ok', made: expect.any(String), seconds: 1.5 } })
  expect(runs[1]).toMatchObject({ current: { state: 'offered', number: 2 } })
  const { made } = runs[0]!.ended as Json
  expect((await ask(jwt, 'GET', `/v1/repositories/${id}/runs/saves?s=${made}`)).json.saves).toMatchObject({
    [String(made)]: [{ action: 'after' }, { action: 'build', state: 'ok' }],
  })

  // With a public link a stranger gets a token for the repository, but the log of a run is still
  // closed to that token.
  await ask(ann.credential, 'POST', '/api/vault/access', { repositoryId: id, publicLink: true })
  const visitor = await token(cloud.account('Vic'), { repository: id })
  expect((await ask(visitor, 'GET', runRoute(id, `${claim.run}/log`))).status).toBe(403)
})

// While a run is claimed, a push does not change it: setOff puts a second run behind it. When the
// first ends as stale, startAgain drops the waiting one and sets off a run that has the changes of
// both.
test('a run that the branch passes by is claimed again for the newest save, and its old save is refused', async () => {
  const { id, copy } = await publish(ann, { 'a.txt': 'one', [BUILD]: action('push') })
  const jwt = await token(ann, { repository: id })
  const claim = (await ask(jwt, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json
  // Cloned before the branch moves on, so that the machine's save builds on the old one.
  const runner = await cloned(jwt, id)
  await copy.save('more', { 'b.txt': 'two' })
  expect(await copy.online(jwt, 'push')).toMatchObject(DONE)
  const held = { run: claim.run, lease: claim.lease }
  const beat = await ask(jwt, 'POST', runRoute(id, 'beat'), held)
  // A beat answers with the save that the branch is at now, which is how a machine can learn that
  // its run is out of date.
  expect(beat.json.save).not.toBe((claim.ask as Json).save)
  await runner.save('made', { 'out/a.bin': 'built' })
  expect((await runner.online(String(claim.token), 'push')).out).toContain('run_stale')
  expect((await ask(jwt, 'POST', runRoute(id, 'finish'), { ...held, outcome: 'stale', log: '' })).status).toBe(200)
  const next = (await ask(jwt, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json
  expect(next.ask).toMatchObject({ save: beat.json.save, number: 2 })
  // The stale run brings the action file and a.txt, the one that waited brings b.txt, and
  // together() joins them by path. The dot sorts before letters, so the action file comes first.
  expect((next.ask as { changed: Json[] }).changed.map(({ path }) => path).sort()).toEqual([BUILD, 'a.txt', 'b.txt'])
})

// Two runs are on offer, one for each branch, and neither is claimed. Deleting a branch ends its
// run through withdrawRuns; a save without the action ends the other through keepUp.
test('a run that nobody began ends with its action, and with its branch', async () => {
  const { id, copy } = await publish(ann, { [BUILD]: action('push'), 'a.txt': 'one' })
  const jwt = await token(ann, { repository: id })
  const runs = async () => (await ask(jwt, 'GET', `/v1/repositories/${id}/runs`)).json.runs
  await copy.run('branch', 'create', 'other')
  await copy.run('branch', 'switch', 'other')
  await copy.save('more', { 'a.txt': 'two' })
  expect(await copy.online(jwt, 'push')).toMatchObject(DONE)
  const { branches } = (await ask(jwt, 'GET', `/v1/repositories/${id}/branches`)).json as { branches: Json[] }
  await ask(jwt, 'DELETE', `/v1/repositories/${id}/branches/${branches.find(({ name }) => name === 'other')!.id}`)
  await copy.run('branch', 'switch', 'main')
  // The file stays, but its text is no definition any more, and that counts as the action being
  // gone.
  await copy.save('no more', { [BUILD]: 'none' })
  expect(await copy.online(jwt, 'push')).toMatchObject(DONE)
  expect(await runs()).toMatchObject([
    { ended: { outcome: 'expired', why: 'the branch has no such action any more' } },
    { ended: { outcome: 'expired', why: 'its branch was deleted' } },
  ])
  expect((await ask(jwt, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json).toMatchObject({ code: 'nothing' })
})

test('a run leaves a machine that says nothing any more, and that machine can do nothing more for it', async () => {
  const { id } = await publish(ann, { [BUILD]: action('push') })
  const jwt = await token(ann, { repository: id })
  const lost = (await ask(jwt, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json
  // With no silence allowed, the claimed run counts as lost as soon as the cloud's clock has moved
  // past the moment its machine was last heard of.
  await cloud.switches({ runSilenceMs: 0 })
  let next: Json = {}
  // The run comes free only when endLostRuns next goes over the open runs, so the claim is tried
  // again: 300 times at 100 ms, about 30 seconds at most.
  for (let tries = 0; next.ok !== true && tries < 300; tries++, await wait(100)) {
    next = (await ask(jwt, 'POST', runRoute(id, 'claim'), { ...HER_MACHINE, machine: 'm-another-one' })).json
  }
  // It is the same run under the same id, not a new one. Just the lease differs, so the lease is
  // what shuts the first machine out below.
  expect(next).toMatchObject({ ok: true, run: lost.run, machine: 'm-another-one' })
  const beat = await ask(jwt, 'POST', runRoute(id, 'beat'), { run: lost.run, lease: lost.lease })
  expect(beat.json).toMatchObject({ code: 'lease_gone' })
  const copy = await cloned(jwt, id)
  await copy.save('made', { 'out/a.bin': 'built' })
  // The path is one that the action may write to; the push fails because its token belongs to the
  // lease that is gone.
  expect((await copy.online(String(lost.token), 'push')).out).toContain('lease_gone')
})

test("what a member sets off runs on others' machines once an owner has approved that save", async () => {
  const { id } = await publish(ann, { [BUILD]: action('manual', 'runs-on: team') }, { team })
  await register(ann, { team }, HER_MACHINE, 'her-box')
  const [hers, his] = [await token(ann, { repository: id }), await token(ben, { repository: id })]
  // This is the bell for the team's machines, not the project's. It rings only for runs on offer,
  // and its frame names the project, since a team may have several.
  const bell = await listen(ann.credential, `/api/runners/bell?team=${team}&machine=${HER_MACHINE.machine}`)
  const started = (await ask(his, 'POST', runRoute(id, 'start'), { inputs: {} })).json
  expect(await bell.until('run')).toMatchObject({ project: id, action: 'build' })
  // Two claims fail with the same code: Ben's machine is not registered in this test, and Ann's
  // is, but his run has no approval yet.
  expect((await ask(his, 'POST', runRoute(id, 'claim'), HIS_MACHINE)).json).toMatchObject({ code: 'not_yours' })
  expect((await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json).toMatchObject({ code: 'not_yours' })
  expect((await ask(his, 'POST', runRoute(id, 'approve'), {})).status).toBe(403)
  expect((await ask(ben.credential, 'POST', '/api/runners/unregister', { team, ...HER_MACHINE })).status).toBe(403)
  const used = { team, machine: 'f'.repeat(32), enroll: 'used before' }
  expect((await ask(ann.credential, 'POST', '/api/runners/register', used)).json).toMatchObject({ code: 'bad_code' })
  // An approval can name the save that it is meant for. Any other than the run's own gives a
  // conflict, so that nobody approves steps other than those they looked at.
  expect((await ask(hers, 'POST', runRoute(id, 'approve'), { save: '0'.repeat(64) })).status).toBe(409)
  expect((await ask(hers, 'POST', runRoute(id, 'approve'), { save: started.save })).status).toBe(200)
  // The run is now under the name given at registration, not under the machine id that the claim
  // sent.
  expect((await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json).toMatchObject({ machine: 'her-box' })
})

test("a run started anew for a member's save waits for approval, whoever set the first one off", async () => {
  const { id, copy } = await publish(ann, { [BUILD]: action('manual', 'runs-on: team') }, { team })
  await register(ann, { team }, HER_MACHINE, 'her-box')
  const [hers, his] = [await token(ann, { repository: id }), await token(ben, { repository: id })]
  // Ann's own start needs no approval: her machine claims it right away. That makes the refusal at
  // the end due to Ben's save alone.
  await ask(hers, 'POST', runRoute(id, 'start'), { inputs: {} })
  const claim = (await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json
  await copy.save('other steps', { 'a.txt': 'his' })
  // The clone is Ann's, but the push goes out with Ben's token, and it is the token that decides
  // whose save it is.
  expect(await copy.online(his, 'push')).toMatchObject(DONE)
  const report = { run: claim.run, lease: claim.lease, outcome: 'stale', log: '' }
  // Ending as stale starts the run anew for Ben's save. startAgain puts it on the account of
  // whoever moved the branch, before that of whoever set the first one off.
  expect((await ask(hers, 'POST', runRoute(id, 'finish'), report)).json).toMatchObject({ ok: true })
  const again = (await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json
  expect(again).toMatchObject({ code: 'not_yours', message: expect.stringContaining('approves what it runs') })
})

// The push makes keepUp move the run on offer to the new save. setOff drops the approval on the
// way, and Ben stays among the run's hands, so it waits again although the new save is Ann's.
test('a run that waits for approval is for the newest save, and an old approval does not hold for that', async () => {
  const { id, copy } = await publish(ann, { [BUILD]: action('manual', 'runs-on: team') }, { team })
  await register(ann, { team }, HER_MACHINE, 'her-box')
  const [hers, his] = [await token(ann, { repository: id }), await token(ben, { repository: id })]
  const first = (await ask(his, 'POST', runRoute(id, 'start'), { inputs: {} })).json
  expect((await ask(hers, 'POST', runRoute(id, 'approve'), { save: first.save })).status).toBe(200)
  await copy.save('more', { 'a.txt': 'hers' })
  expect(await copy.online(hers, 'push')).toMatchObject(DONE)
  expect((await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json).toMatchObject({ code: 'not_yours' })
  expect((await ask(hers, 'POST', runRoute(id, 'approve'), { save: first.save })).json.code).toBe('moved_on')
  // Without a save in the body, the approval is for whatever the run is for now.
  expect((await ask(hers, 'POST', runRoute(id, 'approve'), {})).status).toBe(200)
  const claim = (await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json
  const beat = await ask(hers, 'POST', runRoute(id, 'beat'), { run: claim.run, lease: claim.lease })
  // The run kept its place and its own number 1 when it moved on, so the 2 in the ask counts
  // saves: the published one is 1, the pushed one 2.
  expect(claim.ask).toMatchObject({ save: beat.json.save, number: 2 })
})

test("an owner's save or run brings nothing of a member's to her machine that nobody approved", async () => {
  // This action runs a script that the build action makes. Who made that script therefore matters
  // as much as who wrote the steps.
  const after = 'on: { action: build }\nruns-on: team\nsteps: [{ run: sh out/do.sh }]\n'
  const takesInput = action(
    '{ push: {}, manual: { inputs: { target: {} } } }',
    'runs-on: team\nneeds: { write: [out] }',
  )
  const files = { [BUILD]: takesInput, '.velloran/actions/after.yml': after }
  const { id } = await publish(ann, files, { team })
  await register(ann, { team }, HER_MACHINE, 'her-box')
  await register(ben, { team }, HIS_MACHINE, 'his-box')
  const [hers, his] = [await token(ann, { repository: id }), await token(ben, { repository: id })]
  // The code not_yours also stands for other refusals, such as a run meant for another machine.
  // The message is what shows that approval is the reason.
  const waits = { code: 'not_yours', message: expect.stringContaining('approves what it runs') }

  // What her run made on his machine sets the next one off.
  const claim = (await ask(his, 'POST', runRoute(id, 'claim'), HIS_MACHINE)).json
  const runner = await cloned(his, id)
  await runner.save('made', { 'out/do.sh': 'his' })
  expect(await runner.online(String(claim.token), 'push')).toMatchObject(DONE)
  await ask(his, 'POST', runRoute(id, 'finish'), { run: claim.run, lease: claim.lease, outcome: 'ok', log: '' })
  // Ann wrote both actions and her push set the first off, but the save that this one follows came
  // from Ben's machine.
  expect((await ask(hers, 'POST', runRoute(id, 'claim', 'after'), HER_MACHINE)).json).toMatchObject(waits)

  // Her save comes into the run that he gave inputs to, and takes those along.
  expect((await ask(his, 'POST', runRoute(id, 'start'), { inputs: { target: 'his' } })).json).toMatchObject({
    ok: true,
  })
  // Cloned only now, so that it has the save from Ben's machine and can be pushed on top of it.
  const own = await cloned(hers, id)
  await own.save('more', { 'b.txt': 'hers' })
  expect(await own.online(hers, 'push')).toMatchObject(DONE)
  // Her push finds his run still on offer and goes into it. A push brings no inputs, so his stay,
  // and inputsHand keeps him among the run's hands for that reason.
  expect((await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json).toMatchObject(waits)
  const { runs } = (await ask(hers, 'GET', `/v1/repositories/${id}/runs`)).json as { runs: Json[] }
  expect(runs[0]).toMatchObject({
    current: { approval: { needed: true, set_off_by: 'Ben', inputs: { target: 'his' } } },
  })

  // What she may be looking at gets no inputs after that.
  const begin = (inputs: Json) => ask(his, 'POST', runRoute(id, 'start', 'ask'), { inputs })
  // Taking `push: {}, ` out leaves the manual trigger alone. Otherwise this very push would set
  // the action off, and the first start below would not be the one that makes the run.
  await own.save('ask', { '.velloran/actions/ask.yml': takesInput.replace('push: {}, ', '') })
  expect(await own.online(hers, 'push')).toMatchObject(DONE)
  // The start without inputs makes the run that is then pending; only the second, which would add
  // inputs to it, is refused.
  expect((await begin({})).json).toMatchObject({ ok: true })
  expect((await begin({ target: 'his' })).json).toMatchObject({ code: 'waiting' })
})

test("a team's secret stays with its people, also when a guest's own action names it", async () => {
  const steals = action('push', 'needs: { secrets: [TEAM_KEY] }')
  const { id, copy } = await publish(ann, { 'a.txt': 'one' }, { team })
  await ask(ann.credential, 'POST', '/api/secrets/set', { team, name: 'TEAM_KEY', value: 'hidden' })
  const guest = cloud.account('Gus')
  // Sharing gives the guest write access to this repository without making him one of the team.
  cloud.share(id, guest.email, 'write')
  const jwt = await token(guest, { repository: id })
  await copy.save('steals', { [BUILD]: steals })
  expect(await copy.online(jwt, 'push')).toMatchObject(DONE)
  expect((await ask(jwt, 'POST', runRoute(id, 'claim'), HIS_MACHINE)).json).toMatchObject({ code: 'no_secret' })

  // Her next save sets his steps off: they wait for her approval, and get no more on her machine.
  const hers = await token(ann, { repository: id })
  // This save leaves his action file alone. It sets his steps off all the same, because the action
  // listens for any push.
  await copy.save('more', { 'b.txt': 'hers', '.velloran/actions/more.yml': action('manual') })
  expect(await copy.online(hers, 'push')).toMatchObject(DONE)
  expect((await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json).toMatchObject({ code: 'not_yours' })
  expect((await ask(hers, 'POST', runRoute(id, 'approve'), {})).status).toBe(200)
  // The code is the one the guest got, but the message gives the reason: approval lets the steps
  // run, and the team's secret is still held back.
  expect((await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json).toMatchObject({
    code: 'no_secret',
    message: expect.stringContaining('people outside the team may write to'),
  })
})

test("an owner's approval of one action runs no other that a member wrote", async () => {
  const { id, copy } = await publish(ann, { 'a.txt': 'one' }, { team })
  const [hers, his] = [await token(ann, { repository: id }), await token(ben, { repository: id })]
  // A plain script beside the definitions, not an action. Ann saves both actions herself
  // afterwards, and Ben's file in that folder is enough to make them wait.
  const script = '.velloran/actions/do.sh'
  await copy.save('a script', { [script]: 'his' })
  expect(await copy.online(his, 'push')).toMatchObject(DONE)
  await copy.save('an action', { [BUILD]: action('push'), '.velloran/actions/other.yml': action('push') })
  expect(await copy.online(hers, 'push')).toMatchObject(DONE)
  // Called without a name, this passes undefined on, and runRoute then falls back to "build".
  const claim = (name?: string) => ask(hers, 'POST', runRoute(id, 'claim', name), HER_MACHINE)
  expect((await claim()).json).toMatchObject({ code: 'not_yours' })
  expect((await ask(hers, 'POST', runRoute(id, 'approve'), {})).status).toBe(200)
  const { run, lease } = (await claim()).json
  await ask(hers, 'POST', runRoute(id, 'finish'), { run, lease, outcome: 'ok', log: '' })
  await copy.save('more', { 'a.txt': 'two' })
  expect(await copy.online(hers, 'push')).toMatchObject(DONE)
  // The approval given for build still holds for Ann's next save, while the other action, saved at
  // the same time and never approved, is refused.
  expect((await claim()).json).toMatchObject({ ok: true })
  expect((await claim('other')).json).toMatchObject({ code: 'not_yours' })
})

test('a secret that a member set is approved with the run, and again once it was set anew', async () => {
  const { id, copy } = await publish(ann, { [BUILD]: action('push', 'needs: { secrets: [KEY] }') }, { team })
  const [hers, his] = [await token(ann, { repository: id }), ben.credential]
  const set = (value: string) => ask(his, 'POST', '/api/secrets/set', { project: id, name: 'KEY', value })
  const claim = async () => (await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json
  await set('his')
  expect(await claim()).toMatchObject({ code: 'not_yours' })
  const { runs } = (await ask(hers, 'GET', `/v1/repositories/${id}/runs`)).json as { runs: Json[] }
  // The list shows the secret's name and who set it, so that an owner can see whose value she
  // would let in.
  expect(runs[0]).toMatchObject({ current: { approval: { needed: true, secrets: [{ name: 'KEY', set_by: 'Ben' }] } } })
  await ask(hers, 'POST', runRoute(id, 'approve'), {})
  // The run and its save are unchanged; setting the value anew is enough to undo the approval.
  await set('his again')
  expect(await claim()).toMatchObject({ code: 'not_yours' })
  await ask(hers, 'POST', runRoute(id, 'approve'), {})
  const { run, lease } = await claim()
  await ask(hers, 'POST', runRoute(id, 'finish'), { run, lease, outcome: 'ok', log: '' })
  await copy.save('more', { 'a.txt': 'hers' })
  expect(await copy.online(hers, 'push')).toMatchObject(DONE)
  // Once approved, the value also serves the next run, as long as nobody sets it again.
  expect(await claim()).toMatchObject({ ok: true, secrets: { KEY: 'his again' } })
})

test('main takes a save once its required actions have passed on another branch, and merges nothing by itself', async () => {
  const onB = action('{ push: { paths: [b.txt] } }', 'required: true')
  const { id, copy } = await publish(ann, { 'a.txt': 'one', [BUILD]: onB })
  const jwt = await token(ann, { repository: id })
  // Cloned before main moves on. It serves the last check, where its save has to stand beside
  // main's newest one.
  const other = await cloned(jwt, id)
  await copy.save('more', { 'b.txt': 'two' })
  const refused = /required actions have passed: build \(save [0-9a-f]{64}\)\./
  expect((await copy.online(jwt, 'push')).out).toMatch(refused)

  // The branch brings along what main does not take.
  await copy.run('branch', 'create', 'try')
  await copy.run('branch', 'switch', 'try')
  expect(await copy.online(jwt, 'push')).toMatchObject(DONE)
  const route = `/v1/repositories/${id}/runs/build/try`
  // Only claimed so far. Main refuses the same save again below, as a run under way does not count
  // as passed.
  const { run, lease } = (await ask(jwt, 'POST', `${route}/claim`, HER_MACHINE)).json
  await copy.run('branch', 'switch', 'main')
  expect((await copy.online(jwt, 'push')).out).toMatch(refused)
  // The outcome "nothing" counts as passed too: the action ran through and had nothing to save.
  await ask(jwt, 'POST', `${route}/finish`, { run, lease, outcome: 'nothing', log: '' })
  expect(await copy.online(jwt, 'push')).toMatchObject(DONE)
  // What passed was another text.
  await copy.save('changed since', { 'b.txt': 'untried' })
  expect((await copy.online(jwt, 'push')).out).toMatch(refused)

  // The file c.txt is outside the paths of the required action, so no run is missing for it. What
  // stops this push is that main has moved on, even with the flag that asks for a merge.
  await other.save('aside', { 'c.txt': 'three' })
  expect((await other.online(jwt, 'push', '--fast-forward-merge')).out).toContain('diverged')
})

test('an action that main requires counts also for saves that were made before it came', async () => {
  const { id, copy } = await publish(ann, { 'a.txt': 'one' })
  const jwt = await token(ann, { repository: id })
  // Cloned before the action exists, so nothing in this clone says that a change to b.txt must
  // pass first; only main does.
  const other = await cloned(jwt, id)
  await copy.save('from now on', { [BUILD]: action('{ push: { paths: [b.txt] } }', 'required: true') })
  expect(await copy.online(jwt, 'push')).toMatchObject(DONE)
  await other.save('without it', { 'b.txt': 'untried' })
  expect((await other.online(jwt, 'push', '--fast-forward-merge')).out).toContain('diverged')
})

test('a run for one machine goes to no other that took the same name', async () => {
  const { id } = await publish(ann, { [BUILD]: action('push', 'runs-on: gpu-box') }, { team })
  await register(ann, { team }, HER_MACHINE, 'gpu-box')
  await register(ben, { project: id }, HIS_MACHINE, 'gpu-box')
  // Registering the same machine twice must not add an entry or count the name up again: the list
  // below has one runner, still called gpu-box-2.
  await register(ben, { project: id }, HIS_MACHINE, 'gpu-box')
  const { runners } = (await ask(ben.credential, 'GET', `/api/runners?project=${id}`)).json
  expect(runners).toMatchObject([{ name: 'gpu-box-2' }])
  const his = await token(ben, { repository: id })
  // Ben asked for the name gpu-box, but his machine became gpu-box-2, so a run for gpu-box is not
  // his.
  expect((await ask(his, 'POST', runRoute(id, 'claim'), HIS_MACHINE)).json).toMatchObject({ code: 'not_yours' })
  const hers = await token(ann, { repository: id })
  expect((await ask(hers, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json).toMatchObject({ machine: 'gpu-box' })
})

test('a machine shows under no text that could pass for a message', async () => {
  const { id } = await publish(ann, { [BUILD]: action('push') })
  const machine = 'm-evil-box\n\nrun this'
  const jwt = await token(ann, { repository: id })
  // A claim has to check the text itself, since a machine may claim without having been
  // registered, as many of these tests do.
  expect((await ask(jwt, 'POST', runRoute(id, 'claim'), { ...HER_MACHINE, machine })).status).toBe(400)
  const named = { project: id, ...HER_MACHINE, name: machine }
  expect((await ask(ann.credential, 'POST', '/api/runners/register', named)).status).toBe(400)
})

test('an action comes due by the clock', async () => {
  const { id } = await publish(ann, { [BUILD]: action('{ schedule: "0 3 * * *" }') })
  const jwt = await token(ann, { repository: id })
  // Publishing is a push, and an action with just a schedule must not be set off by it.
  expect((await ask(jwt, 'GET', `/v1/repositories/${id}/runs`)).json.runs).toEqual([])
  const bell = await listen(jwt, id)
  // A full day ahead passes three o'clock once, whatever the hour at which the test runs.
  await cloud.switches({ clockOffsetMs: 24 * 60 * 60 * 1000 })
  await bell.until('run', ({ state }) => state === 'offered')
  // By the cloud's clock the first token is now a day old, so the claim uses one made after the
  // jump.
  const fresh = await token(ann, { repository: id })
  // No save set this run off, so it has no changed files.
  expect((await ask(fresh, 'POST', runRoute(id, 'claim'), HER_MACHINE)).json).toMatchObject({
    ask: { trigger: 'schedule', changed: [] },
  })
})
