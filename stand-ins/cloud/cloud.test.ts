/*
 * Drives a running cloud from outside, over HTTP, notification sockets and copies of the engine,
 * and checks what it keeps, refuses and tells. One cloud and two accounts serve all the tests; the
 * projects, teams and further accounts that a test needs it makes itself. A typical path publishes
 * a project, gets a token for it, and then asks with the account's credential or with that token,
 * since the two open different routes. Some tests kill the cloud and must start it again, for
 * those after them use the same one.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, expect, test } from 'vitest'
import { startCloud } from '../../test/support/cloud.ts'
import { cloudClient, DONE, type Json } from '../../test/support/cloud-client.ts'
import { engineCopy } from '../../test/support/engine.ts'
import { branchByName, keepBranch } from '../store/branches.ts'
import { closeStore, openStore } from '../store/database.ts'
import { keepRows, readRows } from '../store/file-lists.ts'
import { makeSave, needSave } from '../store/saves.ts'

/**
 * Started once for the whole file, so what one test publishes stays in the same database as the
 * next one's projects. Assertions on lists should therefore look for their own entry and not count
 * on being alone.
 */
const cloud = await startCloud()
/**
 * Bound to this one cloud. `ask` takes a credential or a token first, or null for somebody who is
 * not signed in.
 */
const { ask, token, publish, cloned, listen } = cloudClient(cloud)
const ann = cloud.account('Ann')
const ben = cloud.account('Ben')

afterEach(() => cloud.clear())

test('what was published is there after a kill, at the same port', async () => {
  const { id, address } = await publish(ann, { 'a.txt': 'one', 'art/b.txt': 'two' }, { region: 'oc' })
  // Noted before the kill, to show that the cloud takes the same port again: addresses handed out
  // earlier contain it.
  const before = cloud.origin
  await cloud.kill()
  await cloud.start()
  expect(cloud.origin).toBe(before)
  const found = await ask(ann.credential, 'GET', `/r/${address}`)
  expect(found.json).toMatchObject({ ok: true, repository: id, slug: address, publicLink: false, manages: true })
  expect((await ask(ann.credential, 'GET', `/api/vault/role?repository=${id}`)).json).toMatchObject({
    role: 'write',
    region: 'oc',
  })
  // The routes above took the account's credential, but those under `/v1/repositories` want a
  // token. This one is minted after the restart, so minting has to work from what was kept as
  // well.
  const jwt = await token(ann, { repository: id })
  const branches = await ask(jwt, 'GET', `/v1/repositories/${id}/branches`)
  const [main] = branches.json.branches as Json[]
  expect(main).toMatchObject({ name: 'main', number: 1, deleted: false, stack: [] })
  // The tree is read at the branch's newest save. With an empty prefix it lists the top level, so
  // `art` stands for its content: its size 3 is the length of 'two' in `art/b.txt`. The match also
  // fixes the order, with the folder first.
  const tree = await ask(jwt, 'GET', `/v1/repositories/${id}/tree?signature=${main!.latest}&prefix=&page=0`)
  expect(tree.json).toMatchObject({
    header: { pages: 1 },
    nodes: [
      { path: 'art', size: 3, kind: 'dir' },
      { path: 'a.txt', size: 3, kind: 'file' },
    ],
  })
})

test('somebody who is not on a project has no role there, and on a deleted one nobody has', async () => {
  const { id, address } = await publish(ann, { 'a.txt': 'mine' })
  // A function and not a value, because the same question is put again after the deletion.
  const role = () => ask(ben.credential, 'GET', `/api/vault/role?repository=${id}`)
  // To a stranger the answer is still a success, with a null role. A 404 comes once the project is
  // deleted, so a client can tell the two apart.
  expect((await role()).json).toEqual({ ok: true, role: null, manages: false, may: expect.anything() })
  const jwt = await token(ann, { repository: '' })
  // Deleting wants the project's address repeated in `confirm`; another word there is refused with
  // 400.
  expect((await ask(jwt, 'POST', '/usage/forget', { repository: id, confirm: address })).status).toBe(200)
  expect((await role()).status).toBe(404)
})

test('nobody changes the link of a project that is closed to them', async () => {
  // Ben may write in the first project and has no share in the second, to which the first will
  // link.
  const [plans, keys] = [await publish(ann, { 'a.txt': 'a' }), await publish(ann, { 'k.txt': 'hers' })]
  cloud.share(plans.id, ben.email, 'write')
  expect(await plans.copy.online(await token(ann), 'link', 'add', 'keys', keys.id)).toMatchObject(DONE)
  // The link travels in a save like a file does, so it reaches the vault with this save and push.
  await plans.copy.save('linked', { 'a.txt': 'b' })
  expect(await plans.copy.online(await token(ann), 'push')).toMatchObject(DONE)
  const his = await cloned(await token(ben), plans.id)
  // An ordinary edit must still pass, although the project links to one that he cannot open: what
  // is refused below is a change of the links and not their presence.
  await his.save('an edit', { 'a.txt': 'his' })
  expect(await his.online(await token(ben), 'push')).toMatchObject(DONE)
  // Taking away a link to the closed project and adding a second one to it are both changes of
  // what he cannot see.
  for (const change of [
    ['remove', 'keys'],
    ['add', 'mine', keys.id],
  ]) {
    // A new clone for each change, so that the refused save of the first round is no part of the
    // second push.
    const copy = await cloned(await token(ben), plans.id)
    // His own engine would not add it.
    expect(await copy.online(await token(ann), 'link', ...change)).toMatchObject(DONE)
    // Pushed twice below: the second time the vault may already hold these saves, and the refusal
    // must not depend on their being new.
    await copy.save('other links', { 'a.txt': 'his again' })
    // The vault has his saves once it was asked.
    for (const _ of ['at first', 'once more'])
      expect((await copy.online(await token(ben), 'push')).out).toContain('closed to you')
  }
})

