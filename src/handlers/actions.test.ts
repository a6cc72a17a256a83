/*
 * Drives the actions channels against a cloud started for the run, and checks when a person is
 * asked before commands are run or sent. The account, page and vault set up at the top are shared,
 * so asked questions, switches and the consent callback outlive a test unless it resets them.
 * Answers come by two ways: `agree` sets what the page says to starting, approving and switching,
 * while `setActionsConsent` installs the answer for pushes. The push tests publish a project,
 * change files, save, send, and compare the result with the questions shown.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3-multiple-ciphers'
import { expect, test, vi } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { member, startCloud } from '../../test/support/cloud.ts'
import { cloudClient } from '../../test/support/cloud-client.ts'
import { writeAt } from '../../test/support/folder-with.ts'
import { hostedProject } from '../../test/support/hosted-project.ts'
import { become } from '../../test/support/person.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { eventList } from '../base/event-list.ts'
import type { Question } from '../base/question.ts'
import { actionsChannels } from '../channels/actions.ts'
import { filesChannels } from '../channels/files.ts'
import { savingChannels } from '../channels/saving.ts'
import { setActionsConsent } from '../vault/actions/ask-before-push.ts'
import { runProjectOf } from '../vault/actions/runner-place.ts'
import { forgetHistory } from '../vault/engine/copy-memos.ts'
import { createBranch, lastPushOf, pushNow, saveNow, startVault, switchBranch } from '../vault/index.ts'
import { projectTeamOf } from '../vault/projects/hosted-project.ts'
import { changeProject } from '../vault/projects/projects-file.ts'
import { serviceRun } from '../vault/service/run-service.ts'
import { servicePush } from '../vault/service/service-push.ts'
import { followTick } from '../vault/watching/retry-pushes.ts'
import { actionsHandlers } from './actions.ts'
import { filesHandlers } from './files.ts'
import { savingHandlers } from './saving.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
become({ ...ann, env: { ...ann.env, VELLORAN_MIN_FREE_BYTES: '0' } })
startVault()

const page = askingPage()
page.has(actionsChannels, actionsHandlers(eventList<[never]>().on))
page.has(savingChannels, savingHandlers({ shell: {} } as never))
page.has(filesChannels, filesHandlers({ shell: {} } as never))
/**
 * A function instead of a boolean does its work while the question stands open, so a test can
 * change the cloud between the asking and the yes. The answer stays in force until the next
 * `agree`, also across tests.
 */
const agree = (yes: boolean | (() => Promise<boolean>)) => {
  page.says.yes = () => (typeof yes === 'boolean' ? yes : yes())
}
/**
 * Reads the latest question only; it throws if none was asked yet, so call it after a step that
 * asks.
 */
const shown = () => (page.asked.at(-1) as Question).detail

