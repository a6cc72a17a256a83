import { execFileSync, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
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
import { startCloud } from './support/cloud.ts'
import { writeAt } from './support/folder-with.ts'
import { canBeOthers } from './support/other-users.ts'
import { HOUSE } from './support/person.ts'
import { atTerminal, ended } from './support/quarn.ts'
import { tempFolder } from './support/temp-folder.ts'

/** Nobody answers there. */
const NO_CLOUD = { VELLORAN_AUTH_ORIGIN: 'http://127.0.0.1:9', VELLORAN_HUB_ORIGIN: 'http://127.0.0.1:9' }

const cloud = await startCloud()
const eve = atTerminal('Eve', cloud.account('Eve').env)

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
  // As a script does each night.
  expect(await ann.quarn('commit .', 'plans')).toBe('nothing has changed since the last save\n')
  for (const words of ['nonsense', 'save', 'log --nonsense', 'clone', 'resolve plans', 'pull plans 1 --only=']) {
    const { status, out } = await run(`${words} --json`)
    expect([words, status, JSON.parse(out)]).toMatchObject([words, 2, { ok: false }])
  }
  writeAt(join(ann.home, '-dash.txt'), '')
  expect((await run('diff -dash.txt')).err).toContain('the file is ./-dash.txt')
  expect((await run('resolve plan.txt notes.txt theirs')).err).toContain(
    'As in: quarn resolve theirs plan.txt notes.txt',
  )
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

test('words in another place than the tool has them are understood, or put right', async () => {
  const ann = atTerminal('Ann', NO_CLOUD)
  writeAt(join(ann.home, 'plans/a.txt'), 'one\n')
  await ann.quarn('init plans')
  writeAt(join(ann.home, 'plans/b.txt'), 'two\n')
  await ann.quarn('commit', 'plans')
  const first = await ann.quarn('show . 1', 'plans')
  expect([first.includes('a.txt'), first.includes('b.txt')]).toEqual([true, false])
  expect(await ann.quarn('show 1', 'plans')).toBe(first)
  const said = async (words: string) => (await ended(ann.begin(words, 'plans'))).err
  expect(await said('branch draft')).toContain('quarn branch new draft')
  expect(await said('branch delete main')).toBe('you are on main: switch to another branch first\n')
  expect(await said('commit a.txt "the first"')).toContain('quarn commit a.txt -m "the first"')
  expect(await said('diff 1 main')).toContain('quarn diff --from 1 --to main')
  expect(await said('log main')).toContain('main is a branch')
  expect(await said('log -5')).toContain('quarn log -n 5')
  expect(await said('tag v1.0')).toContain('to put a word on a save')
  // Further words were passed over, and a day's end taken for a time of it.
  for (const words of ['restore a.txt 2027-01-31 14:05', 'show a.txt 1 b.txt', 'log a.txt b.txt'])
    expect(await said(words)).toMatch(/^one (path|file)/)
  expect(await said('resolve a.txt mine')).toContain('quarn resolve mine a.txt')
  expect(await said('ignore *.o')).toContain('.quarnignore')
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

  // What was erased hides no other file.
  await ann.quarn('obliterate plans gone.txt --yes')
  const rest = await ann.quarn('diff plans --from 1')
  expect(rest).toContain('gone.txt: its text was erased from the history\n')
  expect(rest).toContain('+two')

  writeFileSync(join(plans, 'new.txt'), Buffer.from('\ufeffas PowerShell writes\n', 'utf16le'))
  expect(await ann.quarn('diff plans new.txt')).toContain('+as PowerShell writes')
  truncateSync(join(ann.home, 'plans/new.txt'), 2 ** 31 + 1)
  expect(await ann.quarn('diff plans new.txt')).toContain('new.txt: too large to show line by line')

  // A history that can't be read is not told as none.
  writeFileSync(join(plans, '.quarn/store.db'), 'no database')
  const reading = [
    'log plans',
    'log plans a.txt',
    'status plans',
    'diff plans',
    'show plans a.txt',
    'show plans a.txt 1',
  ]
  for (const words of [...reading, 'pin plans 1', 'obliterate plans moved.txt --yes'])
    expect(await ann.refused(words)).toMatch(/^the history of plans could not be read: .*damaged/)
})

test('a folder that guests of a project would lose becomes another one only once that is agreed to', async () => {
  writeAt(join(eve.home, 'garden/plants/a.txt'), 'a\n')
  writeAt(join(eve.home, 'garden/b.txt'), 'b\n')
  await eve.quarn('init garden')
  await eve.quarn('push garden')
  const { email, env } = cloud.account('Fay')
  cloud.share('garden', email, 'write')
  const make = 'subprojects garden make plants'
  const fay = atTerminal('Fay', env)
  await fay.quarn('clone garden --all')
  expect(await fay.refused(make)).toMatch(/^plants would belong to the team of garden, and you are not on it/)
  expect(await eve.refused(make)).toMatch(/^Fay, with whom this project is shared, would lose plants /)
  expect(await eve.quarn(`${make} --yes`)).toContain('plants is the project')
})

test('a command that an answer names is for the project that was asked about', async () => {
  writeAt(join(eve.home, 'lamps/old/a.txt'), 'a\n')
  await eve.quarn('init lamps')
  expect(await eve.quarn('branch lamps new dim')).toContain('`quarn branch lamps switch dim`')
  writeAt(join(eve.home, 'lamps/old/a.txt'), 'b\n')
  await eve.quarn('commit lamps -m b')
  expect(await eve.quarn('restore lamps old 1')).toContain('`quarn commit lamps`')
})

test('options and words that would be passed over are refused: something else than asked would come', async () => {
  writeAt(join(eve.home, 'tools/a.txt'), 'a\n')
  await eve.quarn('init tools')
  for (const [words, why] of [
    ['pull tools --all --folders a', '--all or --folders: one of them at a time'],
    ['pull tools 1 --folders a', '--folders takes no save'],
    ['pull tools --to elsewhere', '--to goes with --extract'],
    ['restore tools a.txt 1 --save 1', 'one path and one save'],
    ['restore tools --reset', '--reset goes with --save'],
    ['bundle clone tools.bundle second', '--into says where it goes'],
    ['subprojects tools remove old plans', 'blanks in a name need quotes'],
    ['shared tools a.txt b.txt', 'one file or folder at a time'],
  ])
    expect(await ended(eve.begin(words!))).toMatchObject({ status: 2, out: '', err: expect.stringContaining(why!) })
})

test('a new file where a partial copy keeps nothing is named until a save takes it', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'pump', 'plan.txt'), 'pump\n')
  writeAt(join(ann.home, 'pump', 'drawings', 'a.txt'), 'a\n')
  await ann.quarn('init pump -m first')
  await ann.quarn('sparse-checkout pump --mode exclude --set drawings')
  expect(await ann.quarn('status pump')).not.toContain('in no save')

  writeAt(join(ann.home, 'pump', 'drawings', 'new one.txt'), 'new\n')
  writeAt(join(ann.home, 'pump', 'drawings', '.env'), 'never shared')
  expect(await ann.quarn('status pump')).toMatch(
    /in no save, .*: drawings\/new one\.txt \(`quarn sparse-checkout pump add/,
  )
  expect(await ann.refused('commit pump "drawings/new one.txt"')).toContain(
    'this copy does not keep drawings/new one.txt',
  )

  await ann.quarn('sparse-checkout pump add "drawings/new one.txt"')
  expect(await ann.quarn('sparse-checkout pump')).toMatch(
    /all but:\n {2}drawings\/\nand of these it does keep:\n {2}drawings\/new one/,
  )
  await ann.quarn('commit pump -m "a drawing"')
  expect(await ann.quarn('show pump "drawings/new one.txt"')).toBe('new\n')
  expect(await ann.quarn('show pump drawings')).not.toContain('.env')
})

test('a private key is told as such before a save leaves it out', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'pump', 'plan.txt'), 'pump\n')
  await ann.quarn('init pump')
  writeAt(join(ann.home, 'pump', 'server.key'), '-----BEGIN PRIVATE KEY-----\n')
  writeAt(join(ann.home, 'pump', 'other.key'), 'of a piano\n')
  const told = await ann.quarn('status pump')
  expect(told).toContain('  A  other.key\n')
  expect(told).toContain('     server.key  (held out of saves: a private key)\n')
})

test('whoever deleted a folder and saved so is told which save still has it', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'pump', 'drawings', 'a.txt'), 'a\n')
  await ann.quarn('init pump -m first')
  rmSync(join(ann.home, 'pump', 'drawings'), { recursive: true })
  for (const text of ['one', 'two', 'three', 'four', 'five']) {
    writeAt(join(ann.home, 'pump', 'plan.txt'), text)
    await ann.quarn(`commit pump -m ${text}`)
  }
  expect(await ann.refused('restore pump drawings')).toContain('`quarn restore pump drawings 1` brings it back')
  expect(await ann.refused('restore pump nowhere')).not.toContain('brings it back')
  expect(await ann.quarn('show pump drawings 1')).toBe('drawings/a.txt\n')
  expect(await ann.quarn('show pump 1')).toBe(await ann.quarn('show pump . 1'))
  expect(await ann.refused('show pump drawings/a.txt')).toContain('quarn show pump drawings/a.txt 1')
  expect(await ann.refused('log pump drawings')).toContain('drawings is a folder')
  await ann.quarn('restore pump drawings 1')
  expect(existsSync(join(ann.home, 'pump', 'drawings', 'a.txt'))).toBe(true)
})

test('whoever brings an earlier never-share list back is told what saves take from then on', async () => {
  const ann = atTerminal('Ann')
  const list = join(ann.home, 'pump', '.quarnignore')
  writeAt(list, '*.tmp\n')
  writeAt(join(ann.home, 'pump', 'plan.txt'), 'pump\n')
  await ann.quarn('init pump -m first')
  writeAt(list, '*.tmp\nown.cfg\n')
  await ann.quarn('commit pump -m mine')
  const restored = await ended(ann.begin('restore pump .quarnignore 1'))
  expect(restored.err).toContain('no longer on the never-share list: own.cfg')
})

test('a file is not told as restored while a folder has its place', async () => {
  const ann = atTerminal('Ann')
  const plan = join(ann.home, 'pump', 'plan.txt')
  writeAt(plan, 'pump\n')
  await ann.quarn('init pump')
  rmSync(plan)
  writeAt(join(plan, 'new.txt'), 'new\n')
  for (const path of ['plan.txt', '.'])
    expect(await ann.refused(`restore pump ${path}`)).toContain('plan.txt is a folder now')
})

test('a new project names what its first save leaves out', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'site', 'package.json'), '{}')
  writeAt(join(ann.home, 'site', 'parts', 'menu', 'dist', 'menu.js'), 'built, or written by hand')
  const { err } = await ended(ann.begin('init site'))
  expect(err).toContain('left out, as .quarnignore there says: parts/menu/dist')
})

test('a copy with work that is nowhere else is not deleted unasked', async () => {
  writeAt(join(eve.home, 'plans', 'a.txt'), 'one\n')
  await eve.quarn('init plans')
  expect(await eve.refused('delete plans --local')).toContain('--yes')
  expect(existsSync(join(eve.home, 'plans', 'a.txt'))).toBe(true)
})

test('with one name mistyped nothing is erased', async () => {
  writeAt(join(eve.home, 'keep', 'a.txt'), 'one\n')
  await eve.quarn('init keep')
  expect(await eve.refused('obliterate a.txt b.txt --yes', 'keep')).toContain('no save holds b.txt')
  expect(existsSync(join(eve.home, 'keep', 'a.txt'))).toBe(true)
})

test.runIf(canBeOthers)('whoever the system knows no home folder of is told what is missing', () => {
  const asked = [join(HOUSE, 'bin/quarn'), 'list']
  const { status, stderr } = spawnSync(process.execPath, asked, { uid: 4001, env: {}, encoding: 'utf8' })
  expect([status, stderr]).toEqual([1, expect.stringMatching(/^this system names no home folder for you: set HOME/)])
})

test('a name in a refusal steers no terminal', async () => {
  const { err } = await ended(eve.begin('show keep no\u001b[2Jsuch.txt'))
  expect(err).not.toContain('\u001b[2J')
})

test('whoever shares a project with everybody is told so', async () => {
  for (const path of ['a.txt', 'docs/b.txt']) writeAt(join(eve.home, 'open', path), 'one\n')
  await eve.quarn('init open')
  await eve.quarn('visibility open public')
  const pushed = await eve.quarn('push open')
  expect(pushed).toContain('anyone can open it')
  const moved = await ended(eve.begin('push open --team Others'))
  expect(moved.err).toContain('`quarn republish open` takes it')
  const [link] = /http\S+/.exec(pushed)!
  expect(await eve.quarn(`show ${link} docs`)).toBe('docs/b.txt  (4 B)\n')
  expect(await eve.refused(`show ${link} a.txt`)).toContain('quarn archive --remote')
})

test('whoever was taken off a project hears so also where they only look at its tags', async () => {
  const ada = atTerminal('Ada', cloud.account('Ada').env)
  writeAt(join(eve.home, 'closed/a.txt'), 'one\n')
  await eve.quarn('init closed')
  await eve.quarn('push closed')
  const { repositoryId: project } = JSON.parse(await eve.quarn('people closed --json'))
  await cloud.change('share', { project, email: 'ada@example.com', role: 'write' })
  await ada.quarn('clone closed --into . --all')
  await ada.quarn('tags closed')
  await cloud.change('share', { project, email: 'ada@example.com', role: null })
  expect(await ada.quarn('tags closed')).toContain('the cloud does not open this project to you')
})

test('a save that was merged as it was sent is not told by a number, which is another one by then', async () => {
  writeAt(join(eve.home, 'twice/a.txt'), 'one\n')
  await eve.quarn('init twice')
  await eve.quarn('push twice')
  await eve.quarn('clone twice --into second --all')
  await eve.quarn('config second/twice auto-push on')
  for (const [folder, text] of [['twice', 'two\n'] as const, ['second/twice', 'three\n'] as const]) {
    writeAt(join(eve.home, folder, 'a.txt'), text)
    const said = await eve.quarn(`commit ${folder}`)
    expect(said).toMatch(folder === 'twice' ? /^saved #2 / : /^saved [0-9a-f]{12}/)
    await eve.quarn(`push ${folder}`)
  }
})

test('words that wait for the cloud do not pass for no change', async () => {
  await cloud.kill()
  const said = await eve.quarn('tag a.txt --add ready', 'open')
  await cloud.start()
  expect(said).not.toContain('nothing to change')
})