test('a credential and a token open nothing but their own', async () => {
  const { id, address } = await publish(ann, { 'a.txt': 'mine' })
  const other = await publish(ben, { 'a.txt': 'his' })
  // A valid token, but for Ben's own project. Used on Ann's, it shows that the project in the
  // token is compared with the one in the route.
  const ours = await token(ben, { repository: other.id })
  // The part after the last dot is the signature. Replacing just that leaves the claims intact, so
  // nothing but the check of the signature can refuse this token.
  const forged = ours.replace(/\.[^.]+$/, `.${Buffer.alloc(32).toString('base64url')}`)
  const refusals = await Promise.all([
    ask(ben.credential, 'POST', '/token/scoped', { repository: id }),
    ask(ben.credential, 'POST', '/token/scoped', { repository: [id] }),
    ask(ben.credential, 'GET', `/r/${address}`),
    ask(ben.credential, 'GET', `/api/vault/people?repository=${id}`),
    ask(ben.credential, 'GET', `/api/p/${id}/file?path=a.txt&rev=1`),
    ask(ben.credential, 'POST', '/api/projects/intent', { name: address, publicLink: false }),
    ask(ours, 'GET', `/v1/repositories/${id}/branches`),
    ask(ours, 'GET', `/v1/repositories?name=${address}`),
    ask(ours, 'GET', '/usage/mine'),
    ask(ours, 'GET', `/f/${address}/.vault/index.json`),
    ask(forged, 'GET', `/v1/repositories/${other.id}/branches`),
    ask(ben.credential, 'GET', `/v1/repositories/${other.id}/branches`),
  ])
  // By place: 403 for minting a token to a foreign project, 400 for a list where an id belongs,
  // and 404 three times where a private project must not even be confirmed. Then 409 for an
  // address in use, 404 twice for a foreign project asked with a token, and 403 for an account's
  // route asked with a project's token. The last three are 401: the private link, the forged
  // signature, and a credential where a token is wanted.
  expect(refusals.map(({ status }) => status)).toEqual([403, 400, 404, 404, 404, 409, 404, 404, 403, 401, 401, 401])
  // The same through the engine, whose clone has to fail too. The test asks for a failing exit
  // status and leaves the wording open.
  const theft = await engineCopy().online(ours, 'clone', `${cloud.env.VELLORAN_VAULT_URL}/${id}`, 'copy')
  expect(theft.status).not.toBe(0)
})

test('whoever only reads a public project learns nothing of its people and changes nothing', async () => {
  const { id, address } = await publish(ann, { 'a.txt': 'one' }, { publicLink: true })
  // Protected first, and with a person and a badge named, so that there is something to withhold:
  // Ben learns that the project is protected but gets empty lists.
  const protection = { repository: id, people: [ann.email], badges: ['owner'] }
  await ask(ann.credential, 'POST', '/api/vault/protect', protection)
  // `toEqual` and not `toMatchObject`: a further field that told more would fail the test.
  expect((await ask(ben.credential, 'GET', `/api/vault/protect?repository=${id}`)).json).toEqual({
    ok: true,
    protected: true,
    people: [],
    badges: [],
    you: false,
  })
  // Two tokens, because deleting goes through an account's token and the `/v1` routes through one
  // for the project. With the wrong kind a refusal would prove nothing about his rights.
  const account = await token(ben)
  const jwt = await token(ben, { repository: id })
  const refusals = await Promise.all([
    ask(ben.credential, 'GET', `/api/vault/people?repository=${id}`),
    ask(ben.credential, 'POST', '/api/vault/protect', { repository: id, off: true }),
    ask(ben.credential, 'POST', '/api/vault/access', { repositoryId: id, publicLink: false }),
    ask(ben.credential, 'POST', '/api/vault/rename', { repository: id, name: 'mine' }),
    ask(account, 'POST', '/usage/forget', { repository: id, confirm: address }),
    ask(jwt, 'POST', `/v1/repositories/${id}/tags`, { calls: [] }),
    ask(jwt, 'POST', `/v1/repositories/${id}/obliterate`, { paths: ['a.txt'] }),
    ask(jwt, 'DELETE', `/v1/repositories/${id}/branches/main`),
  ])
  // Here 403 where a private project gave 404 for the same question about its people: a public
  // project's existence is no secret. Comparing whole lists shows by its place which request went
  // through.
  expect(refusals.map(({ status }) => status)).toEqual(refusals.map(() => 403))
})

test('the addresses of those let into one project are told only to whoever manages it', async () => {
  const { id } = await publish(ann, { 'a.txt': 'one' })
  // Cy is a third person, so that Ben asks about somebody other than himself. Both get the same
  // right to write, and neither manages the project.
  for (const { email } of [ben, cloud.account('Cy')]) cloud.share(id, email, 'write')
  const told = async ({ credential }: typeof ann) => {
    const { people } = (await ask(credential, 'GET', `/api/vault/people?repository=${id}`)).json as {
      people: { name: string; email?: string }[]
    }
    return people.find(({ name }) => name === 'Cy')
  }
  // The owner gets the address and Ben gets the same entry without it: he may know who works on
  // the project, but not how to reach them.
  expect(await told(ann)).toMatchObject({ email: 'cy@example.com' })
  expect(await told(ben)).not.toHaveProperty('email')
})

