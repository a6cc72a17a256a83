import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE } from '../../../test/support/real-copy.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { clearVaultJwt } from '../cloud/vault-tokens.ts'
import { commitVersion } from '../copy/saves/commit/commit.ts'
import { setAroundRuns } from '../engine/engine-run.ts'
import { joinFromAbove } from '../engine/from-above.ts'
import { kelm } from '../engine/kelm.ts'
import { lockedLinksAt } from '../engine/locked-links.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { rememberedLink, rememberLink } from '../publishing/add-from-link.ts'
import {
  addProjectLink,
  afterLinkedPush,
  linkEvents,
  linkedHere,
  linksAfterTransfer,
  projectLinks,
  removeProjectLink,
} from './project-links.ts'

const cloud = await startCloud()
const ann = { ...newPerson('Ann'), account: cloud.account('ann') }
const bob = { ...newPerson('Bob'), account: cloud.account('bob') }

function actAs(person: typeof ann): void {
  become(person)
  Object.assign(process.env, person.account.env, RESIDENT_ENGINE)
  clearVaultJwt()
}

async function must(root: string, ...args: string[]): Promise<void> {
  expect(await kelm(root, args)).toMatchObject({ ok: true, out: expect.anything() })
}

async function save(root: string, message: string): Promise<void> {
  await must(root, 'stage', '.', '--scan')
  await must(root, 'commit', message, '--non-interactive')
}

/** A project of the acting person's with one file, on the vault. */
async function published(name: string): Promise<string> {
  const root = join(tempFolder(), name)
  mkdirSync(root)
  const address = `${cloud.env.VELLORAN_VAULT_URL}/${name}-0123456789ab`
  await must(root, 'repository', 'create', address)
  await must(tempFolder(), 'repository', 'create', address, '--id', repoIdAt(root)!)
  writeFileSync(join(root, `${name}.txt`), name)
  await save(root, 'first')
  await must(root, 'push')
  return root
}

let main: string
let art: string

beforeAll(async () => {
  joinFromAbove({ linkedHere })
  setAroundRuns([
    { name: 'linked push', concerns: run => run.verb === 'push', succeeded: run => afterLinkedPush(run.copy) },
    {
      name: 'links',
      concerns: run => run.verb === 'sync' || run.verb === 'clone',
      succeeded: (run, result) => linksAfterTransfer(run.copy, result.out),
    },
  ])
  actAs(ann)
  main = await published('main')
  art = await published('art')
})

test('a folder is filled from another project and can be given up again', async () => {
  const project = repoIdAt(art)!
  expect(await addProjectLink(main, '/art\\', 'ART-0123456789ab')).toEqual({ ok: true, project })
  expect(readFileSync(join(main, 'art', 'art.txt'), 'utf8')).toBe('art')
  // The vault hears of the link only with the next push.
  await must(main, 'sync')
  expect(await projectLinks(main)).toMatchObject({
    ok: true,
    links: [{ path: 'art', project, source: '/', locked: false }],
  })
  // A link is no file that somebody staged: it goes with whatever is saved next.
  const saveOne = (text: string) => {
    writeFileSync(join(main, 'main.txt'), text)
    return commitVersion(main, text, { paths: ['main.txt'], offline: true })
  }
  expect(await saveOne('with art')).toMatchObject({ ok: true })
  expect(await linkedHere(main)).toEqual([project])
  expect(await removeProjectLink(main, 'art')).toEqual({ ok: true })
  expect(await removeProjectLink(main, 'art')).toEqual({ ok: false, error: 'there is no link at art' })
  expect(await saveOne('without art')).toMatchObject({ ok: true })
  expect(await linkedHere(main)).toEqual([])

  expect(await addProjectLink(main, ' / ', project)).toMatchObject({ ok: false })
  expect(await addProjectLink(main, 'x', 'nothing-0123456789ab')).toMatchObject({ ok: false })
  expect(await addProjectLink(main, `--repository=${art}`, project)).toEqual({
    ok: false,
    error: `--repository=${art} begins with a dash, so it cannot be part of a link`,
  })
})

test('a link without access stays empty until access is given, and is then filled by the next sync', async () => {
  actAs(ann)
  await addProjectLink(main, 'art', repoIdAt(art)!)
  await save(main, 'with art')
  await must(main, 'push')
  cloud.share(repoIdAt(main)!, bob.account.email, 'write')

  actAs(bob)
  const copy = join(tempFolder(), 'main')
  await must(tempFolder(), 'clone', `${cloud.env.VELLORAN_VAULT_URL}/main-0123456789ab`, copy)
  const link = { path: 'art', project: repoIdAt(art)! }
  expect([existsSync(join(copy, 'art', 'art.txt')), lockedLinksAt(copy)]).toEqual([false, [link]])
  expect(await removeProjectLink(copy, 'art')).toMatchObject({
    ok: false,
    error: expect.stringContaining('locked link'),
  })

  cloud.share(repoIdAt(art)!, bob.account.email, 'read')
  await must(copy, 'sync')
  expect(readFileSync(join(copy, 'art', 'art.txt'), 'utf8')).toBe('art')
  expect(existsSync(join(copy, '.quarn', 'velloran-locked'))).toBe(false)
})

test('a locked link that was taken away is forgotten by the next sync', async () => {
  actAs(ann)
  const plans = repoIdAt(await published('plans'))!
  const shared = await published('shared')
  await addProjectLink(shared, 'plans', plans)
  await save(shared, 'with plans')
  await must(shared, 'push')
  cloud.share(repoIdAt(shared)!, bob.account.email, 'write')
  actAs(bob)
  const copy = join(tempFolder(), 'shared')
  await must(tempFolder(), 'clone', `${cloud.env.VELLORAN_VAULT_URL}/shared-0123456789ab`, copy)
  expect(lockedLinksAt(copy)).toHaveLength(1)
  actAs(ann)
  await removeProjectLink(shared, 'plans')
  await save(shared, 'without plans')
  await must(shared, 'push')
  actAs(bob)
  await must(copy, 'sync')
  expect(existsSync(join(copy, '.quarn', 'velloran-locked'))).toBe(false)
})

test('links are found wherever the engine’s output has them, in either spelling', () => {
  const out = 'text\n{"tagName":"x","data":[{"linkPath":"a","sourcePath":"/"}]}\n[{"link_path":"b"}]\n{broken'
  expect(linkEvents(out)).toEqual([{ link_path: 'a', source_path: '/' }, { link_path: 'b' }])
})

test('of the addresses already resolved the newest 500 are remembered', () => {
  const id = 'ab'.repeat(16)
  for (let n = 0; n <= 500; n++) rememberLink(`HTTPS://host/${n}`, id)
  expect([0, 1, 500].map(n => rememberedLink(`https://host/${n}`))).toEqual([null, id, id])
})
