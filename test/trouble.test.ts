/*
 * Runs the `quarn` command line the way a person at a terminal would and checks what it prints and
 * what lies on disk when something gets in the way: no network, no room, a clash, a process that
 * is killed. Every person has a home folder from `atTerminal`, and the paths in commands, `write`
 * and `read` start there. Commands expected to fail go through `refused`; `begin` with `ended`
 * serves where the error output or the exit status counts, or where the process is stopped on its
 * way. Most of the setup is a first save by `init`, so the next commit is number 2.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { startCloud } from './support/cloud.ts'
import { writeAt } from './support/folder-with.ts'
import { atTerminal, ended, killAll, type Terminal } from './support/quarn.ts'

/**
 * Started once while the file loads and shared by the tests below. Those that use it sign in under
 * names that no other test signs in with, so their projects do not mix.
 */
const cloud = await startCloud()

const write = ({ home }: Terminal, path: string, text: string) => writeAt(join(home, path), text)
const read = ({ home }: Terminal, path: string) => readFileSync(join(home, path), 'utf8')

test('the network fails and comes back: work goes on, and nothing is sent twice or lost', async () => {
  const ann = atTerminal('Ann', cloud.account('Ann').env)
  write(ann, 'plans/a.txt', 'one\n')
  await ann.quarn('init plans')
  // Two programs may both make the cloud copy.
  await Promise.all([ann.quarn('push plans'), ann.quarn('push plans')])
  // From here until `cloud.start()` only work on this machine can succeed: commit, a new branch,
  // status and log, but no push or pull.
  await cloud.kill()
  write(ann, 'plans/a.txt', 'two\n')
  await ann.quarn('commit plans -m "on the train"')
  expect(await ann.refused('push plans')).toContain('cannot be reached')
  expect(await ann.refused('pull plans')).toContain('cannot be reached')
  await ann.quarn('branch plans new draft')
  for (const words of [
    'branch plans delete draft',
    'obliterate plans a.txt --yes',
    'push plans --to other --only a.txt',
  ])
    expect(await ann.refused(words)).toContain('cannot be reached from this machine right now, so nothing was changed')
  expect(read(ann, 'plans/a.txt')).toBe('two\n')
  // The save of `init` went out with the two pushes above, so only the one made while the cloud
  // was away is counted: 1, not 2.
  expect(await ann.quarn('status plans')).toContain('1 save not sent yet')
  expect(await ann.quarn('log plans')).toContain('on the train')
  await cloud.start()
  expect(await ann.quarn('push plans')).toContain('sent 1 save')
  // The first push must have noted what arrived, or this one would send the same save again.
  expect(await ann.quarn('push plans')).toContain('everything was sent before')
  expect(await ann.quarn('status plans --cloud')).toContain('the same as in the cloud')
  for (const words of ['pull plans', 'push plans', 'pull plans --all'])
    expect(await ann.refused(words, '.', { VELLORAN_TOKEN: 'ended' })).toContain('quarn auth login')
})

test('a full disk: nothing is half done, and the same command works once there is room', async () => {
  const eve = atTerminal('Eve', cloud.account('Eve').env)
  // Handed to single commands, which then act as if the disk were nearly full. Their repeats
  // further down leave it out and go through.
  const full = { VELLORAN_FREE_BYTES: '1000' }
  write(eve, 'plans/a.txt', 'one\n')
  expect(await eve.refused('init plans', '.', full)).toContain('Clear some space')
  // The listing would show a `.quarn` folder too, so a refused `init` has to leave the folder just
  // as it was.
  expect(readdirSync(join(eve.home, 'plans'))).toEqual(['a.txt'])
  await eve.quarn('init plans')
  await eve.quarn('push plans')
  write(eve, 'plans/a.txt', 'two\n')
  write(eve, 'plans/docs/b.txt', 'b')
  expect(await eve.refused('commit plans -m two', '.', full)).toContain('Clear some space')
  expect(await eve.refused('clone plans --into second --all', '.', full)).toMatch(/free|space/)
  expect([read(eve, 'plans/a.txt'), existsSync(join(eve.home, 'second/plans/a.txt'))]).toEqual(['two\n', false])
  // `init` made save 1. Getting number 2 here shows that the refused commit did not use up a
  // number.
  expect(await eve.quarn('commit plans -m two')).toContain('saved #2')
  await eve.quarn('push plans')
  await eve.quarn('clone plans --into second --all')
  expect(read(eve, 'second/plans/a.txt')).toBe('two\n')
  const [link] = /http\S+/.exec(await eve.quarn('visibility plans'))!
  await eve.quarn('config download-limit 1b')
  expect(await eve.quarn(`clone ${link} --into third --all`)).toContain('over your download limit')
  const some = await ended(eve.begin(`clone ${link} --into fourth --folders docs --files a.txt`))
  expect(some.err).toContain('holds only the folders yet')
})