test('an action runs only when the person allows all that its save in the cloud does', async () => {
  const ben = cloud.account('Ben')
  const team = cloud.team('Builders', 'ann@example.com:owner', `${ben.email}:editor`)
  const inputs = 'on: { manual: { inputs: { a: } } }\n'
  const build = `${inputs}needs: { secrets: [KEY] }\nsteps:\n  - run: node first.mjs\n  - run: make later\n`
  const count = `${inputs}runs-on: team\nsteps: [{ run: wc }]\n`
  // `make` is followed by 60 line breaks, which puts 59 empty lines between it and `wipe`: a
  // question that showed only the top would hide the second command.
  const long = `on: { manual: {} }\nsteps:\n  - run: |\n      make${'\n'.repeat(60)}      wipe\n`
  const files = {
    '.velloran/actions/build.yml': build,
    '.velloran/actions/count.yml': count,
    '.velloran/actions/long.yml': long,
  }
  // These definitions are published at once, so the cloud holds `node first.mjs` while the save
  // below puts `ls` into the folder only.
  const { folder, id } = await hostedProject(cloud, ann, 'site', files, { team })
  expect(await page.ask('vault:action-save', tempFolder(), 'build', build)).toMatchObject({ ok: false })
  // What lies here is not what runs.
  expect(await page.ask('vault:action-save', folder, 'build', `${inputs}steps: [{ run: ls }]\n`)).toMatchObject({
    ok: true,
  })
  const start = (project = folder) => page.ask('vault:action-start', project, 'build', { inputs: { a: 1 } })
  // The no comes first on purpose: its question must show the published commands, not the local
  // `ls`, together with the input and the secret that the run would get.
  agree(false)
  expect(await start()).toEqual({ ok: false, error: 'Not run: you did not allow it.', code: 'not_confirmed' })
  expect(shown()).toMatch(/^node first\.mjs\nmake later\n\nIt is given a=1, the secret KEY\.\n/)
  // Counted after the first question; the refused starts that follow must leave this number as it
  // is, which shows that they fail before anybody is asked.
  const boxes = page.asked.length
  expect(await start(tempFolder())).toMatchObject({ ok: false, error: expect.stringContaining('not one of this') })
  expect(await page.ask('vault:action-start', folder, 'none', {})).toMatchObject({
    ok: false,
    error: /could not be read/,
  })
  // Nobody would see what comes after the first line.
  expect(await page.ask('vault:action-start', folder, 'long', {})).toMatchObject({ error: /too long to show here/ })
  expect(page.asked).toHaveLength(boxes)
  // While the question about `node first.mjs` is open, the local definition with `ls` is pushed.
  // The yes was given to the older text, so it must not start the newer one.
  agree(async () => {
    await saveNow(folder, 'another definition')
    expect(await pushNow(folder)).toMatchObject({ ok: true })
    return true
  })
  expect(await start()).toMatchObject({ ok: false, error: /another save came meanwhile/ })
  agree(true)
  expect(await start()).toMatchObject({ ok: true })
  // The push from inside the last question did reach the cloud, so the next question shows `ls`,
  // and the yes counts for that.
  expect(shown()).toMatch(/^ls\n/)
  // An array must match in length, too: the declined and the overtaken starts left no run behind,
  // only the last one did.
  expect(await page.ask('vault:runs', folder)).toMatchObject({ runs: [{ action: 'build' }] })

  // Also a run that somebody else set off goes on only when the person allows what it does.
  const { ask, token } = cloudClient(cloud)
  const his = await token(ben, { repository: id })
  const approve = () => page.ask('vault:action-approve', folder, 'count', {})
  expect(await approve()).toMatchObject({ ok: false, error: 'no run of count waits for approval' })
  // Ben starts the run with his own input, which makes it wait for approval. Ann's question must
  // then show `a=his`, a value that she never typed.
  await ask(his, 'POST', `/v1/repositories/${id}/runs/count/default/start`, { inputs: { a: 'his' } })
  agree(false)
  expect(await approve()).toMatchObject({ code: 'not_confirmed' })
  expect(shown()).toMatch(/^wc\n\nIt is given a=his\.\n/)
  agree(true)
  // The no before this left the run waiting, so it can still be approved.
  expect(await approve()).toMatchObject({ ok: true })
})

test('this computer runs a project’s actions once the person agreed, and until the page ends it', async () => {
  const { folder } = await hostedProject(cloud, ann, 'runs', { 'a.txt': 'a' })
  // Empties the shared list in place, so that the check below sees this test's question and no
  // earlier ones.
  page.asked.length = 0
  agree(false)
  // The name starts with a space and has 100 letters; the question is expected to show 63 of them
  // and no space. `on` is `unknown` so that values other than booleans can be sent as well.
  const turn = (on: unknown) => page.ask('vault:runner-switch', folder, on, { name: ` ${'n'.repeat(100)}` })
  expect(await turn(true)).toMatchObject({ ok: false, code: 'not_confirmed' })
  expect(page.asked).toMatchObject([
    { text: `Switch ${'n'.repeat(63)} on to run the project runs's actions?`, no: 'No' },
  ])
  agree(true)
  const on = await turn(true)
  expect(on).toMatchObject({ ok: true, here: true, listening: true })
  // What the handler answers goes to the page, and the running loop must not go along.
  expect(on).not.toHaveProperty('loop')
  expect(await page.ask('vault:runner-here', folder)).toMatchObject({ here: true, listening: true })
  // Only a real `true` switches on. The string 'true' counts as off, and ends the listening that
  // was on.
  expect(await turn('true')).toMatchObject({ ok: true, here: false })
  expect(await page.ask('vault:runner-here', folder)).toMatchObject({ here: false, listening: false })
  // That ended the yes, too.
  agree(false)
  expect(await turn(true)).toMatchObject({ ok: false, code: 'not_confirmed' })
})