test('a project that was taken down shows its files on no service', async () => {
  const { id, address } = await publish(ann, { 'a.txt': 'one' }, { publicLink: true })
  // Minted before the project is taken down, so that the last request shows that an older token is
  // no way around it.
  const jwt = await token(ann, { repository: id })
  await cloud.change('take-down', { project: address, sentence: 'taken down under our content policy' })
  const refusals = await Promise.all([
    ask(ann.credential, 'GET', `/r/${address}`),
    ask(ann.credential, 'POST', '/token/scoped', { repository: id }),
    ask(ann.credential, 'GET', `/api/p/${id}/file?path=a.txt&rev=1`),
    ask(ann.credential, 'GET', `/v1/projects/${id}/changed?from=0&to=1`),
    ask(null, 'GET', `/f/${address}/.vault/index.json`),
    ask(jwt, 'GET', `/v1/repositories/${id}/tags`),
  ])
  for (const { status, json } of refusals) {
    // The status is merged into the body so that one match covers both. The pattern wants the
    // error to end as the given sentence does, which shows that the reason is passed on to whoever
    // asks.
    expect({ status, ...json }).toMatchObject({
      status: 403,
      code: 'taken_down',
      error: expect.stringMatching(/policy$/),
    })
  }
})

test('a deleted project is gone for everybody, keeps its address, and comes back whole', async () => {
  const { id, address, copy } = await publish(ann, { 'a.txt': 'one' }, { publicLink: true })
  const account = await token(ann)
  const jwt = await token(ann, { repository: id })
  // Opened before the deletion, to see that a waiting socket is told. Another one opened
  // afterwards is told the same.
  const socket = await listen(jwt, id)
  // A wrong confirmation must leave the project alone; the next line deletes it and relies on its
  // still being there.
  expect((await ask(account, 'POST', '/usage/forget', { repository: id, confirm: 'another' })).status).toBe(400)
  const gone = await ask(account, 'POST', '/usage/forget', { repository: id, confirm: address })
  // `restore_until` is in seconds while `Date.now()` counts milliseconds, hence the division.
  expect(gone.json.restore_until).toBeGreaterThan(Date.now() / 1000)
  await socket.until('gone')
  await (await listen(jwt, id)).until('gone')
  // The refusal differs by route: the address says that the project was deleted, the token's route
  // answers 404, and minting a new token 403.
  expect((await ask(null, 'GET', `/r/${address}`)).json).toMatchObject({ code: 'deleted' })
  expect((await ask(jwt, 'GET', `/v1/repositories/${id}/tags`)).status).toBe(404)
  expect((await ask(ann.credential, 'POST', '/token/scoped', { repository: id })).status).toBe(403)
  expect((await ask(ann.credential, 'GET', '/api/me/shares')).text).not.toContain(id)
  // Even its owner cannot take the address for a new project meanwhile. Otherwise the restoring
  // below could find it in use.
  expect((await ask(ann.credential, 'POST', '/api/projects/intent', { name: address })).status).toBe(409)
  expect((await ask(account, 'POST', '/usage/restore', { repository: id })).json).toMatchObject({ ok: true })
  expect((await ask(ann.credential, 'GET', `/r/${address}`)).json).toMatchObject({ repository: id })
  // Restoring alone does not bring the public index back: it answers 404 until the push that
  // follows, although no new save was made for it.
  const link = async () => (await ask(null, 'GET', `/f/${address}/.vault/index.json`)).status
  expect(await link()).toBe(404)
  await copy.online(await token(ann, { repository: id }), 'push')
  expect(await link()).toBe(200)
})

test('a change of access makes older tokens stale, tells the sockets, and holds for pushes', async () => {
  cloud.team('Pair', `${ann.email}:owner`, `${ben.email}:editor`)
  const { teams } = (await ask(ann.credential, 'GET', '/api/teams')).json as { teams: Json[] }
  const team = teams.find(({ name }) => name === 'Pair')!
  const { id, copy: own } = await publish(ann, { 'a.txt': 'one' }, { team: team.id })
  // Both the token and the socket date from before the change, and they are what has to become
  // stale.
  const old = await token(ben, { repository: id })
  const socket = await listen(old, id)
  // Names Ann and no badge, so Ben is shut out of pushing to the protected branch although he is
  // an editor of the team.
  const protection = await ask(ann.credential, 'POST', '/api/vault/protect', {
    repository: id,
    people: [ann.email],
    badges: [],
  })
  expect(protection.json).toMatchObject({ protected: true, you: true })
  // The reason 'scope' says that access changed and a new token will do. When a sign-in was ended
  // the reason is 'access' instead.
  expect(await socket.until('reconnect')).toMatchObject({ reason: 'scope' })
  const stale = await ask(old, 'GET', `/v1/repositories/${id}/branches`)
  // A code of its own sets a stale token apart from a bad one, and a wait of 0 lets the client
  // mint another at once.
  expect(stale).toMatchObject({ status: 401, json: { code: 'token_stale', retry_after: 0 } })
  expect(stale.text).toContain('changed since this token was minted')

  // With the new token he can clone, so he still reads the project; his push to main is what the
  // protection stops. Ann's push afterwards shows that the branch is not closed to everybody.
  const fresh = await token(ben, { repository: id })
  const copy = await cloned(fresh, id)
  await copy.save('his', { 'b.txt': 'two' })
  expect((await copy.online(fresh, 'push')).out).toContain('main is protected on this project')
  await own.save('hers', { 'c.txt': 'three' })
  expect((await own.online(await token(ann, { repository: id }), 'push')).out).toContain('Pushed revision')
})

