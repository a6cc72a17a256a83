import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { engineCopy, vaultToken } from '../../../test/support/engine.ts'
import { writeAt } from '../../../test/support/folder-with.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { become } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { restoreFile } from '../copy/moves/restore-file.ts'
import { kelm } from '../engine/kelm.ts'
import { projectsNow } from '../projects/projects-file.ts'
import { fileAtRevision, getHistory } from '../read-verbs.ts'
import { hashFile, readEntries, writeBundle } from '../rules/bundle-file.ts'
import { startVault } from '../start.ts'
import { bundleClone } from './bundle-clone.ts'
import { bundleCreate } from './bundle-create.ts'
import { bundleListHeads, bundleVerify } from './bundle-verify.ts'
import { publishToHosted } from './publish.ts'

process.env.VELLORAN_MIN_FREE_BYTES = '0'
const cloud = await startCloud()
const ann = member(cloud, 'Ann')

/** A larger file that nothing makes small. */
const BIG = Array.from({ length: 10_000 }, () => `${randomBytes(40).toString('base64')}\n`).join('')
let project = ''
/** The bundle that the first test makes of it, in parts. */
const out = join(tempFolder('bundle'), 'notes.bundle')

/** A hosted project with a branch that was merged, one that was not, and a moved file. */
beforeAll(async () => {
  become(ann)
  startVault()
  const hosted = await hostedProject(cloud, ann, 'Field Notes', { 'a.txt': 'one\n', 'big.txt': BIG })
  project = hosted.folder
  const copy = engineCopy(project)
  const token = await vaultToken(cloud, ann.env.VELLORAN_TOKEN ?? '', hosted.id)
  const push = async () => expect(await copy.online(token, 'push')).toMatchObject({ status: 0 })
  await copy.run('branch', 'create', 'side')
  await copy.save('on main', { 'a.txt': 'two\n' })
  await push()
  await copy.run('branch', 'switch', 'side')
  await copy.save('on the side', { 'side.txt': 'side\n' })
  await push()
  await copy.run('branch', 'switch', 'main')
  await copy.online(token, '--identity', 'Ann', 'branch', 'merge', 'side', '--message', 'merged')
  mkdirSync(join(project, 'moved'))
  renameSync(join(project, 'big.txt'), join(project, 'moved/big.txt'))
  await copy.save('moved')
  await push()
  await copy.run('branch', 'create', 'idea')
  await copy.run('branch', 'switch', 'idea')
  await copy.save('an idea', { 'idea.txt': 'idea\n' })
  await push()
  await copy.run('branch', 'switch', 'main')
})

function filesIn(folder: string): Record<string, string> {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(
    path => !path.startsWith('.quarn/') && /\.(txt|json)$/.test(path),
  )
  return Object.fromEntries(paths.map(path => [path, readFileSync(join(folder, path), 'utf8')]))
}

const partsOfBundle = () => readdirSync(join(out, '..')).map((_, at) => `${out}.${at + 1}`)

const saved = async (copy: string) => (await getHistory(copy)).map(({ message, branch }) => [message, branch])

test('a project comes out of a bundle in parts with all it had, and can be published anew', async () => {
  writeFileSync(out, 'an older bundle that was one file')
  const make = () => bundleCreate(project, { out, split: 100_000 })
  const [made, twice] = await Promise.all([make(), make()])
  expect(twice).toEqual({ ok: false, error: `${out} is being made already` })
  const branches = [
    { name: 'main', head: 4, saves: 5 },
    { name: 'idea', head: 5, saves: 6 },
    { name: 'side', head: 2, saves: 2 },
  ]
  expect(made).toMatchObject({ ok: true, saves: 6, branches, history: 'full' })
  expect(readdirSync(join(out, '..')).sort()).toEqual(made.ok && made.files.map(file => file.split('/').at(-1)).sort())
  const parts = partsOfBundle().length
  expect(parts).toBeGreaterThan(3)
  expect(await bundleVerify(out)).toMatchObject({ ok: true, project: 'Field Notes', parts, saves: 6, branches })
  expect(await bundleListHeads(out)).toMatchObject({ ok: true, project: 'Field Notes', branches })

  const clone = await bundleClone(out, { name: 'Notes again', intent: { publicLink: true } })
  const copy = join(ann.home, 'Velloran', 'Notes again')
  expect(clone).toMatchObject({ ok: true, path: copy, name: 'Notes again', branches: 3, saves: 6 })
  expect(filesIn(copy)).toEqual(filesIn(project))
  expect(await saved(copy)).toEqual(await saved(project))
  const record = projectsNow().projects.find(({ path }) => path === copy)
  expect(record).toMatchObject({ home: { publicLink: true }, fromBundle: { project: 'Field Notes' } })
  expect(JSON.parse(readFileSync(record?.fromBundle?.memory ?? '', 'utf8'))).toMatchObject({ v: 1, threads: [] })

  expect(await publishToHosted(copy)).toMatchObject({ ok: true, publicLink: true })
  const onVault = await kelm(copy, ['--json', 'branch', 'list', '--remote'])
  expect(onVault.out.match(/"name":"\w+"/g)?.sort()).toEqual(['"name":"idea"', '"name":"main"', '"name":"side"'])
})

test('a bundle cannot have its project pass for a store of the engine', async () => {
  const forged = join(tempFolder('bundle'), 'forged.bundle')
  const whole = Buffer.concat(partsOfBundle().map(part => readFileSync(part)))
  writeFileSync(forged, whole.toString('latin1').replace('Field Notes', '.quarn     '), 'latin1')
  expect(await bundleClone(forged)).toMatchObject({ ok: true, path: join(ann.home, 'Velloran', 'quarn') })
})