test('whoever changed a file on two computers is told how to choose one of the versions, which are both theirs', async () => {
  // One account at two homes: the clash is between two computers of the same person, so the
  // author's name cannot tell the versions apart.
  const [desk, train] = [0, 1].map(() => atTerminal('Jo', cloud.account('Jo').env)) as [Terminal, Terminal]
  write(desk, 'notes/a.txt', 'one\n')
  await desk.quarn('init notes')
  await desk.quarn('push notes')
  await train.quarn('clone notes --into . --all')
  for (const [at, text] of [
    [desk, 'at the desk\n'],
    [train, 'on the train\n'],
  ] as const) {
    write(at, 'notes/a.txt', text)
    await at.quarn('commit notes')
  }
  // The desk sends first, so its text is what the cloud has when the train pulls, and the train's
  // own text becomes the `other` version. That is why `resolve notes other` further down ends with
  // `on the train`.
  await desk.quarn('push notes')
  await train.quarn('pull notes')
  expect(await train.quarn('swap notes')).toContain('`quarn resolve notes kept|other|both <path>` settles it')
  // Before the clash nobody has settled it.
  for (const [words, told] of [
    ['pull notes 1', ''],
    ['pull notes', '1 file in two versions now'],
  ] as const) {
    const { err } = await ended(train.begin(words))
    expect(err).not.toContain('settled')
    expect(err).toContain(told)
  }
  await train.quarn('resolve notes other a.txt')
  expect(read(train, 'notes/a.txt')).toBe('on the train\n')

  // What a deleted cloud copy had more is not there to get.
  await desk.quarn('status notes --cloud')
  await desk.quarn('delete notes --yes')
  // The line has to end right after `only`; a count of saves still to get behind it would fail
  // here.
  expect(await desk.quarn('status notes')).toContain('; on this computer only\n')
})

test('a staged file without a change left does not pass for a folder without changes', async () => {
  const ida = atTerminal('Ida')
  for (const path of ['plans/a.txt', 'plans/b.txt']) write(ida, path, 'one\n')
  await ida.quarn('init plans')
  write(ida, 'plans/a.txt', 'two\n')
  await ida.quarn('add plans a.txt')
  // `a.txt` is now staged but equal to the last save, while `b.txt` differs and is not staged. A
  // commit with something staged takes just that, so it finds no change and has to say why.
  write(ida, 'plans/a.txt', 'one\n')
  write(ida, 'plans/b.txt', 'two\n')
  expect(await ida.quarn('commit plans')).toContain('nothing staged has changed')
  // With nothing staged the commit takes the whole folder again, and the change to `b.txt` becomes
  // save 2.
  await ida.quarn('unstage plans .')
  expect(await ida.quarn('commit plans')).toContain('saved #2')
})

test('somebody makes a folder another project: who sends work in it keeps it, and hears that no save takes it', async () => {
  const [gil, ida] = ['Gil', 'Ida'].map(name => atTerminal(name, cloud.account(name).env)) as [Terminal, Terminal]
  const team = cloud.team('Isles', 'gil@example.com:admin', 'ida@example.com:editor')
  write(gil, 'plans/isles/a.txt', 'one\n')
  await gil.quarn('init plans')
  await gil.quarn(`push plans --team ${team}`)
  const { cloudOnly } = JSON.parse(await ida.quarn('list --json'))
  await ida.quarn(`clone ${cloudOnly[0].slug} --into . --all`)
  write(ida, 'plans/isles/b.txt', 'two\n')
  // Ida saves this before she hears that `isles` became a project of its own. Her push has to
  // bring the two together: the file stays on her disk, and the output names it.
  await ida.quarn('commit plans -m two')
  await gil.quarn('subprojects plans make isles')
  await gil.quarn('push plans')
  for (const command of ['bundle create', 'archive'])
    expect((await ended(gil.begin(`${command} plans -o plans.out`))).err).toContain('so not in it: isles')
  const { err } = await ended(ida.begin('push plans'))
  expect(err).toContain('in no save, as another project fills their folder: isles/b.txt')
  expect(read(ida, 'plans/isles/b.txt')).toBe('two\n')
  // She has no copy of it.
  expect(await ida.quarn('subprojects plans')).toContain('isles  from plans-isles')
})

