/*
 * Checks that tag calls from eight processes at once are neither lost, doubled nor reordered while
 * the cloud is killed and restarted under them. Each child writes to one file and prints a line
 * before and after each call; `writer` turns these lines into counts, which pace the outages.
 * Afterwards this process sends what is still queued, reads all changes from the vault and
 * compares them, file by file, with what each child reported.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, expect, test, vi } from 'vitest'
import { vaultGet } from '../src/vault/cloud/vault-requests.ts'
import { findService } from '../src/vault/service-calls/ask-service.ts'
import { sendWaitingTags } from '../src/vault/tags/tag-outbox.ts'
import { member, startCloud } from './support/cloud.ts'
import { hostedProject } from './support/hosted-project.ts'
import { compileModule, startModule } from './support/module-process.ts'
import { become, HOUSE, type Person } from './support/person.ts'

const WRITERS = 8
const CALLS = 10
/**
 * The writers from the front of the list, one in each outage; the final check relies on the same
 * order.
 */
const KILLED = 2

const cloud = await startCloud()

/** Each call takes the number of the one before off, so that one made twice, or too late, would show. */
const WRITER = `
  import { setProjectTags } from './src/vault/tags/put-tags.ts'
  import { startVault } from './src/vault/start.ts'
  startVault()
  const [root, file] = process.argv.slice(2)
  for (let call = 1; call <= ${CALLS}; call++) {
    console.log('begins')
    const set = await setProjectTags(root, [file], ['n' + call], call > 1 ? ['n' + (call - 1)] : [], { person: true })
    console.log(JSON.stringify({ ok: set.ok, error: set.error, queued: set.queued === true }))
  }
  process.exit()
`

/**
 * `begun` is ahead of `answers` by one while a call runs, and stays so if the process is killed
 * during it.
 */
type Writer = { child: ChildProcess; file: string; answers: { ok: boolean; queued: boolean }[]; begun: number }

test.each([
  { name: 'Ann', how: 'by themselves' },
  { name: 'Bob', how: 'beside the background service' },
])('eight processes write tags $how while the cloud comes and goes: each call lands once, in order', async given => {
  const { name, how } = given
  // A file for each writer, so that the order of its calls can be read from the changes to that
  // path alone.
  const files = Array.from({ length: WRITERS }, (_, number) => `${number}.txt`)
  const ann = member(cloud, name)
  const project = await hostedProject(cloud, ann, 'Words', Object.fromEntries(files.map(file => [file, file])))
  const service = how.includes('service') && (await runningService(ann))
  const program = compileModule(WRITER)
  const writers = files.map(file => writer(startModule(program, [project.folder, file], ann.env), file))
  // Listened for before any outage: a killed writer closes long before the others, and a later
  // listener would miss it.
  const ended = Promise.all(writers.map(({ child }) => once(child, 'close')))

  const answers = () => writers.flatMap(({ answers }) => answers)
  const queued = () => answers().filter(answer => answer.queued)
  /** Waits until there are so many more. */
  const more = (count: number, of: () => unknown[]) => {
    // Counted from the moment of the call: with 14 answers there, `more(6, answers)` waits for 20.
    const wanted = of().length + count
    return vi.waitFor(() => expect(of().length).toBeGreaterThanOrEqual(wanted), 120_000)
  }
  for (let outage = 0; outage < 3; outage++) {
    await more(6, answers)
    await cloud.kill()
    if (outage < KILLED) writers[outage]!.child.kill('SIGKILL')
    // The cloud stays away until three more calls were queued, so each outage is really felt by
    // the writers.
    await more(3, queued)
    await cloud.start()
  }
  await ended
  if (service) service.kill()

  become(ann)
  // The cloud has only just come back: what a first try finds out of reach goes with the next.
  const allSent = async () =>
    expect(await sendWaitingTags(project.folder)).toMatchObject({ ok: true, left: 0, offline: false })
  await vi.waitFor(allSent, { timeout: 120_000, interval: 500 })
  const { changes } = JSON.parse((await vaultGet(project.id, 'tags?since=0')).text) as {
    changes: [string, { path: string; tags: string[] }][]
  }
  for (const [index, { file, answers, begun }] of writers.entries()) {
    const landed = changes.filter(([, { path }]) => path === file).map(([, { tags }]) => tags.join())
    // A queued call has to answer `ok` too: being offline is no failure to the caller.
    expect(answers.every(({ ok }) => ok)).toBe(true)
    // A third call that landed twice would give n1, n2, n3, n3 where n4 is expected, and a lost
    // one would leave a gap.
    expect(landed).toEqual(landed.map((_, call) => `n${call + 1}`))
    // What a killed process had begun may have landed or not; nobody was told that it had.
    if (index < KILLED) expect([answers.length, begun]).toContain(landed.length)
    else expect(landed).toHaveLength(CALLS)
  }
})

async function runningService(person: Person): Promise<ChildProcess> {
  const service = spawn(process.execPath, [join(HOUSE, 'bin', 'quarn'), 'service', 'run'], {
    env: { ...process.env, ...person.env },
    stdio: 'ignore',
  })
  // Ends the service also when the test fails before it gets to do so.
  afterAll(() => void service.kill('SIGKILL'))
  while (!(await findService(person.userData))) await wait(100)
  return service
}

function writer(child: ChildProcess, file: string): Writer {
  const made: Writer = { child, file, answers: [], begun: 0 }
  createInterface({ input: child.stdout! }).on('line', line => {
    if (line === 'begins') made.begun++
    else if (line.startsWith('{')) made.answers.push(JSON.parse(line))
  })
  return made
}