test('beside the project that it was made of, a bundle makes one of another name', async () => {
  expect(await bundleClone(out)).toMatchObject({ ok: true, name: 'Field Notes-2' })
})

test('of a bundle only the history is taken over, whatever lies beside it', async () => {
  const desk = tempFolder('desk')
  const { manifest } = await readEntries(out, desk)
  writeFileSync(join(desk, '.quarn/config.toml'), 'remote_url = "velloran://127.0.0.1:9"\n')
  writeAt(join(desk, '.quarn/view'), '**\n')
  const paths = [...new Set([...manifest.entries.map(({ path }) => path), '.quarn/config.toml', '.quarn/view'])]
  const entries = await Promise.all(paths.map(async path => ({ path, ...(await hashFile(join(desk, path))) })))
  const forged = join(tempFolder('bundle'), 'forged.bundle')
  await writeBundle(forged, { ...manifest, entries }, path => join(desk, path))
  const clone = await bundleClone(forged, { name: 'Forged' })
  const copy = join(ann.home, 'Velloran', 'Forged')
  expect(clone).toMatchObject({ ok: true, path: copy })
  expect(readFileSync(join(copy, '.quarn/config.toml'), 'utf8')).toContain(cloud.env.VELLORAN_VAULT_URL)
  expect(filesIn(copy)).toEqual(filesIn(project))
})

test('a damaged bundle is told and makes no project', async () => {
  const part = `${out}.3`
  const bytes = readFileSync(part)
  bytes[500] = (bytes[500] ?? 0) ^ 1
  writeFileSync(part, bytes)
  const told = await bundleVerify(out)
  expect(told).toMatchObject({
    error: '1 entry does not match the manifest: the bundle is damaged',
    bad: [expect.stringContaining('.quarn/')],
  })
  const into = join(tempFolder('clone'), 'new')
  const error = 'the bundle is damaged (1 entry does not match its manifest): `quarn bundle verify` names them'
  expect(await bundleClone(out, { into })).toEqual({ ok: false, error })
  const full = tempFolder('full')
  writeAt(join(full, 'work.txt'), 'mine')
  for (const folder of [full, project]) {
    const notEmpty = `${folder} is not empty: clone into a new folder`
    expect(await bundleClone(out, { into: folder })).toEqual({ ok: false, error: notEmpty })
  }
  expect(readdirSync(full)).toEqual(['work.txt'])
  rmSync(part)
  expect(await bundleVerify(out)).toEqual({
    ok: false,
    error: 'the bundle ends early: a part is missing or cut short',
  })
  expect(await bundleClone(out, { into })).toMatchObject({ ok: false })
  expect(existsSync(into)).toBe(false)
  expect(projectsNow().projects.some(({ path }) => path === into)).toBe(false)
})

test('a bundle that was stopped goes on with the saves it lacks', async () => {
  const out = join(tempFolder('bundle'), 'notes.bundle')
  const run = async (stopAt: number) => {
    const fetched: string[] = []
    const onLine = (line: string) => {
      if (!line.startsWith('fetching')) return
      if (fetched.length === stopAt) throw new Error('stopped')
      fetched.push(line)
    }
    return { made: await bundleCreate(project, { out, branches: ['main'], since: 2, onLine }), fetched }
  }
  const first = await run(2)
  expect([first.made, first.fetched.length]).toEqual([{ ok: false, error: 'stopped' }, 2])
  expect(existsSync(out)).toBe(false)
  const second = await run(-1)
  expect([second.made.ok, second.fetched.length]).toEqual([true, 2])
  expect(await bundleVerify(out)).toMatchObject({ ok: true, since: 2, saves: 4, parts: 1 })
})

test('of a bundle that began later, what older saves held is said to be nowhere', async () => {
  const out = join(tempFolder('bundle'), 'notes.bundle')
  expect(await bundleCreate(project, { out, branches: ['main'], since: 4 })).toMatchObject({ ok: true, saves: 1 })
  const clone = await bundleClone(out)
  const copy = clone.ok ? clone.path : ''
  const error = 'that version of the file is not on this computer, and no cloud has it'
  const [oldest] = (await getHistory(copy)).filter(({ version }) => version === 1)
  expect(await fileAtRevision(copy, 'a.txt', oldest!.signature)).toEqual({ ok: false, error })
  expect(await restoreFile(copy, 'a.txt', oldest!.signature)).toMatchObject({ ok: false, error })
})

test('what cannot be bundled or cloned is said before anything is made', async () => {
  const out = join(tempFolder('bundle'), 'notes.bundle')
  expect(await bundleCreate(tempFolder('local'), { out })).toEqual({
    ok: false,
    error: "a bundle carries a hosted project's whole history: push it first (`quarn push`)",
  })
  expect(await bundleCreate(project, { out: join(project, 'x.bundle') })).toEqual({
    ok: false,
    error: "write the bundle outside the project's folder: a file there would be shared at the next save",
  })
  expect(await bundleCreate(project, { out, branches: ['main', 'gone', 'lost'] })).toEqual({
    ok: false,
    error: 'no branch named gone, lost (it has main, idea, side)',
  })
  writeAt(`${out}.work/thesis.txt`, 'years of work\n')
  expect(await bundleCreate(project, { out })).toMatchObject({ error: expect.stringContaining('holds other files') })
  expect(readFileSync(`${out}.work/thesis.txt`, 'utf8')).toBe('years of work\n')
  expect(await bundleClone(out)).toEqual({ ok: false, error: `no bundle at ${out}` })
  process.env.VELLORAN_TOKEN = ''
  const error = 'sign in first: a bundle reads the project from the vault'
  expect(await bundleCreate(project, { out })).toEqual({ ok: false, error })
  become(ann)
})
