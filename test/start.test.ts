import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { processAlive } from '../src/base/process-alive.ts'
import { writeAt } from './support/folder-with.ts'
import { HOUSE } from './support/person.ts'
import { personAtWindow, type SeenPage } from './support/person-at-window.ts'
import { atTerminal, ended, type Terminal } from './support/quarn.ts'

/** What Bob types to join the cloud on somebody's computer, from the lines that it prints for him. */
function bobsKey({ userData }: Terminal): string {
  const invite = ['invite', 'plans', 'bob@example.org', '--name', 'Bob', '--data', join(userData, 'local-cloud')]
  const lines = execFileSync(process.execPath, [join(HOUSE, 'bin/cloud'), ...invite], { encoding: 'utf8' })
  return `${/nobody else:\s+(\S+)/.exec(lines)![1]}\n`
}

test.concurrent('a new person starts with nothing: a cloud, an account, and saves that are made and sent by themselves', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'plans/a.txt'), 'one\n')
  const running = ann.begin('start plans')
  let said = ''
  running.stdout!.on('data', chunk => (said += chunk))
  const stopped = ended(running)
  const hears = async (words: string, meanwhile = (_tries: number) => {}) => {
    for (let tries = 0; !said.includes(words); tries++, await wait(100)) {
      if (tries > 900) throw new Error(`"${words}" is not among:\n${said}`)
      meanwhile(tries)
    }
  }
  await hears('Ctrl+C ends it')
  // As for whoever began it with `nohup` on a server, and signs out there.
  running.kill('SIGHUP')

  // Other terminals find the same cloud and account, with nothing set.
  expect(await ann.quarn('push plans')).toContain('in the cloud')
  await ann.quarn('config plans auto-push on')
  // Projects that another terminal makes and moves are saved, too.
  await ann.quarn('init made')
  await ann.quarn('move made more')
  for (const project of ['plans', 'more']) await ann.quarn(`config quiet-time 15`, project)
  // The running one looks at the settings every two seconds.
  await wait(3000)
  // If it has not seen them yet, a change waits for minutes, unless another one follows.
  const edits = (project: string) => (tries: number) => {
    if (tries % 250 === 0) writeFileSync(join(ann.home, project, 'a.txt'), 'two\n')
  }
  await Promise.all([hears('plans: saved #2', edits('plans')), hears('made: saved #1', edits('more'))])
  for (let tries = 0; !(await ann.quarn('status plans --cloud')).includes('the same as in the cloud'); tries++)
    expect(tries).toBeLessThan(100)

  expect(await ann.refused('start')).toContain('runs already')

  // Somebody else takes the project, with the lines that the cloud prints for them.
  const bob = atTerminal('Bob')
  expect(await bob.quarn('auth join', '.', {}, bobsKey(ann))).toContain('signed in as Bob')
  await bob.quarn('clone plans --into . --all')
  expect(readFileSync(join(bob.home, 'plans/a.txt'), 'utf8')).toBe('two\n')
  const tokens = join(bob.userData, 'vault-tokens.json')
  expect(existsSync(tokens)).toBe(true)
  await bob.quarn('auth logout')
  expect(existsSync(tokens)).toBe(false)
  expect(await bob.refused('people plans')).toContain('quarn auth join')

  // A cloud that ends by itself comes back.
  const listening = () => execFileSync('pgrep', ['-P', `${running.pid}`, '-f', 'bin/cloud'], { encoding: 'utf8' })
  if (process.platform === 'linux') process.kill(Number(listening()), 'SIGKILL')
  await vi.waitFor(() => ann.quarn('push plans'), 60_000)

  process.kill(running.pid!, 'SIGINT')
  expect((await stopped).status).toBe(0)
  expect(await ann.refused('push plans')).toContain('quarn start')
})

