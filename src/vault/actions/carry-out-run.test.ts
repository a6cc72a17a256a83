import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { writeAt } from '../../../test/support/folder-with.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { become } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { processAlive } from '../../base/process-alive.ts'
import { deleteBranch } from '../copy/moves/branch-delete.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { pushNow } from '../copy/transfer/push-now.ts'
import { createBranch } from '../history/branches.ts'
import { startVault } from '../start.ts'
import { actionSecretSet } from './action-secrets.ts'
import { type RunCalls, runClaimed, runOne } from './carry-out-run.ts'
import { claimRun, finishRun, type RunClaim, type RunReport } from './run-claim.ts'
import { askVault, type CloudAnswer } from './runner-cloud.ts'
import { type RunnerHost, runnerHost } from './runner-host.ts'
import { runLogOf } from './runs.ts'
import { startAction } from './start-action.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const host = runnerHost()
const WRITES = `
on: manual
needs: { read: [src], write: [out, gone.txt], secrets: [KEY] }
save: { message: "made with {key}" }
steps:
  - run: mkdir -p out; echo "$QUARN_BRANCH" >> out/branch.txt; rm -f gone.txt; echo own > src/a.txt; echo "key=$KEY" >> "$QUARN_OUTPUT"
`
const FAILS = `
on: manual
needs: { read: [src], write: [out] }
steps: [{ run: "mkdir -p out; echo half > out/half.txt" }, { run: exit 3 }]
`
const WRITES_ALL = `
on: manual
needs: { write: ["**"] }
steps: [{ run: ls }]
`
const READS_MORE = `
on: manual
needs: { read: [src, docs] }
steps: [{ run: cat src/a.txt docs/b.txt }]
`
const WAITS = `
on: manual
steps: [{ run: "echo $$ > pid; sleep 600" }]
`
const LOUD = `
on: push
needs: { read: [src] }
steps: [{ run: 'printf "$QUARN_CHANGED" | wc -l; head -c 30000000 /dev/zero | tr "\\0" x; echo; echo last' }]
`
let id = ''
let root = ''

beforeAll(async () => {
  become(ann)
  startVault()
  const files = {
    '.velloran/actions/writes.yml': WRITES,
    '.velloran/actions/fails.yml': FAILS,
    '.velloran/actions/waits.yml': WAITS,
    '.velloran/actions/all.yml': WRITES_ALL,
    'src/a.txt': 'a',
    'gone.txt': 'soon',
  }
  ;({ id, folder: root } = await hostedProject(cloud, ann, 'plans', files))
  expect(await actionSecretSet({ project: id }, 'KEY', 'tops3cret')).toMatchObject({ ok: true })
})

/** The newest saves of the vault's branches, by their names. */
async function tips(): Promise<Record<string, string>> {
  const answer = await askVault(host, id, '/branches')
  const branches = answer.branches as { name: string; latest: string }[]
  return Object.fromEntries(branches.map(({ name, latest }) => [name, latest]))
}

async function claimed(action: string, branch = 'default'): Promise<RunClaim> {
  expect(await startAction(host, id, action, { branch })).toMatchObject({ ok: true })
  const claim = await claimRun(host, id, action, branch)
  if (!claim.ok) throw new Error(claim.error)
  return claim
}