test('a yes to running what a place asks for is this account’s: another one’s list of computers is none', async () => {
  agree(true)
  const eve = cloud.account('Eve')
  const team = cloud.team('Works', 'ann@example.com:owner', 'eve@example.com:owner')
  const turn = () => page.ask('vault:team-runner-switch', team, true, {})
  expect(await turn()).toMatchObject({ here: true })
  // With the list emptied, the same switch by the same account must add no question: the first yes
  // still holds.
  page.asked.length = 0
  expect(await turn()).toMatchObject({ here: true })
  expect(page.asked).toEqual([])
  // From here on the calls carry Eve's credential on the same computer. It is still listed as
  // running for the team, yet Ann's yes does not count for Eve, so she is asked.
  vi.stubEnv('VELLORAN_TOKEN', eve.credential)
  expect(await page.ask('vault:team-runner-here', team)).toMatchObject({ here: true })
  agree(false)
  expect(await turn()).toMatchObject({ ok: false, code: 'not_confirmed' })
  vi.unstubAllEnvs()
  // Switched off again under the first account, since later tests share this computer and its
  // cloud.
  expect(await page.ask('vault:team-runner-switch', team, false, {})).toMatchObject({ here: false })
})

/** Sends what is saved, as the person does by hand. */
const sendNow = async (folder: string) => (await page.ask('vault:push-now', folder, {})).pushed
/**
 * The answer to a push that was stopped for want of a yes. It is compared with `toMatchObject`, so
 * further fields in a result do no harm.
 */
const NOT_ALLOWED = {
  ok: false,
  outcome: 'refused',
  code: 'not_confirmed',
  error: 'not sent: you did not allow the actions that come with it',
}