test('a lost computer gets nothing more of the cloud once its sign-in was ended from another one', async () => {
  const { id } = await publish(ann, { 'a.txt': 'one' })
  // Asking for the same name again gives a second credential of Ann's, which plays the lost
  // computer.
  const lost = cloud.account('Ann')
  const jwt = await token(lost, { repository: id })
  const socket = await listen(jwt, id)
  // Asked with the lost credential, because `current` marks the session of whoever asks. The
  // ending itself is then done with the other one.
  const { sessions } = (await ask(lost.credential, 'GET', '/api/auth/list-sessions')).json as { sessions: Json[] }
  const session = sessions.find(({ current }) => current)!
  expect(await ask(ann.credential, 'POST', '/api/auth/revoke-session', { id: session.id })).toMatchObject({
    status: 200,
  })
  // The token was minted before and is not refreshed, so ending a sign-in has to reach the tokens
  // that came from it.
  expect((await ask(jwt, 'GET', `/v1/repositories/${id}/branches`)).status).toBe(401)
  expect(await socket.until('reconnect')).toMatchObject({ reason: 'access' })
  // The counter-check: Ann's other sign-in goes on, so the session was ended and not the account.
  expect((await ask(await token(ann, { repository: id }), 'GET', `/v1/repositories/${id}/branches`)).status).toBe(200)
})

test('nobody does in a team what their badge there does not allow', async () => {
  const eve = cloud.account('Eve')
  const team = cloud.team('Rowers', `${ann.email}:owner`, `${ben.email}:editor`, `${eve.email}:reader`)
  // Returns just the refusal's code. One address can serve all three calls, since none of them is
  // granted.
  const place = async (who: typeof ann, more: Json = {}) =>
    (await ask(who.credential, 'POST', '/api/projects/intent', { name: 'rowed-000000000000', team, ...more })).json.code
  // Three different reasons: Sue is not in the team, Eve's badge only reads, and Ben may place
  // projects but not with a public link.
  expect([await place(cloud.account('Sue')), await place(eve), await place(ben, { publicLink: true })]).toEqual([
    'not_member',
    'badge_reads',
    'not_admin',
  ])
  // The key is the last part of the route and the value its body, so both settings of the team are
  // tried with Ben's credential.
  for (const [change, fields] of Object.entries({ rules: { swarm: 'off' }, members: { email: 'sue@example.com' } }))
    expect((await ask(ben.credential, 'POST', `/api/teams/${team}/${change}`, fields)).json.code).toBe('not_admin')
  // Holds a real action, so that starting it is refused for want of the right to write and not
  // because there is no such action.
  const { id } = await publish(ann, { '.velloran/actions/build.yml': 'on: manual\nsteps:\n  - run: make\n' }, { team })
  // A reader does get a token; it is the single routes that refuse. For `tidy` that is the test
  // for the role 'write' in `cleanups.ts`.
  const reads = await token(eve, { repository: id })
  for (const work of ['tidy', 'runs/build/default/start'])
    expect((await ask(reads, 'POST', `/v1/repositories/${id}/${work}`, {})).json).toMatchObject({ code: 'no_write' })
})

test('a project lands in no team that its maker was taken off meanwhile', async () => {
  const team = cloud.team('Planters', `${ann.email}:owner`, `${ben.email}:editor`)
  const address = 'planted-000000000000'
  // The intent is granted while Ben is still an editor, and it names the team in which the project
  // is to land.
  const intent = await ask(ben.credential, 'POST', '/api/projects/intent', { name: address, team })
  expect(intent.json).toMatchObject({ ok: true })
  // A null badge takes him off the team, between the intent and the making of the project.
  await cloud.change('badge', { team, email: ben.email, badge: null })
  const place = `${cloud.env.VELLORAN_VAULT_URL}/${address}`
  // Making the project succeeds all the same, with an id of 32 hex digits. What changes is where
  // it lands: Ann, who owns the team, does not see it, and Ben does.
  const made = await engineCopy().online(await token(ben), 'repository', 'create', place, '--id', 'ab'.repeat(16))
  expect(made).toMatchObject(DONE)
  expect((await ask(ann.credential, 'GET', '/api/me/shares')).text).not.toContain(address)
  expect((await ask(ben.credential, 'GET', '/api/me/shares')).text).toContain(address)
})

test('a push taken for later is merged when the cloud comes back from a kill', async () => {
  const { id, copy: own } = await publish(ann, { 'a.txt': 'one' })
  cloud.share(id, ben.email, 'write')
  const his = await token(ben, { repository: id })
  const copy = await cloned(his, id)
  // Both copies start from the same save. Ben's push lands first, which leaves Ann's behind and
  // makes a merge necessary.
  await copy.save('his', { 'b.txt': 'two' })
  expect(await copy.online(his, 'push')).toMatchObject(DONE)
  await own.save('hers', { 'c.txt': 'three' })
  // One push that is behind will be answered as taken and merged later. No delay is set, so in
  // this test the restart does the landing, and in the next one the `land` command.
  await cloud.switches({ pushes: { times: 1, whenBehind: 'later' }, landAfterMs: null })
  const { out: said } = await own.online(await token(ann, { repository: id }), 'push', '--fast-forward-merge')
  expect(said).toContain('Accepted: merged onto the branch behind this answer.')
  await cloud.kill()
  await cloud.start()
  const jwt = await token(ann, { repository: id })
  const history = await ask(jwt, 'GET', `/v1/repositories/${id}/history?limit=5`)
  const [newest] = history.json.items as Json[]
  // The push named the save that it had handed over. The newest save in the history has it as its
  // other parent, so it is the merge of that very push, and it carries her message.
  expect(said).toContain(newest!.parent_other)
  expect(newest!.commit_message).toBe('hers')
})