test('a name that a save has nothing of is no file that does not differ', async () => {
  const una = atTerminal('Una')
  write(una, 'names/a.txt', 'a')
  await una.quarn('init names')
  write(una, 'names/b.txt', 'b')
  await una.quarn('commit names -m more')
  expect(await una.refused('pull names 1 --only c.txt')).toContain('not in that save: c.txt')
  // Save 1 has neither name, but `b.txt` is in the folder and so differs from that save. One name
  // that applies is enough for the command to go through, unlike `c.txt` alone above.
  expect(await una.quarn('pull names 1 --only b.txt,c.txt')).toContain('took b.txt')
  expect(await una.quarn('pull names 1 --only a.txt')).toContain('nothing of it differs')
})

test('a process killed in the middle: the next command finds everything and goes on', async () => {
  const dan = atTerminal('Dan', cloud.account('Dan').env)
  const files = Array.from({ length: 300 }, (_, at) => `plans/many/${at}.txt`)
  write(dan, 'plans/a.txt', 'one\n')
  await dan.quarn('init plans')
  await dan.quarn('push plans')
  // Makes commit and push long enough to be killed at different points: `plans/many/0.txt` with
  // its line break is 17 bytes, 200 times over 3400, and there are 300 such files.
  for (const file of files) write(dan, file, `${file}\n`.repeat(200))
  for (const words of ['commit plans -m many', 'push plans']) {
    for (const after of [250, 600, 1000]) {
      const running = dan.begin(words)
      // Waits for the end from the start on, so that a command which is over before the delay has
      // passed is noticed as well.
      const stopped = ended(running)
      await wait(after)
      killAll(running)
      await stopped
    }
    await dan.quarn(words)
  }
  expect(await dan.quarn('status plans --cloud')).toContain('the same as in the cloud')

  // A clone is carried on where it lies, whether it was killed or stopped with Ctrl+C; one that starts elsewhere begins anew.
  for (const [into, signal, status, start] of [
    ['second', 'SIGKILL', null, ''],
    ['third', 'SIGINT', 130, ''],
    ['fourth', 'SIGKILL', null, ' --branch main'],
  ] as const) {
    // Holds back the pieces for a minute, so the clone is caught after its copy is begun and
    // before it is complete. `cloud.clear()` lifts this for the second try.
    await cloud.rule({ path: '/v1/engine/pieces', delayMs: 60_000 })
    // Node gives null as the exit status of a process that a signal ended. After Ctrl+C the
    // program ends by itself with 130, by the shell convention 128 plus 2 for SIGINT.
    expect(await stopClone(dan, into + start, signal)).toBe(status)
    await cloud.clear()
    const copy = join(dan.home, into, 'plans')
    // Ctrl+C puts what came so far aside.
    for (const words of signal === 'SIGKILL' ? ['status', 'init --yes'] : [])
      expect(await dan.refused(words, `${into}/plans`)).toContain('was cut short')
    expect(await dan.quarn(`clone plans --into ${into}${start} --all`)).toBe(`copied to ${copy}\n`)
    for (const file of files)
      expect(readFileSync(join(copy, file.slice('plans/'.length)), 'utf8')).toBe(read(dan, file))
    // What Ctrl+C put aside must be gone as well once the clone is complete.
    expect(readdirSync(join(dan.home, into))).toEqual(['plans'])
  }
})

/** Stops a clone, with all that it started, as soon as its copy is begun; answers its exit status. */
async function stopClone(person: Terminal, into: string, signal: 'SIGKILL' | 'SIGINT'): Promise<number | null> {
  const running = person.begin(`clone plans --into ${into} --all`)
  const stopped = ended(running)
  // `into` may carry options, as in `fourth --branch main`, so only the part before the first
  // space is the folder. The `id` file is the sign that the copy is begun.
  while (!existsSync(join(person.home, into.split(' ', 1)[0]!, 'plans', '.quarn', 'id'))) await wait(5)
  // A negative number signals the whole process group, which reaches the children too. It needs
  // `begin` to start the command as the leader of its own group.
  process.kill(-running.pid!, signal)
  return (await stopped).status
}
