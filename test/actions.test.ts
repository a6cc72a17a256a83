import type { ChildProcess } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { processAlive } from '../src/base/process-alive.ts'
import { startCloud } from './support/cloud.ts'
import { writeAt } from './support/folder-with.ts'
import { atTerminal, ended, killAll, type Terminal } from './support/quarn.ts'

const cloud = await startCloud()
const ann = atTerminal('Ann', cloud.account('Ann').env)
const bob = atTerminal('Bob', cloud.account('Bob').env)
const begun: ChildProcess[] = []
afterEach(() => begun.splice(0).forEach(killAll))

const write = (path: string, text: string) => writeAt(join(ann.home, 'pump', path), text)
const read = (path: string) => readFileSync(join(ann.home, 'pump', path), 'utf8')

const BUILD = `
name: Build
on: { push: { branches: [main], paths: [src] } }
runs-on: team
shell: sh
needs: { read: [src], write: [out], secrets: [API_TOKEN] }
save: { message: "Build {version} of {count} file(s)" }
steps:
  - run: |
      mkdir -p out
      cat src/*.txt > out/all.txt
      echo "-----BEGIN PRIVATE KEY-----" > out/site-key
      echo "version=7" >> "$QUARN_OUTPUT"
      echo "the key is $API_TOKEN"
      printf '%s' "$API_TOKEN" | base64
`

const LOST = `
on: { push: { paths: [.quarnignore] } }
runs-on: team
needs: { read: [src], write: ["built/**"] }
steps: [{ run: "mkdir -p built; cat src/*.txt > built/all.txt" }]
`