test('a push taken for later lands also where its file has become a folder meanwhile', async () => {
  const { id, copy: own } = await publish(ann, { 'a.txt': 'one' })
  const jwt = await token(ann, { repository: id })
  // Cloned before the next push, so that this copy is behind when it pushes its own save.
  const copy = await cloned(jwt, id)
  await own.save('first', { 'b.txt': 'two' })
  expect(await own.online(jwt, 'push')).toMatchObject(DONE)
  await cloud.switches({ pushes: { times: 1, whenBehind: 'later' }, landAfterMs: null })
  await copy.save('a file', { notes: 'a file', 'c.txt': 'three' })
  expect((await copy.online(jwt, 'push', '--fast-forward-merge')).out).toContain('Accepted')
  // While the push with a file called `notes` waits, the branch gets a folder of that name. The
  // merge therefore meets a conflict that was not there when it was accepted.
  await own.save('a folder', { 'notes/d.txt': 'four' })
  expect(await own.online(jwt, 'push')).toMatchObject(DONE)
  // Lands the waiting push now, so that the sync below is sure to come after it.
  await cloud.change('land', {})
  expect(await own.online(jwt, 'sync')).toMatchObject(DONE)
  // The folder keeps its name and the file moves aside under a longer one, while `c.txt` from the
  // same save arrives as usual. Neither side is lost, as the file's content in the next line
  // shows.
  expect(own.names()).toEqual(['a.txt', 'b.txt', 'c.txt', 'notes', 'notes~ann-anne'])
  expect(own.read('notes~ann-anne')).toBe('a file')
})

test('what was answered as taken is there after kills at any moment', async () => {
  const { id } = await publish(ann, { 'a.txt': 'one' })
  const jwt = await token(ann, { repository: id })
  const taken: string[] = []
  for (let kills = 0; kills < 6; kills++) {
    const write = async (word: string) => {
      // The word is also the `op`, and it differs for each write, so that none is taken for a
      // repetition of another and answered from what was kept.
      const calls = [{ op: word, paths: ['a.txt'], add: [word], remove: [] }]
      const answer = await ask(jwt, 'POST', `/v1/repositories/${id}/tags`, { calls })
      // Noted once the answer has arrived. That answer is the promise which the cloud must keep
      // through the kill.
      if (answer.status === 200) taken.push(word)
    }
    const before = taken.length
    // All 200 are sent without waiting for one another. The kill breaks those still open, and such
    // failures are expected, hence the empty catch.
    const writes = Array.from({ length: 200 }, (_, place) => write(`word ${kills} ${place}`).catch(() => {}))
    // Waits for 0 answers in the first round, 20 in the second and 100 in the sixth, so that the
    // kills strike at different depths of the work.
    while (taken.length < before + kills * 20) await wait(1)
    await cloud.kill()
    // Lets the broken requests settle before the restart, so that none of them reaches the new
    // process or adds to `taken` during the next round.
    await Promise.all(writes)
    await cloud.start()
  }
  const { files } = (await ask(jwt, 'GET', `/v1/repositories/${id}/tags`)).json as { files: { tags: string[] }[] }
  // Without this the test could pass with nothing taken, as an empty list is contained in any
  // other.
  expect(taken.length).toBeGreaterThan(0)
  // More tags than were noted are allowed: a write may have been stored although the kill cut off
  // its answer.
  expect(files[0]!.tags).toEqual(expect.arrayContaining(taken))
})