test.concurrent('who starts after the cloud was lost is signed in to the new one, unless they are at another one', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'plans/a.txt'), 'one\n')
  const whileStarted = async (work: () => Promise<void>) => {
    const running = ann.begin('start')
    const stopped = ended(running)
    await once(running.stdout!, 'data')
    await work()
    process.kill(running.pid!, 'SIGINT')
    await stopped
  }
  await ann.quarn('init plans')
  await whileStarted(async () => void (await ann.quarn('push plans')))
  await rm(join(ann.userData, 'local-cloud'), { recursive: true, maxRetries: 10 })
  await whileStarted(async () => {
    expect(await ann.refused('pull plans')).toContain('quarn republish plans')
    expect(await ann.quarn('republish plans --yes')).toContain('in the cloud again')
  })
  // As an invitation to somebody else's cloud leaves it.
  const invited = JSON.stringify({ token: 'a key', name: 'Ann', email: 'ann@example.org', userId: 'u' })
  writeFileSync(join(ann.userData, 'cli-token.json'), invited)
  await whileStarted(async () => {})
  expect(readFileSync(join(ann.userData, 'cli-token.json'), 'utf8')).toBe(invited)
})

test.concurrent('a start with a window has its cloud and account too, and without a display it goes on in the terminal', async () => {
  const ann = atTerminal('Ann', { VELLORAN_SERVICE_AUTOSTART: '0' })
  writeAt(join(ann.home, 'plans/a.txt'), 'one\n')
  const started = async (env: Record<string, string>, words: string) => {
    const running = ann.begin('start --window plans', '.', env)
    const stopped = ended(running)
    let said = ''
    for (const output of [running.stdout!, running.stderr!]) output.on('data', chunk => (said += chunk))
    await vi.waitFor(() => expect(said).toContain(words), 60_000)
    return async (signal = 'SIGINT') => {
      process.kill(running.pid!, signal)
      await stopped
      return said
    }
  }
  const end = await started({ VELLORAN_UNSEEN: '1' }, 'Velloran is open')
  expect(await ann.quarn('push plans')).toContain('in the cloud')
  // The lines hold a key, which no script in the page gets unasked.
  const person = await personAtWindow(ann.userData)
  const page = await person.window('/app/')
  const plans = JSON.stringify(join(ann.home, 'plans'))
  const invited = page.run(`velloranAPI.vaultInviteHere(${plans}, 'bob@example.org')`)
  const box = await person.window('data:text/html;charset=utf-8')
  // An answer that comes before anybody can have read it does not count.
  await wait(600)
  await box.click('Let them in')
  expect(await invited).toMatchObject({ ok: true, lines: expect.stringContaining('quarn auth join') })
  person.leave()
  // Killed, it takes the application along: that would have no cloud, and keep a next start from having its own.
  const application = JSON.parse(readFileSync(join(ann.userData, 'running.json'), 'utf8'))
  await end('SIGKILL')
  await vi.waitFor(() => expect(processAlive(application.pid)).toBe(false), 20_000)
  const endOther = await started({ DISPLAY: '', WAYLAND_DISPLAY: '' }, 'Ctrl+C ends it')
  expect(await endOther()).toContain("Velloran can't open its window here: there is no display")
})