test("a push has a colleague's machine build, and the result comes back", async () => {
  write('src/a.txt', 'one\n')
  write('notes.txt', 'not for the build\n')
  await ann.quarn('init pump -m first')
  await ann.quarn('push pump --wait')
  const id = await idOf(ann)
  cloud.share(id, 'bob@example.com', 'write')

  // Without his yes, Bob's machine runs nothing.
  expect(await bob.refused(`runner start ${id}`)).toContain("needs the person's yes")
  const runner = startRunner(bob, `runner start ${id} --name bob-box --enroll ${cloud.enroll('bob@example.com')}`)
  await runner.says(/Ctrl\+C ends it/)

  write('.velloran/actions/build.yml', BUILD.replace('runs-on', 'run-on'))
  expect(await ended(ann.begin('runs pump'))).toMatchObject({
    out: 'no run yet\n',
    err: expect.stringContaining(
      'nothing runs .velloran/actions/build.yml as it is: `quarn actions pump check` tells why',
    ),
  })
  write('.velloran/actions/build.yml', BUILD)
  write('src/b.txt', 'two\n')
  expect(await ann.quarn('actions pump')).toContain('a save on main touching src; by hand  (runs on team)')
  await ann.quarn('commit pump -m two')
  await ann.quarn('push pump --wait')
  await runner.says(/build: not claimed \(the secret API_TOKEN is not set/)
  await ann.quarn('action-secrets pump set API_TOKEN', '.', {}, 'tops3cret-value\n')
  expect(await ann.quarn('action-secrets pump')).toBe('API_TOKEN\n')
  await runner.says(/build run 1: ok/)

  await ann.quarn('pull pump')
  expect(read('out/all.txt')).toBe('one\ntwo\n')
  expect(await ann.quarn('log pump -n 1')).toContain('Build 7 of 1 file(s)')
  expect(await ann.quarn('runs pump')).toMatch(/^#1 .* ok {7}build on main {2}\(by bob-box, /)
  const log = await ann.quarn('runs pump log 1')
  expect(log).toContain('the key is ***\n***')
  expect(log).not.toContain('tops3cret')
  expect([log.includes('a private key: out/site-key'), readdirSync(join(ann.home, 'pump/out'))]).toEqual([
    true,
    ['all.txt'],
  ])
  expect(existsSync(join(bob.userData, 'runner/work', id, 'build/notes.txt'))).toBe(false)

  // What the project ignores comes back in no save, and the run tells why.
  write('.quarnignore', `${read('.quarnignore')}\nbuilt/\n`)
  write('.velloran/actions/lost.yml', LOST)
  await ann.quarn('commit pump -m "build elsewhere, too"')
  await ann.quarn('push pump --wait')
  await runner.says(/lost run \d+: nothing \(no save takes built: the project's \.quarnignore leaves it out\)/)

  // Switched off in another terminal, it takes nothing more.
  await bob.quarn(`runner stop ${id}`)
  await ann.quarn('actions pump run build')
  await runner.says(/this machine was switched off/)
  await vi.waitUntil(() => runner.child.exitCode === 0, 120_000)
  expect(await ann.quarn('runs pump')).toMatch(/^#3 .* offered /)
})

/** Waits in its machine's home folder until the test lets it go on, as long work would. */
const LONG = `
on: { push: { paths: [src] } }
runs-on: team
needs: { read: [src], write: [out] }
steps:
  - run: echo $$ > "$HOME/step"; until test -e "$HOME/go"; do sleep 0.1; done
  - run: mkdir -p out; cat src/* > out/long.txt
`
const AFTER = `
on: { action: long }
runs-on: team
needs: { read: [out], write: [report] }
steps: [{ run: "mkdir -p report; wc -l < out/long.txt > report/lines.txt" }]
`
const NIGHTLY = `
on: { schedule: "0 3 * * *" }
runs-on: team
steps: [{ run: "echo good night" }]
`

test('runs outlive a machine that dies, a branch that moves on, and people who must agree first', async () => {
  const eve = atTerminal('Eve', cloud.account('Eve').env)
  const box = atTerminal('Box', cloud.account('Eve').env)
  const dan = atTerminal('Dan', cloud.account('Dan').env)
  const at = ({ home }: Terminal, path: string) => join(home, 'plans', path)
  writeAt(at(eve, 'src/a.txt'), 'one\n')
  await eve.quarn('init plans -m first')
  await eve.quarn('push plans --wait')
  const id = await idOf(eve)
  cloud.share(id, 'dan@example.com', 'write')
  await dan.quarn('clone plans --into . --all')
  const start = (machine: Terminal, owner: string) =>
    startRunner(machine, `runner start ${id} --enroll ${cloud.enroll(`${owner}@example.com`)}`)

  // Dan's machine takes the run and loses its power. What it had begun ends with it, and another machine has the run.
  const lost = start(dan, 'dan')
  await lost.says(/Ctrl\+C ends it/)
  writeAt(at(eve, '.velloran/actions/long.yml'), LONG)
  writeAt(at(eve, '.velloran/actions/after.yml'), AFTER)
  writeAt(at(eve, '.velloran/actions/nightly.yml'), NIGHTLY)
  writeAt(at(eve, 'src/b.txt'), 'two\n')
  await eve.quarn('commit plans -m two')
  await eve.quarn('push plans --wait')
  const step = await textAt(join(homeOf(dan), 'step'))
  killAll(lost.child)
  await vi.waitUntil(() => !processAlive(Number(step)), 120_000)
  await cloud.switches({ runSilenceMs: 0 })
  await vi.waitUntil(async () => (await eve.quarn('runs plans')).includes('offered'), 120_000)
  await cloud.clear()
  const runner = start(box, 'eve')
  await textAt(join(homeOf(box), 'step'))

  // The branch moves on meanwhile: the run is made again for the newest save, and then the one that follows it.
  writeAt(at(eve, 'src/c.txt'), 'three\n')
  await eve.quarn('commit plans -m three')
  await eve.quarn('push plans --wait')
  writeAt(join(homeOf(box), 'go'), '')
  await runner.says(/long run 1: stale .*\n.*\n {2}long run 2: ok/)
  await runner.says(/after run 3: ok/)
  await eve.quarn('pull plans')
  expect(readFileSync(at(eve, 'report/lines.txt'), 'utf8').trim()).toBe('3')

  // What Dan sets off runs on Eve's machine once she has seen what that is, and said yes.
  await dan.quarn('pull plans')
  writeAt(at(dan, 'src/d.txt'), 'four\n')
  await dan.quarn('commit plans -m four')
  await dan.quarn('push plans --wait')
  await vi.waitUntil(async () => (await eve.quarn('runs plans')).includes('waits for approval'), 120_000)
  expect(await eve.refused('actions plans approve long')).toMatch(
    / {2}\$ mkdir -p out; cat src\/\* > out\/long\.txt\n.*--yes/s,
  )
  expect(runner.said()).not.toContain('long run 4')
  await eve.quarn('actions plans approve long --yes')
  await runner.says(/long run 4: ok/)

  // Night falls.
  await cloud.switches({ clockOffsetMs: 24 * 60 * 60 * 1000 })
  await runner.says(/nightly run \d+: ok/)
})

/** What steps know as the home folder on somebody's machine. */
function homeOf({ userData }: Terminal): string {
  return resolve(userData, '../../..')
}

async function textAt(file: string): Promise<string> {
  await vi.waitUntil(() => existsSync(file) && readFileSync(file, 'utf8') !== '', 120_000)
  return readFileSync(file, 'utf8').trim()
}

async function idOf({ quarn }: Terminal): Promise<string> {
  const { projects } = JSON.parse(await quarn('list --json')) as { projects: { repoId: string }[] }
  return projects[0]!.repoId
}

function startRunner({ begin }: Terminal, words: string) {
  const child = begin(words)
  begun.push(child)
  let said = ''
  for (const stream of [child.stdout!, child.stderr!]) stream.on('data', text => (said += text))
  return {
    child,
    said: () => said,
    async says(words: RegExp): Promise<void> {
      for (const end = Date.now() + 40_000; !words.test(said); await wait(50)) {
        if (Date.now() > end || child.exitCode !== null) throw new Error(`the runner never said ${words}:\n${said}`)
      }
    },
  }
}