test('a tag call counts once, follows the file, and brings every copy up to date', async () => {
  const { id } = await publish(ann, { 'a.txt': 'one', 'art/b.txt': 'two' })
  const jwt = await token(ann, { repository: id })
  const socket = await listen(jwt, id)
  const tags = `/v1/repositories/${id}/tags`
  // A file, a folder and a path that does not exist, with a tag that still has to be put in order.
  const call = { op: 'one', paths: ['a.txt', 'art', 'nowhere'], add: [' Draft  one'], remove: [] }
  const first = await ask(jwt, 'POST', tags, { calls: [call] })
  const [answer] = first.json.answers as Json[]
  // The unknown path is reported and does not spoil the call: two of three were changed, in one
  // step of the version.
  expect(answer).toMatchObject({ ok: true, changed: 2, missing: ['nowhere'], version: 1 })
  // Sent again with the same `op`, the call gives the same answer, its version still 1, so nothing
  // was counted twice.
  expect((await ask(jwt, 'POST', tags, { calls: [call] })).json.answers).toEqual([answer])
  expect((await ask(jwt, 'POST', tags, { calls: [null] })).status).toBe(400)
  // `prev` and `seq` let a listener see whether it missed a step: with 0 known, a frame from 0 to
  // 1 follows on directly.
  expect(await socket.until('tags')).toMatchObject({ prev: 0, seq: 1 })

  const whole = await ask(jwt, 'GET', tags)
  // ' Draft  one' comes back as 'draft one': trimmed, in small letters, and with one blank inside.
  expect(whole.json).toMatchObject({
    version: 1,
    files: [{ path: 'a.txt', tags: ['draft one'] }],
    folders: [{ path: 'art' }],
  })
  // Changes are keyed by the file and not by its path, which is how a tag can follow a file. A
  // folder goes by its path.
  const changes = await ask(jwt, 'GET', `${tags}?since=0`)
  expect(changes.json).toMatchObject({
    since: 0,
    version: 1,
    changes: [
      [expect.stringMatching(/^file\//), {}],
      ['folder/art', {}],
    ],
  })
  // The tag of the whole list is also good for a question from version 1, because nothing has
  // changed since, and so no body is sent.
  const again = await fetch(`${cloud.origin}${tags}?since=1`, {
    headers: { authorization: `Bearer ${jwt}`, 'if-none-match': whole.headers.get('etag')! },
  })
  expect(again.status).toBe(304)
})

test('a board takes an entry once, finds its thread by every name, and stays closed to visitors', async () => {
  // A visitor belongs to the team and yet gets no token for its board, as the last line checks.
  const team = cloud.team('Board', `${ann.email}:owner`, `${ben.email}:visitor`)
  const { id } = await publish(ann, { 'art/b.txt': 'two' }, { team })
  const jwt = await token(ann, { team })
  const board = `/v1/teams/${team}/board`
  const agent = { client: 'coder', session: 's1', name: 'amber-otter-3f2' }
  // Addresses the thread by project and path. The question below finds the same thread by level
  // and key instead, and `tk` shows that it is the same.
  const call = { op: 'one', on: { project: id, path: 'art' }, text: 'hello', at: 1234, by: 'agent', agent }
  const first = (await ask(jwt, 'POST', board, { calls: [call] })).json.answers as Json[]
  expect(first).toMatchObject([{ ok: true, number: 1, thread: { level: 'folder', label: 'art' } }])
  // Unlike a repeated tag call, a repeated entry says of itself that it was replayed. The rest of
  // the answer is equal, number included.
  expect((await ask(jwt, 'POST', board, { calls: [call] })).json.answers).toEqual([{ ...first[0], replayed: true }])
  const thread = await ask(jwt, 'GET', `${board}?level=folder&key=${id}:art`)
  expect(thread.json).toMatchObject({
    thread: { tk: (first[0]!.thread as Json).tk },
    entries: [{ id: first[0]!.id, at: 1234, text: 'hello', author: { kind: 'agent', name: agent.name, of: 'Ann' } }],
    more: false,
  })
  expect((await ask(jwt, 'GET', `${board}?since=0`)).json).toMatchObject({
    version: 1,
    entries: [{ entry: { seq: 1 } }],
  })
  // A version far ahead of the board's is no error: the answer is empty and tells the true
  // version, from which the asker can go on.
  expect((await ask(jwt, 'GET', `${board}?since=999999999999999`)).json).toMatchObject({ version: 1, entries: [] })
  expect((await ask(ben.credential, 'POST', '/token/scoped', { team })).status).toBe(403)
})

test('a signed address serves ranges to whoever holds it, until the access changes', async () => {
  const { id } = await publish(ann, { 'a.txt': 'hello' })
  const signed = await ask(ann.credential, 'GET', `/api/p/${id}/file?path=a.txt&rev=1`)
  expect(signed.status).toBe(302)
  // The location has no origin, so it is put behind the cloud's own before it is fetched.
  const address = signed.headers.get('location')!
  const part = await fetch(cloud.origin + address, { headers: { range: 'bytes=1-2' } })
  // Both ends of a range count: bytes 1 to 2 of 'hello' are 'el', out of 5.
  expect([part.status, part.headers.get('content-range'), await part.text()]).toEqual([206, 'bytes 1-2/5', 'el'])
  // The signature covers the path, so the address cannot be bent to another file.
  expect((await ask(null, 'GET', address.replace('a.txt', 'b.txt'))).status).toBe(403)
  // The project is being opened to more people here, and still the older address ends: any change
  // of access does it, not just a narrowing.
  await ask(ann.credential, 'POST', '/api/vault/access', { repositoryId: id, publicLink: true })
  expect((await ask(null, 'GET', address)).status).toBe(403)
})

test('a file of any size is served from its offsets, and none is kept for it', async () => {
  const { id } = await publish(ann, { 'film.mp4': 'small' })
  // The stored file has five bytes; the switch has the cloud answer as if it had 2 ** 33.
  await cloud.switches({ madeFiles: [{ path: 'film.mp4', size: 2 ** 33 }] })
  const signed = await ask(ann.credential, 'GET', `/api/p/${id}/file?path=film.mp4&rev=1`)
  const address = cloud.origin + signed.headers.get('location')
  // Starts beyond 2 ** 32, where arithmetic in 32 bits would wrap around and serve bytes from the
  // beginning.
  const part = await fetch(address, { headers: { range: `bytes=${2 ** 32 + 2}-${2 ** 32 + 7}` } })
  expect([part.status, part.headers.get('content-range')]).toEqual([206, 'bytes 4294967298-4294967303/8589934592'])
  // Six bytes, since the range goes from +2 to +7 with both ends counted. They depend on the
  // offset alone, as no such file was ever published.
  expect(Buffer.from(await part.arrayBuffer()).toString('hex')).toBe('004001000040')
})

test('a public link is read without an account, listed folder by folder when it is big, and taken as an archive', async () => {
  const { address } = await publish(ann, { 'a.txt': 'one', 'art/b.txt': 'two!' }, { publicLink: true })
  // In capitals on purpose: a link is found in any case, while the answer tells the address as it
  // was published.
  const files = `/f/${address.toUpperCase()}/.vault`
  const whole = await ask(null, 'GET', `${files}/index.json`)
  // The 7 bytes are 3 of 'one' and 4 of 'two!'.
  expect(whole.json).toMatchObject({
    ok: true,
    slug: address,
    version: 1,
    bytes: 7,
    files: [{ path: 'a.txt', size: 3 }, { path: 'art/b.txt' }],
  })
  const all = Buffer.from(await (await fetch(`${cloud.origin}${files}/all.tar`)).arrayBuffer())
  // Listed by the system's own `tar`, which would fail on a malformed archive. The folder has no
  // entry of its own.
  expect(execFileSync('tar', ['-t'], { input: all, encoding: 'utf8' })).toBe('a.txt\nart/b.txt\n')
  // One file is the most that a listing may now hold, so the two files at once are refused with
  // 413. Asked folder by folder, each answer stays within the limit.
  await cloud.switches({ listingMost: 1 })
  expect((await ask(null, 'GET', `${files}/index.json`)).status).toBe(413)
  expect((await ask(null, 'GET', `${files}/index.json?depth=1`)).json).toMatchObject({
    folders: [{ path: 'art', size: 4 }],
  })
  expect((await ask(null, 'GET', `${files}/index.json?prefix=art`)).json).toMatchObject({
    files: [{ path: 'art/b.txt' }],
  })

  const { url, total } = (await ask(null, 'GET', `${files}/zip.json`)).json as { url: string; total: number }
  const archive = await fetch(url)
  // The size is announced before the archive is fetched, so it must be exact: a client may show
  // progress by it.
  expect((await archive.arrayBuffer()).byteLength).toBe(total)
  // A broken download can go on from byte 10 if the archive is still the same. The last byte is
  // `total - 1`, as counting starts at 0.
  const rest = await fetch(url, { headers: { range: 'bytes=10-', 'if-range': archive.headers.get('etag')! } })
  expect([rest.status, rest.headers.get('content-range')]).toEqual([206, `bytes 10-${total - 1}/${total}`])
  // With another tag the whole archive comes with 200, so that nobody joins pieces of two
  // different ones.
  const changed = await fetch(url, { headers: { range: 'bytes=10-', 'if-range': '"other"' } })
  expect(changed.status).toBe(200)
})

test('an archive has an end, also of a save that tells wrong sizes', async () => {
  const { id, address } = await publish(ann, { 'a.txt': 'one' }, { publicLink: true })
  const jwt = await token(ann, { repository: id })
  // Works on the clone's store directly, since a save with wrong sizes is not what the engine
  // would make of real files.
  const store = openStore(join((await cloned(jwt, id)).root, '.quarn/store.db'))
  const main = branchByName(store, 'main')!
  const rows = readRows(store, needSave(store, main.latest!).files)
  // Replaces the size alone; name, hash and file id stay, so the content is still found. 9e15 lies
  // just below 2 ** 53 and is therefore still an exact integer.
  const files = keepRows(
    store,
    rows.map(([name, hash, , fileId]) => [name, hash, 9e15, fileId!]),
  )
  const made = makeSave(store, { parents: [main.latest!], branch: main.id, files, links: [], metadata: [] })
  // A save by itself is on no branch, so main is moved to it for the push to take it along.
  keepBranch(store, { ...main, latest: made.id })
  // The store lies in `.quarn/store.db`, so two steps up from the file is the root of the copy.
  const forged = engineCopy(join(store.file, '../..'))
  // Closed before the engine opens the same file for the push.
  closeStore(store)
  expect(await forged.online(jwt, 'push')).toMatchObject(DONE)
  const all = await fetch(`${cloud.origin}/f/${address}/.vault/all.tar?at=${made.id}`)
  // A tar of the real three bytes: 512 for the header, 512 for the content with its padding, and
  // two blocks of 512 as the end. Going by the told size it would not end in any useful time.
  expect((await all.arrayBuffer()).byteLength).toBe(2048)
})

test('a browser shows a public link, whatever its files are called, and says of a private one that it is private', async () => {
  const script = '<script>alert(1)</script>'
  // Names and contents that a careless page would trip over: `constructor` exists on every plain
  // object, one name is markup, one has a blank, and two files could carry scripts of their own.
  const files = {
    constructor: '',
    [`${script}.txt`]: 'one',
    'a b/page.html': script,
    'a.svg': script,
    '.velloran/actions/a.yml': '',
  }
  const open = await publish(ann, files, { publicLink: true })
  const page = await ask(null, 'GET', `/s/${open.address}`)
  expect(page.status).toBe(200)
  // Five files were published and four are counted, because the one under `.velloran` is left out.
  // Its name must not show up either.
  expect(page.text).toMatch(/4 files, as of 20\d\d-\d\d-\d\d \d\d:\d\d, save 1/)
  expect(page.text).toContain('&lt;script&gt;alert(1)')
  expect(page.text).not.toContain('<script>')
  expect(page.text).not.toContain('a.yml')
  // Nothing that somebody shared runs as a page of the cloud's.
  for (const [path, type] of [
    ['a%20b/page.html', 'text/plain; charset=utf-8'],
    ['a.svg', 'image/svg+xml'],
  ]) {
    expect(page.text).toContain(`href="/s/${open.address}/${path}"`)
    // HTML is served as plain text, so a browser shows its source. An SVG keeps its type to remain
    // a picture, and the policy with `sandbox` keeps scripts in it from running.
    const { headers } = await fetch(`${cloud.origin}/s/${open.address}/${path}`)
    expect([headers.get('content-type'), headers.get('x-content-type-options')]).toEqual([type, 'nosniff'])
    expect(headers.get('content-security-policy')).toMatch(/^default-src 'none'.*; sandbox$/)
  }
  const closed = await publish(ann, { 'a.txt': 'one' })
  const refusal = await ask(null, 'GET', `/s/${closed.address}`)
  expect(refusal.text).toContain('This link is private: sign in')
  expect(refusal.text).toContain(`quarn clone ${cloud.origin}/s/${closed.address}`)
  // The blank at the end of the expected text leaves room for an argument, which the test does not
  // fix.
  expect(refusal.text).toContain(`node bin/cloud invite ${closed.address} `)
  // The index says the same to programs, as a status and a code instead of a page.
  const index = await ask(null, 'GET', `/f/${closed.address}/.vault/index.json`)
  expect(index).toMatchObject({ status: 401, json: { code: 'private' } })
})

test('erased content leaves every save and cannot be read any more', async () => {
  const { id } = await publish(ann, { 'a.txt': 'secret', 'b.txt': 'plain' })
  const jwt = await token(ann, { repository: id })
  // This only writes the job down and answers with its id; no content has been touched yet.
  const { run } = (await ask(jwt, 'POST', `/v1/repositories/${id}/obliterate`, { paths: ['a.txt'] })).json
  // Reading the run is what does the erasing, at the first question. Without this request the file
  // would still be there for the check below.
  const done = await ask(jwt, 'GET', `/v1/repositories/${id}/tidy/${run}`)
  expect(done.json).toMatchObject({
    status: 'complete',
    report: { found: [{ hash: expect.any(String) }], purged: true },
  })
  // An address for the path is still signed, but the content behind it is gone, which is why the
  // 404 comes at the second request.
  const signed = await ask(ann.credential, 'GET', `/api/p/${id}/file?path=a.txt&rev=1`)
  expect((await ask(null, 'GET', signed.headers.get('location')!)).status).toBe(404)
})

test('nobody has a body read before the cloud knows them, and no web page reaches it by a name of its own', async () => {
  const { id } = await publish(ann, { 'a.txt': 'one' })
  // Uses Node's own `request`, because the answer has to be seen while the announced body is still
  // outstanding.
  const status = async (route: string, bearer: string, headers: Record<string, string>) => {
    const asked = request(`${cloud.origin}${route}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${bearer}`, ...headers },
    })
    // Nothing of the body is ever sent.
    asked.flushHeaders()
    // Node holds the headers back until a body is written or the request ended, so without the
    // flush above this would wait for ever. The request is destroyed afterwards because it is
    // never ended.
    const [answer] = (await once(asked, 'response')) as [IncomingMessage]
    asked.destroy()
    return answer.statusCode
  }
  // Announces 255 MiB of which not a byte follows. If the cloud read the body first, these
  // questions would get no answer.
  const large = { 'content-length': String(255 * 1024 * 1024) }
  // The order of the checks shows in the status: an unknown bearer gets 401 and an unknown route
  // 404, whatever the size. To somebody it knows, the cloud says 413.
  expect(await status(`/v1/repositories/${id}/tags`, 'nobody', large)).toBe(401)
  expect(await status('/nowhere', 'nobody', large)).toBe(404)
  expect(await status('/token/scoped', ann.credential, large)).toBe(413)
  const frame = Buffer.concat([Buffer.from([2, 0, 0, 0, 0, 0, 0, 16]), Buffer.from('{}')])
  // Sent without any token. What comes back is a worded refusal of the content, so a malformed
  // transfer does not end in a broken connection.
  const learn = await fetch(`${cloud.origin}/v1/engine/learn`, { method: 'POST', body: frame })
  expect(await learn.text()).toContain('this is no transfer of saves')
  // The credential is good and still refused, because the request names a host that is not the
  // cloud's.
  expect(await status('/token/scoped', ann.credential, { host: 'page.example.com' })).toBe(421)
})

// Wrong types, missing values and unknown ids. The path '%E0%A4%A' ends in half an escape, on
// which `decodeURIComponent` throws.
test.each([
  ['POST', '/token/scoped', { repository: 7, also: 'x' }],
  ['POST', '/token/scoped', { team: { a: 1 } }],
  ['GET', '/r/%E0%A4%A', undefined],
  ['GET', '/r/-bad-', undefined],
  ['GET', '/api/p/nope/file?rev=-1', undefined],
  ['POST', '/api/vault/protect', { repository: null, people: 5 }],
  ['POST', '/api/accounts/resolve', { ids: [1, null] }],
  ['GET', '/v1/projects/x/changed?from=a&to=b', undefined],
  ['DELETE', '/nowhere', undefined],
])('%s %s with nonsense is answered, and the cloud goes on', async (method, route, body) => {
  const answer = await ask(ann.credential, method, route, body)
  // Which refusal it is stays open. What counts is that nonsense does not become a failure of the
  // cloud, and that the answer has the usual form with `ok`.
  expect(answer.status).toBeLessThan(500)
  expect(answer.json).toHaveProperty('ok')
  // A second question, without a credential, shows that the process survived the first.
  expect((await ask(null, 'GET', '/api/client/floor')).status).toBe(200)
})