test.concurrent('whoever is let into another cloud joins it in their window, and goes back to their own there', async () => {
  const [ann, bob] = [atTerminal('Ann'), atTerminal('Bob', { VELLORAN_SERVICE_AUTOSTART: '0' })]
  writeAt(join(ann.home, 'plans/a.txt'), 'one\n')
  writeAt(join(bob.home, 'trains/b.txt'), 'two\n')
  const running = [ann.begin('start plans'), bob.begin('start --window trains', '.', { VELLORAN_UNSEEN: '1' })]
  const stopped = running.map(ended)
  await Promise.all(running.map(({ stdout }) => once(stdout!, 'data')))
  await ann.quarn('push plans')
  await bob.quarn('push trains')
  await bob.quarn('service start')
  let said = ''
  running[1]!.stdout!.on('data', chunk => (said += chunk))
  /** What Bob does in his window, which starts again by itself at the other cloud. */
  const inWindow = async (work: (page: SeenPage) => Promise<void>, question: string, yes: string) => {
    const person = await personAtWindow(bob.userData)
    await work(await person.window('/app/'))
    const box = await person.window(question)
    said = ''
    await wait(600)
    await box.click(yes)
    await vi.waitFor(() => expect(said).toContain('Velloran is open'), 60_000)
    person.leave()
  }
  const joins = async (page: SeenPage) => {
    await page.press('Ctrl+p')
    await page.click('From a link')
    // He takes more of her lines than the key.
    await page.type(`Paste this key there: ${bobsKey(ann).trim()} Then`)
    await page.press('Enter')
  }
  await inWindow(joins, 'Go to the cloud', 'Go there')
  await bob.quarn('clone plans --into . --all')
  // The service hears the other cloud, too: what Ann sends comes by itself, and what waits goes there.
  await vi.waitFor(async () => expect(await bob.quarn('service status')).toMatch(/hears 1 project$/m), 40_000)

  writeAt(join(bob.home, 'diary/c.txt'), 'mine\n')
  await bob.quarn('init diary')
  const leaves = async (page: SeenPage) => {
    await page.press('Ctrl+p')
    await page.click('diary')
    // It would go to Ann's computer.
    await page.click('Send 1 save')
    await page.sees('Send diary there?')
    await page.press('Escape')
    await page.press('Ctrl+p')
    await page.click('trains')
    await page.sees('or in another cloud')
    await page.click('Go back to your own cloud')
  }
  await inWindow(leaves, 'Go back to your own cloud?', 'Go back')
  // What he had of Ann's goes on as his own.
  const person = await personAtWindow(bob.userData)
  const page = await person.window('/app/')
  await page.press('Ctrl+p')
  await page.click('plans')
  await page.sees('The cloud does not open this project to')
  await page.press('Ctrl+,')
  await page.click('Keep it here alone')
  await page.press('Escape')
  await page.click('Send 1 save')
  await page.sees('Everything sent')
  person.leave()
  writeAt(join(bob.home, 'trains/b.txt'), 'three\n')
  await bob.quarn('commit trains -m three')
  await vi.waitFor(async () => expect(await bob.quarn('push trains')).toContain('sent'), 60_000)
  await bob.quarn('service stop')
  for (const { pid } of running) process.kill(pid!, 'SIGINT')
  await Promise.all(stopped)
})

test.concurrent('a start without a window goes to another cloud with its person, and comes back with them', async () => {
  const [ann, bob] = [atTerminal('Ann'), atTerminal('Bob', { VELLORAN_SERVICE_AUTOSTART: '0' })]
  writeAt(join(ann.home, 'plans/a.txt'), 'one\n')
  const running = [ann.begin('start plans'), bob.begin('start')]
  const stopped = running.map(ended)
  let said = ''
  running[1]!.stdout!.on('data', chunk => (said += chunk))
  const begun = (times: number) =>
    vi.waitFor(() => expect(said.split('Ctrl+C ends it')).toHaveLength(times + 1), 60_000)
  await Promise.all([once(running[0]!.stdout!, 'data'), begun(1)])
  await ann.quarn('push plans')
  await bob.quarn('auth join', '.', {}, bobsKey(ann))
  await begun(2)
  await bob.quarn('clone plans --into . --all')
  await bob.quarn('config plans auto-push on')
  writeAt(join(ann.home, 'plans/a.txt'), 'two\n')
  await ann.quarn('commit plans -m two')
  await ann.quarn('push plans')
  const copy = join(bob.home, 'plans/a.txt')
  await vi.waitFor(() => expect(readFileSync(copy, 'utf8')).toBe('two\n'), 60_000)

  await bob.quarn('auth logout')
  await begun(3)
  expect(said.split('your cloud runs on this computer')).toHaveLength(3)
  for (const { pid } of running) process.kill(pid!, 'SIGINT')
  expect((await Promise.all(stopped)).map(({ status }) => status)).toEqual([0, 0])
})