// The label fills `%s` in the title; the boolean chooses whether the switch is for the project or
// for its team. Both must lead to the same questions.
test.each([
  ['for the project', false],
  ['for its team', true],
])(
  'new actions go to a cloud that has this computer run them %s only once the person has seen them',
  async (_, isTeams) => {
    const { folder } = await hostedProject(cloud, ann, `sent ${isTeams}`, { 'a.txt': 'a' })
    const seen: string[] = []
    // Three states: true and false answer at once, undefined leaves the question open for good.
    let yes: boolean | undefined = false
    setActionsConsent(async ({ detail }) => {
      // Keeps what stands before the first empty line, which is the list of actions, without the
      // explanation after it.
      seen.push(detail.split('\n\n')[0]!)
      return yes ?? new Promise(() => {})
    })
    // `text` becomes the first command and `ls` the second. With another `file` the same text
    // lands beside the definition, as a script in the actions folder.
    const save = async (text: string, file = 'build.yml') => {
      writeAt(join(folder, '.velloran/actions', file), `on: push\nsteps:\n  - run: ${text}\n  - run: ls\n`)
      await saveNow(folder, text)
    }
    const send = async (text: string, file?: string) => {
      await save(text, file)
      return sendNow(folder)
    }
    // `yes` is false, but no computer has been switched on for the project yet, so the push passes
    // unasked.
    expect(await send('make one')).toMatchObject({ ok: true })
    agree(true)
    const turn = async (on: boolean) =>
      isTeams
        ? page.ask('vault:team-runner-switch', await projectTeamOf(runProjectOf(folder)!), on, {})
        : page.ask('vault:runner-switch', folder, on, {})
    expect(await turn(true)).toMatchObject({ here: true })
    // The cloud goes on calling this computer, whatever is noted here.
    if (isTeams) rmSync(join(ann.userData, 'runner', 'held.json'))
    // The new branch carries `make one`, which the cloud already has. Sending it with `yes` still
    // false must pass: being on a new branch does not make an action new.
    await createBranch(folder, 'apart')
    await switchBranch(folder, 'apart')
    writeAt(join(folder, 'a.txt'), 'apart')
    await saveNow(folder, 'the action that is there already')
    expect(await sendNow(folder)).toMatchObject({ ok: true })
    expect(await send('make two')).toMatchObject(NOT_ALLOWED)
    // What goes by itself does not ask again; the person, who sends it once more, is asked.
    expect(await pushNow(folder)).toMatchObject(NOT_ALLOWED)
    yes = true
    expect(await sendNow(folder)).toMatchObject({ ok: true })
    writeAt(join(folder, 'a.txt'), 'b')
    await saveNow(folder, 'no action')
    expect(await sendNow(folder)).toMatchObject({ ok: true })
    // Just two questions so far, from the declined send and from the repeated one. The `pushNow`
    // between them was refused without asking, and the sends with no new action asked nothing.
    expect(seen).toEqual(['build.yml: make two\nls', 'build.yml: make two\nls'])
    yes = false
    // A file in the actions folder counts even when it is no definition, because a definition may
    // start it.
    expect(await send('its script', 'build.mjs')).toMatchObject(NOT_ALLOWED)
    yes = true
    expect(await sendNow(folder)).toMatchObject({ ok: true })
    // Nobody is there.
    yes = undefined
    vi.stubEnv('VELLORAN_PACE', '0.01')
    // The question is never answered, and the push must end as if the answer were no instead of
    // hanging.
    expect(await send('make three')).toMatchObject(NOT_ALLOWED)
    vi.unstubAllEnvs()
    // A branch that goes first has an action that the one above it has no more.
    yes = false
    // `make three` is still unsent on `apart`, the branch below. Deleting the actions up here does
    // not help, since sending `above` sends `apart` first.
    await createBranch(folder, 'above')
    await switchBranch(folder, 'above')
    rmSync(join(folder, '.velloran/actions'), { recursive: true })
    await saveNow(folder, 'no actions')
    expect(await sendNow(folder)).toMatchObject(NOT_ALLOWED)
    // Somebody gave the person a history that takes these actions for sent ones.
    await switchBranch(folder, 'main')
    writeAt(join(folder, '.velloran/actions/late.yml'), 'on: push\nsteps:\n  - run: make late\n')
    await saveNow(folder, 'taken for sent')
    const store = new Sqlite(join(folder, '.quarn/store.db'))
    // Marks the latest save of every branch as already sent, though the cloud never got `make
    // late`. The send must not believe this local record.
    store.exec('update branch set remote = latest')
    store.close()
    // The store was changed behind the vault's back, so what this process remembers of it has to
    // go before the next send.
    forgetHistory(folder)
    expect(await sendNow(folder)).toMatchObject(NOT_ALLOWED)
    // Ends the switch, so that the next case and the later tests do not start with it on.
    await turn(false)
  },
)

test('a computer that runs what a cloud says is asked about, whether or not that cloud lists it', async () => {
  const { folder, id } = await hostedProject(cloud, ann, 'unlisted', { 'a.txt': 'a' })
  // Written by hand, without registering at the cloud: only this note says that the computer runs
  // the project's actions, and it must be enough to ask.
  writeAt(join(ann.userData, 'runner/held.json'), JSON.stringify({ v: 1, places: [{ project: id }] }))
  const seen: string[] = []
  setActionsConsent(async ({ detail }) => {
    seen.push(detail)
    return false
  })
  writeAt(join(folder, '.velloran/actions/build.yml'), 'on: push\nsteps:\n  - run: make\n')
  await saveNow(folder, 'an action')
  expect(await sendNow(folder)).toMatchObject(NOT_ALLOWED)
  expect(seen).toEqual([expect.stringContaining('this computer can run them')])
  // The note lies in the user data that all tests share, and would make later pushes ask.
  rmSync(join(ann.userData, 'runner/held.json'))
})

