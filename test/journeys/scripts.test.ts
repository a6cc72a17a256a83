import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeAt } from '../support/folder-with.ts'
import { atTerminal, ended } from '../support/quarn.ts'
import { tempFolder } from '../support/temp-folder.ts'

/** Nobody answers there. */
const NO_CLOUD = { VELLORAN_AUTH_ORIGIN: 'http://127.0.0.1:9', VELLORAN_HUB_ORIGIN: 'http://127.0.0.1:9' }

test('scripts get one JSON text, also of a refusal, and words beside it', async () => {
  const ann = atTerminal('Ann', NO_CLOUD)
  writeAt(join(ann.home, 'plans/a.txt'), 'one\n')
  const run = (words: string) => ended(ann.begin(words))
  await ann.quarn('init plans')
  const saved = await run('commit plans a.txt --json')
  expect([saved.status, JSON.parse(saved.out)]).toEqual([
    1,
    { ok: false, code: 'not_changed', unknown: ['a.txt'], error: saved.err.trim() },
  ])
  for (const words of ['nonsense', 'save', 'log --nonsense', 'clone', 'resolve plans', 'pull plans 1 --only=']) {
    const { status, out } = await run(`${words} --json`)
    expect([words, status, JSON.parse(out)]).toMatchObject([words, 2, { ok: false }])
  }
  writeAt(join(ann.home, '-dash.txt'), '')
  expect((await run('diff -dash.txt')).err).toContain('the file is ./-dash.txt')
  writeAt(join(ann.home, 'plans/a.txt'), 'two\n')
  expect(JSON.parse((await run('commit plans --json')).out)).toMatchObject({ ok: true, saved: true, number: 2 })
  expect(await ann.refused('push nowhere')).toBe(
    'no project is named nowhere, and this folder is in none: `quarn list` shows them\n',
  )

  // What became of an earlier push is told once, beside the answer of whatever command comes next.
  const file = join(ann.userData, 'vault/projects.json')
  const list = JSON.parse(readFileSync(file, 'utf8'))
  list.projects[0].lastVerdict = {
    save: 'a'.repeat(64),
    verdict: 'superposed',
    paths: ['a.txt'],
    at: 1,
    cliTold: false,
  }
  writeFileSync(file, JSON.stringify(list))
  const first = await run('log plans --json')
  expect(JSON.parse(first.out)).toMatchObject({ ok: true, saves: [{ number: 2 }, { number: 1 }] })
  expect(first.err).toContain('both versions are kept')
  expect((await run('log plans')).err).toBe('')
})

test('a command that a server hangs up on fails with a word', async () => {
  const server = createServer(socket => socket.destroy()).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const ann = atTerminal('Ann', { VELLORAN_AUTH_ORIGIN: origin, VELLORAN_HUB_ORIGIN: origin, VELLORAN_TOKEN: 'key' })
  expect(await ann.refused('auth status')).toContain('cannot be reached')
  server.close()
})

test('what `diff` prints is a patch, also of files that were moved, made or emptied', async () => {
  const ann = atTerminal('Ann', NO_CLOUD)
  const plans = join(ann.home, 'plans')
  const old = { 'moved.txt': '1\n2\n3\n\n', 'gone.txt': 'gone\n', 'a.txt': 'one\n' }
  for (const [path, text] of Object.entries(old)) writeAt(join(plans, path), text)
  await ann.quarn('init plans')
  renameSync(join(plans, 'moved.txt'), join(plans, 'there.txt'))
  rmSync(join(plans, 'gone.txt'))
  await ann.quarn('commit plans')
  writeFileSync(join(plans, 'there.txt'), '1\ntwo\n3\n\n')
  for (const [path, text] of [
    ['empty.txt', ''],
    ['new.txt', 'new\n'],
    ['a.txt', ''],
  ])
    writeAt(join(plans, path!), text!)
  for (const path of ['new.txt', 'there.txt']) chmodSync(join(plans, path), 0o755)
  const patch = await ann.quarn('diff plans --from 1')
  const before = tempFolder('before')
  for (const [path, text] of Object.entries(old)) writeAt(join(before, path), text)
  execFileSync('git', ['apply'], { cwd: before, input: patch })
  const now = ['a.txt', 'empty.txt', 'new.txt', 'there.txt']
  expect(readdirSync(before).sort()).toEqual(now)
  const fileIn = (folder: string, path: string) => [
    readFileSync(join(folder, path), 'utf8'),
    statSync(join(folder, path)).mode & 0o100,
  ]
  for (const path of now) expect(fileIn(before, path)).toEqual(fileIn(plans, path))
  expect(await ann.quarn('diff plans moved.txt --from 1 --names')).toBe('R  there.txt  (was moved.txt)\n')
  expect(await ann.refused('show plans there.txt 1')).toContain('where it was called moved.txt')
  expect(await ann.refused('diff plans nowhere.txt')).toBe('nowhere.txt is not here, and no save holds it\n')
  for (const command of ['diff', 'shared', 'show', 'restore', 'obliterate --yes'])
    expect(await ann.refused(`${command} plans ..`)).toBe('.. is not in the project plans\n')

  writeFileSync(join(plans, 'new.txt'), Buffer.from('\ufeffas PowerShell writes\n', 'utf16le'))
  expect(await ann.quarn('diff plans new.txt')).toContain('+as PowerShell writes')
  truncateSync(join(ann.home, 'plans/new.txt'), 2 ** 31 + 1)
  expect(await ann.quarn('diff plans new.txt')).toContain('new.txt: too large to show line by line')

  // A history that can't be read is not told as none.
  writeFileSync(join(plans, '.quarn/store.db'), 'no database')
  for (const words of ['log plans', 'log plans a.txt', 'status plans', 'show plans a.txt 1'])
    expect(await ann.refused(words)).toMatch(/^the history of plans could not be read: .*damaged/)
})