/** A run whose save the vault does not take. */
async function refusedRun(branch: string): Promise<void> {
  const claim = await claimed('writes', branch)
  const finish: RunCalls['finish'] = report => finishRun(host, id, 'writes', branch, report)
  const refused = await runClaimed(host, id, { ...claim, token: 'nobody' }, { finish })
  expect(refused).toMatchObject({ outcome: 'failed', why: expect.stringMatching(/^the run's save was refused: /) })
}

test('a run saves to the branch it is for, also where another one stands on the same save', async () => {
  expect(await createBranch(root, 'side')).toMatchObject({ ok: true })
  expect(await host.kelm(root, ['branch', 'push', 'side'], { timeoutMs: 60_000 })).toMatchObject({ ok: true })
  const before = await tips()
  expect(before.side).toBe(before.main)
  // Its folder stays on that branch, at the save that both stand on.
  await refusedRun('side')
  // What a run made is not lost for a moment without the vault.
  await cloud.rule({ path: '/v1/engine/offer', status: 503, times: 1 })
  for (const branch of ['main', 'side', 'main']) {
    const { [branch]: _, ...others } = await tips()
    expect(await startAction(host, id, 'writes', { branch })).toMatchObject({ ok: true })
    const result = await runOne(host, id, 'writes', branch)
    expect(result).toMatchObject({ ran: true, outcome: 'ok' })
    expect(await tips()).toEqual({ ...others, [branch]: result.ran && result.made })
  }
  const folder = join(host.dataDir(), 'runner', 'work', id, 'writes')
  // The second run on the branch found what the first had made.
  expect(readFileSync(join(folder, 'out/branch.txt'), 'utf8')).toBe('main\nmain\n')
  expect(existsSync(join(folder, 'gone.txt'))).toBe(false)
  const said = async (...args: string[]) => (await host.kelm(folder, args, { offline: true, timeoutMs: 60_000 })).out
  // Everybody who has the project reads the message.
  expect(await said('--json', 'history', '1')).toContain('"made with ***"')
  // What it may not write is in none of its saves.
  expect(await said('diff')).toBe('modify src/a.txt\n')
})

test('two branches have one action run at once, each with its own files', async () => {
  for (const branch of ['side', 'main'])
    expect(await startAction(host, id, 'writes', { branch })).toMatchObject({ ok: true })
  const before = await tips()
  const results = await Promise.all(['side', 'main'].map(branch => runOne(host, id, 'writes', branch)))
  expect(results).toMatchObject([{ outcome: 'ok' }, { outcome: 'ok' }])
  const [side, main] = results.map(result => result.ran && result.made)
  expect(await tips()).toEqual({ ...before, side, main })
})

test('a run does not bring back its branch, which somebody deleted meanwhile', async () => {
  expect(await createBranch(root, 'brief')).toMatchObject({ ok: true })
  expect(await host.kelm(root, ['branch', 'push', 'brief'], { timeoutMs: 60_000 })).toMatchObject({ ok: true })
  const before = await tips()
  const claim = await claimed('writes', 'brief')
  const deleting: RunnerHost = {
    ...host,
    async kelm(folder, args, options) {
      if (args[0] === 'push') expect(await deleteBranch(root, 'brief')).toMatchObject({ ok: true })
      return host.kelm(folder, args, options)
    },
  }
  const finish: RunCalls['finish'] = report => finishRun(host, id, 'writes', 'brief', report)
  expect(await runClaimed(deleting, id, claim, { finish })).toMatchObject({ outcome: 'stale' })
  // The vault keeps its saves.
  expect(await tips()).toEqual(before)
})

test('a run that fails, or whose save is refused, leaves the branch as it is', async () => {
  const before = await tips()
  expect(await startAction(host, id, 'fails')).toMatchObject({ ok: true })
  expect(await runOne(host, id, 'fails', 'default')).toMatchObject({
    outcome: 'failed',
    exit: 3,
    why: 'step 2 exited 3',
  })
  await refusedRun('main')
  expect(await tips()).toEqual(before)
})

test('the reason for which a run failed tells no secret', async () => {
  const claim = await claimed('fails')
  const def = { ...claim.ask.def, steps: [{ name: 'log in with tops3cret', run: 'exit 3' }] }
  const finish: RunCalls['finish'] = report => finishRun(host, id, 'fails', 'default', report)
  const telling = { ...claim, secrets: { KEY: 'tops3cret' }, ask: { ...claim.ask, def } }
  expect(await runClaimed(host, id, telling, { finish })).toMatchObject({ why: 'step 1 (log in with ***) exited 3' })
})

test('a run is taken on, and its end told, also when the cloud has no answer at first', async () => {
  expect(await startAction(host, id, 'fails')).toMatchObject({ ok: true })
  await cloud.rule({ method: 'POST', path: '/claim', status: 503, times: 1 })
  await cloud.rule({ method: 'POST', path: '/finish', drop: true, times: 1 })
  const result = await runOne(host, id, 'fails', 'default')
  expect(result).toMatchObject({ ran: true, exit: 3 })
  expect(await runLogOf(host, id, result.ran ? result.run : 0)).toMatchObject({ ok: true, run: { state: 'failed' } })
})

test('after a push, a run claimed before it saves nothing, and an action finds what it reads from now on', async () => {
  const [writes, fails] = [await claimed('writes'), await claimed('fails')]
  writeAt(join(root, 'docs/b.txt'), 'b')
  writeAt(join(root, '.velloran/actions/fails.yml'), READS_MORE)
  expect(await saveNow(root, 'more')).toMatchObject({ ok: true })
  expect(await pushNow(root)).toMatchObject({ ok: true })
  const before = await tips()
  const late = (claim: RunClaim) =>
    runClaimed(host, id, claim, { finish: report => finishRun(host, id, claim.ask.action, 'default', report) })
  expect(await late(writes)).toMatchObject({ outcome: 'stale' })
  expect(await tips()).toEqual(before)
  expect(await late(fails)).toMatchObject({ exit: 3 })
  const folder = join(host.dataDir(), 'runner', 'work', id, 'fails')
  expect(readFileSync(join(folder, '.velloran/actions/fails.yml'), 'utf8')).toBe(FAILS)
  expect(await startAction(host, id, 'fails')).toMatchObject({ ok: true })
  expect(await runOne(host, id, 'fails', 'default')).toMatchObject({ outcome: 'ok' })
})

test('with what a run may send, a step of its own sends one save of what it may write, on the save that it was for', async () => {
  const [claim, all] = [await claimed('writes'), await claimed('all')]
  const folder = join(tempFolder('step'), 'copy')
  const engine = async (...words: string[]) =>
    (await host.kelm(words[0] === 'clone' ? dirname(folder) : folder, words, { timeoutMs: 60_000, repoHint: id })).out
  await engine('clone', host.cloneUrl(id), folder)
  const save = async (text: string) => {
    writeAt(join(folder, 'out/own.txt'), text)
    await engine('stage', 'out')
    await engine('commit', text)
  }
  await save('one')
  await save('two')
  const send = async ({ token }: RunClaim) => {
    host.setRunToken(folder, token)
    const said = await engine('push')
    host.setRunToken(folder)
    return said
  }
  expect(await send(claim)).toContain('a run pushes one save')
  await engine('sync', '--reset')
  renameSync(join(folder, 'src/a.txt'), join(folder, 'out/a.txt'))
  await engine('stage', 'src')
  await save('moved')
  expect(await send(claim)).toContain('src/a.txt is not named under needs.write')
  await engine('sync', '--reset')
  writeAt(join(folder, '.velloran/actions/fails.yml'), WRITES)
  await engine('stage', '.velloran')
  await save('another action')
  expect(await send(all)).toContain('.velloran/actions/fails.yml is not named under needs.write')

  writeAt(join(root, 'moved.txt'), 'on')
  expect(await saveNow(root, 'moved on')).toMatchObject({ ok: true })
  expect(await pushNow(root)).toMatchObject({ ok: true })
  await engine('sync', '--reset')
  await save('over the newest save')
  expect(await send(claim)).toContain('run_stale')
  for (const one of [claim, all])
    await finishRun(host, id, one.ask.action, 'default', { ...one, outcome: 'failed', seconds: 0, log: '' })
})

/** A claimed run whose step waits without end, under another lease or another cloud; `said` answers its beats. */
async function waitingRun({ said, ...change }: Partial<RunClaim> & { said?: CloudAnswer }) {
  const pidFile = join(host.dataDir(), 'runner/work', id, 'waits', 'pid')
  rmSync(pidFile, { force: true })
  const claim = await claimed('waits')
  const reports: RunReport[] = []
  const result = await runClaimed(
    host,
    id,
    { ...claim, ...change },
    {
      beatMs: 200,
      beat: async () => (said && existsSync(pidFile) ? said : { ok: true }),
      finish: async report => {
        reports.push(report)
        return { ok: true }
      },
    },
  )
  expect(processAlive(Number(readFileSync(pidFile, 'utf8')))).toBe(false)
  await finishRun(host, id, 'waits', 'default', { ...claim, outcome: 'failed', seconds: 0, log: '' })
  return { result, reports }
}

test('a branch that moves on stops the step, and the run is stale', async () => {
  const { result } = await waitingRun({ said: { ok: true, save: 'f'.repeat(64) } })
  expect(result).toMatchObject({ outcome: 'stale', why: 'the branch moved while the run was going' })
})

test('a machine whose lease has passed on stops, and leaves the report to the other', async () => {
  const { result, reports } = await waitingRun({ said: { ok: false, code: 'lease_gone', error: 'gone' } })
  expect(result).toMatchObject({ outcome: 'failed', why: expect.stringContaining('another machine has it now') })
  expect(reports).toEqual([])
})

test('a run that filled the disk leaves nothing there', async () => {
  const folder = join(host.dataDir(), 'runner/work', id, 'waits')
  const claim = await claimed('waits')
  const beat = async () => {
    if (existsSync(join(folder, 'pid'))) process.env.VELLORAN_FREE_BYTES = '1'
    return { ok: process.env.VELLORAN_FREE_BYTES !== '1', code: 'lease_gone', error: '' } as CloudAnswer
  }
  rmSync(folder, { recursive: true, force: true })
  await runClaimed(host, id, claim, { beatMs: 200, beat, finish: async () => ({ ok: true }) })
  delete process.env.VELLORAN_FREE_BYTES
  expect(existsSync(folder)).toBe(false)
  await finishRun(host, id, 'waits', 'default', { ...claim, outcome: 'failed', seconds: 0, log: '' })
})

test('a step that never ends is stopped in time for the report', async () => {
  const { result, reports } = await waitingRun({ expires_at: Date.now() / 1000 + 30 + 8 })
  expect(result).toMatchObject({ outcome: 'failed', why: 'it ran past its 60 minute timeout and was stopped' })
  expect(reports).toMatchObject([{ outcome: 'failed', log: expect.stringContaining('$ echo $$ > pid') }])
})

test('a save of very many files, and very much output, still run and are told', async () => {
  writeAt(join(root, '.velloran/actions/loud.yml'), LOUD)
  for (let at = 0; at < 3000; at++) writeAt(join(root, `src/${'long-name-'.repeat(5)}${at}.txt`), `${at}`)
  expect(await saveNow(root, 'many')).toMatchObject({ ok: true })
  expect(await pushNow(root)).toMatchObject({ ok: true })
  const result = await runOne(host, id, 'loud', 'default')
  expect(result).toMatchObject({ ran: true, outcome: 'ok' })
  const kept = await runLogOf(host, id, result.ran ? result.run : 0)
  const log = kept.ok ? kept.log : kept.error
  expect(log).toMatch(/QUARN_CHANGED names the first \d{4} of 300\d changed files/)
  expect(log).toMatch(/the middle of this log was not kept.*\nx+\nlast\n$/)
})

test('names from the cloud that must not form a folder, or would steer the steps, run nothing and delete nothing', async () => {
  const kept = join(host.dataDir(), 'runner', 'kept.txt')
  writeAt(kept, 'mine')
  const claim = await claimed('waits')
  const finish: RunCalls['finish'] = async () => ({ ok: true })
  for (const ask of [{ action: '../..' }, { action: '..' }, { save: '../..' }]) {
    const result = await runClaimed(host, id, { ...claim, ask: { ...claim.ask, ...ask } }, { finish })
    expect(result).toMatchObject({ outcome: 'failed', why: expect.stringContaining('nothing was run') })
  }
  expect(await runClaimed(host, '../'.repeat(3), claim, { finish })).toMatchObject({ outcome: 'failed' })
  const steered = await runClaimed(host, id, { ...claim, secrets: { BASH_ENV: 'src/a.txt' } }, { finish })
  expect(steered).toMatchObject({ outcome: 'failed', why: expect.stringContaining('the secret BASH_ENV') })
  expect(readFileSync(kept, 'utf8')).toBe('mine')
})

test('what could not be staged or saved is told, and the token of a run ends with it', async () => {
  const folders = new Map<string, string | undefined>()
  const odd: RunnerHost = {
    ...host,
    setRunToken: (folder, token) => {
      folders.set(folder, token)
      host.setRunToken(folder, token)
    },
    kelm: async (folder, args, options) =>
      args.includes(stuckAt) ? { ok: false, out: '[Error] stuck' } : host.kelm(folder, args, options),
  }
  let stuckAt = ''
  for (stuckAt of ['stage', 'commit']) {
    expect(await startAction(host, id, 'writes', { branch: 'main' })).toMatchObject({ ok: true })
    const why = expect.stringContaining('stuck')
    expect(await runOne(odd, id, 'writes', 'main')).toMatchObject({ outcome: 'failed', why })
  }
  stuckAt = ''
  expect(await startAction(host, id, 'writes', { branch: 'main' })).toMatchObject({ ok: true })
  expect(await runOne(odd, id, 'writes', 'main')).toMatchObject({ outcome: 'ok' })
  expect([...folders.values()]).toEqual([undefined])
})