test('what other people’s computers would run is shown, too, and a script that the page wrote for it', async () => {
  const ben = cloud.account('Ben')
  const team = cloud.team('Printers', 'ann@example.com:owner', `${ben.email}:editor`)
  const build = 'on: push\nruns-on: team\nsteps: [{ run: sh build.sh }]\n'
  const { folder } = await hostedProject(cloud, ann, 'prints', { 'a.txt': 'a', 'build.sh': 'ls' }, { team })
  const seen: string[] = []
  let yes = false
  setActionsConsent(async ({ detail }) => {
    seen.push(detail)
    return yes
  })
  const { ask } = cloudClient(cloud)
  const runner = { team, machine: 'm-of-ben-1', name: 'bens-box' }
  // The only computer here is Ben's, registered for the team, so the question must name `bens-box`
  // instead of this computer.
  expect(await ask(ben.credential, 'POST', '/api/runners/register', runner)).toMatchObject({ status: 200 })
  writeAt(join(folder, '.velloran/actions/build.yml'), build)
  await saveNow(folder, 'an action')
  expect(await sendNow(folder)).toMatchObject(NOT_ALLOWED)
  expect(seen).toEqual([
    expect.stringMatching(/^build\.yml: sh build\.sh\n\nOnce they are sent, bens-box can run them/),
  ])
  yes = true
  expect(await sendNow(folder)).toMatchObject({ ok: true })

  // In their own editor people know what they write.
  writeAt(join(folder, 'build.sh'), 'ls -l')
  // `build.yml` runs this script, but the change was written straight to disk and not through the
  // page, so it goes unasked and the count stays at two.
  await saveNow(folder, 'by hand')
  expect(await sendNow(folder)).toMatchObject({ ok: true })
  expect(seen).toHaveLength(2)
  yes = false
  // Writes through the page's own channel, which is what makes the change count as the page's.
  // `notes.txt` still passes with `yes` false, as no action runs it; `build.sh` does not.
  const write = async (file: string) => {
    await page.ask('velloran:write-file', join(folder, file), 'wipe')
    await saveNow(folder, `by the page: ${file}`)
    return sendNow(folder)
  }
  expect(await write('notes.txt')).toMatchObject({ ok: true })
  expect(await write('build.sh')).toMatchObject(NOT_ALLOWED)
  expect(seen.at(-1)).toMatch(/^build\.sh\n/)
})

test('a secret goes to the place that the page names', async () => {
  const team = cloud.team('Keepers', 'ann@example.com:admin')
  expect(await page.ask('vault:action-secret-set', { team }, 'KEY', 'x')).toMatchObject({ ok: true })
  expect(await page.ask('vault:action-secrets', { team })).toMatchObject({ ok: true, secrets: [{ name: 'KEY' }] })
  // Null names neither a team nor a published project, so there is no place to list secrets from.
  expect(await page.ask('vault:action-secrets', null)).toMatchObject({ ok: false, code: 'not_published' })
})

test('the background service sends new actions to such a cloud only when somebody asked it to', async () => {
  const { folder } = await hostedProject(cloud, ann, 'waits', { 'a.txt': 'a' })
  agree(true)
  await page.ask('vault:runner-switch', folder, true, {})
  const service = await serviceRun(() => {})
  writeAt(join(folder, '.velloran/actions/build.yml'), 'on: push\nsteps:\n  - run: make\n')
  await saveNow(folder, 'an action')
  // Notes a push as due, with 1 as a recognisable time. If the tick sent the action, `unsentSince`
  // would no longer be 1.
  changeProject(folder, record => Object.assign(record, { autoPush: true, unpushedAt: 1 }))
  await followTick(folder)
  expect(lastPushOf(folder).unsentSince).toBe(1)
  // The same action goes through when the push is asked for, which shows that only the tick held
  // it back.
  expect(await servicePush(folder)).toMatchObject({ ok: true })
  // Nor does a push that waits for the cloud take along what was saved after it was asked for.
  const lastPush = { at: Date.now() - 5000, state: 'failed', outcome: 'unreachable' } as const
  writeAt(join(folder, '.velloran/actions/build.yml'), 'on: push\nsteps:\n  - run: make more\n')
  await saveNow(folder, 'another')
  // Makes it look as if a push failed five seconds ago because the cloud was out of reach. The
  // retry must not carry `make more`, so the new mark 2 has to survive the tick.
  changeProject(folder, record => Object.assign(record, { lastPush, unpushedAt: 2 }))
  await followTick(folder)
  expect(lastPushOf(folder).unsentSince).toBe(2)
  await page.ask('vault:runner-switch', folder, false, {})
  service.stop()
  // `stop` only begins the end; waiting here keeps the service from working on after the test.
  await service.stopped
})
