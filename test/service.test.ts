/*
 * Follows the service through the loss of its cloud and checks that what waited arrives when the
 * cloud is back. Two clouds run side by side, so that one test can take its own down without
 * disturbing the other. Ann's account is used from two places: `ann` has the service, and
 * `elsewhere` shows what really reached the cloud. The last two tests go on with the `plans`
 * project that the first one makes, so they cannot run alone.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { startCloud } from './support/cloud.ts'
import { writeAt } from './support/folder-with.ts'
import { atTerminal } from './support/quarn.ts'

/** Each of the two is away for a while. */
const [cloud, other] = await Promise.all([startCloud(), startCloud()])
const account = { ...cloud.account('Ann').env, VELLORAN_SERVICE_NO_LOGIN: '1' }
const ann = atTerminal('Ann', account)
const elsewhere = atTerminal('Ann-elsewhere', account)

/** The cloud is looked for again every 15 seconds at the longest. */
const ARRIVES = { timeout: 90_000, interval: 1000 }

const NO_DISPLAY = { DISPLAY: '', WAYLAND_DISPLAY: '' }

const serviceNow = async () => JSON.parse(await ann.quarn('service status --json'))
// Stops Ann's service alone; the test on the other cloud stops its own.
afterAll(() => ann.quarn('service stop'))

test.concurrent('with every terminal closed, the service sends what was saved, tagged and written without the cloud', async () => {
  writeAt(join(ann.home, 'plans', 'a.txt'), 'one\n')
  await ann.quarn('init plans')
  await ann.quarn('push plans')
  await elsewhere.quarn('clone plans --into . --all')
  expect(await ann.quarn('service start')).toContain('the service runs now')
  expect(await ann.quarn('service start')).toContain('runs already')
  if (process.platform === 'linux') expect(await ann.quarn('service start', '.', NO_DISPLAY)).toContain('crontab')
  const { status } = await serviceNow()
  expect(status.projects).toMatchObject([{ name: 'plans' }])
  // Group and others get no rights: 0o600 & 0o077 is 0, while 0o644 would leave 0o044.
  expect(statSync(join(ann.userData, 'engine-service.json')).mode & 0o077).toBe(0)

  // Down before the changes, so that none of them can be sent yet.
  await cloud.kill()
  writeAt(join(ann.home, 'plans', 'a.txt'), 'two\n')
  writeAt(join(ann.home, 'plans', 'new.txt'), 'new\n')
  await ann.quarn('commit -m "on the train"', 'plans')
  expect(await ann.quarn('push', 'plans')).toContain('goes on trying')
  await ann.quarn('tag a.txt --add ready', 'plans')
  // The cloud may hear of it before the file is there.
  await ann.quarn('tag new.txt --add fresh', 'plans')
  expect(await ann.quarn('thread a.txt -m "written on the train"', 'plans')).toContain('1 waiting')

  // A power cut: the next one takes over at once, and with it all that waits.
  process.kill(status.pid, 'SIGKILL')
  // A start before the killed one is seen as gone could take it for still running.
  await vi.waitFor(async () => expect((await serviceNow()).running).toBe(false), ARRIVES)
  expect(await ann.quarn('service start')).toContain('the service runs now')
  expect((await serviceNow()).status.pid).not.toBe(status.pid)
  // Back only now, so what arrives was sent after the takeover.
  await cloud.start()

  await vi.waitFor(async () => {
    await elsewhere.quarn('pull plans')
    expect(await elsewhere.quarn('log plans')).toContain('on the train')
  }, ARRIVES)
  await vi.waitFor(
    async () => expect(await elsewhere.quarn('tags --marks --fresh', 'plans')).toMatch(/ready\nnew.txt: fresh/),
    ARRIVES,
  )
  await vi.waitFor(async () => {
    // Counts the text by the pieces around it: one post splits the output in two, and 2 - 1 is 1.
    // A post sent twice would give 2.
    const written = (await elsewhere.quarn('thread a.txt', 'plans')).split('written on the train').length - 1
    expect(written).toBe(1)
  }, ARRIVES)
  const { saves } = JSON.parse(await elsewhere.quarn('log --json', 'plans')) as { saves: { message: string }[] }
  // The whole list is compared, newest first, so a save that arrived a second time would show.
  expect(saves.map(({ message }) => message)).toEqual(['on the train', 'initial version'])
  expect(await ann.quarn('service stop')).toContain('has stopped')
  expect(await serviceNow()).toEqual({ ok: true, running: false })
})

test.concurrent('the service pushes for whoever asks, also after somebody else asked', async () => {
  const shared = atTerminal('Shared', { ...other.env, VELLORAN_SERVICE_NO_LOGIN: '1' })
  const signIn = (name: string) => shared.quarn('auth login', '.', {}, `${other.account(name).credential}\n`)
  await signIn('Eve')
  writeAt(join(shared.home, 'notes', 'a.txt'), 'one\n')
  await shared.quarn('init notes')
  await shared.quarn('push notes')
  // Finn needs the right to write for his push at the end.
  other.share('notes', other.account('Finn').email, 'write')
  await shared.quarn('service start')
  try {
    await other.kill()
    writeAt(join(shared.home, 'notes', 'a.txt'), 'two\n')
    await shared.quarn('commit notes -m two')
    expect(await shared.quarn('push notes')).toContain('goes on trying')
    // Eve leaves before the cloud returns, with her push still waiting. The next push finds nobody
    // signed in and must be refused, and Finn's `sent 1 save` shows that hers had not gone out
    // meanwhile.
    await shared.quarn('auth logout')
    await other.start()
    expect(await shared.refused('push notes')).toContain('quarn auth login')
    await signIn('Finn')
    // The service may still take the cloud for away for a moment.
    await vi.waitFor(async () => expect(await shared.quarn('push notes')).toContain('sent 1 save'), ARRIVES)
  } finally {
    await shared.quarn('service stop')
  }
})

test('the service follows each save of other processes, however soon they come', async () => {
  await ann.quarn('service start')
  const saves: string[] = []
  for (const text of ['quick', 'quicker']) {
    writeAt(join(ann.home, 'plans', 'b.txt'), text)
    saves.push(JSON.parse(await ann.quarn(`commit plans -m ${text} --json`)).signature)
  }
  const indexed = () => readFileSync(join(ann.home, 'plans', '.quarn', 'velloran-pieces-at'), 'utf8').trim()
  // Only the second signature counts: a service that missed the save made while it was busy with
  // the first would stay at `saves[0]`.
  await vi.waitFor(() => expect(indexed()).toBe(saves[1]), 20_000)
})

test('what keeps a push here is told at once, and not taken for a silent cloud', async () => {
  await ann.quarn('service start')
  await ann.quarn('pull plans')
  writeAt(join(elsewhere.home, 'plans', 'a.txt'), 'three\n')
  await elsewhere.quarn('commit plans -m three')
  await elsewhere.quarn('push plans --wait')
  writeAt(join(ann.home, 'plans', 'a.txt'), 'mine\n')
  await ann.quarn('commit plans -m mine')
  // The cloud now has `three`, this copy has saved `mine`, and the same file holds unsaved text on
  // top. The refusal has to name that file instead of saying that the push goes on trying.
  writeAt(join(ann.home, 'plans', 'a.txt'), 'not saved\n')
  expect(await ann.refused('push plans')).toMatch(/^save first: you have unsaved changes to a\.txt.*\n.*quarn commit/)
})
