import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { type SharedCopy, sharedProject } from '../../../../test/support/shared-project.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { shareLink } from '../../cloud/share-links.ts'
import { downloadLimitSet } from '../../downloads/download-limit.ts'
import { addFolder } from '../../folders/add-folder.ts'
import { takeCloudNames } from '../../folders/rename-project.ts'
import { slugFor } from '../../projects/cloud-address.ts'
import { repoIdOf } from '../../projects/repo-id.ts'
import { addFromLink } from '../../publishing/add-from-link.ts'
import { publishToVault } from '../../publishing/publish.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { copyHolds, takeDownload } from './take-download.ts'

const cloud = await startCloud()
let ann: SharedCopy
let link = ''

beforeAll(async () => {
  const files = { 'a.txt': 'one\n', 'docs/b.txt': 'two\n', 'art/c.txt': 'three\n' }
  ;[ann] = await sharedProject(cloud, 'Taken', files, 'Ann')
  link = shareLink(slugFor(ann.root))
  ann.write('later.txt', 'later\n')
  expect(await saveNow(ann.root, 'later')).toMatchObject({ ok: true })
  expect(await publishToVault(ann.root)).toMatchObject({ ok: true })
})
beforeEach(() => ann.does(() => downloadLimitSet(null)))

async function bareCopy(): Promise<string> {
  const copy = await addFromLink(link, tempFolder('bare'))
  expect(copy).toMatchObject({ ok: true, accessOnly: true })
  return copy.ok ? copy.path : ''
}

const filesIn = (folder: string) => readdirSync(folder).filter(name => !name.startsWith('.'))

test('a copy without files says so, and brings the newest save whole', async () => {
  const copy = await bareCopy()
  expect(await copyHolds(copy)).toMatchObject({ ok: true, none: true, toGet: expect.any(Number) })
  downloadLimitSet(1)
  expect(await takeDownload(copy, { kind: 'latest' })).toMatchObject({ ok: false, code: 'over_limit', limit: 1 })
  expect(await takeDownload(copy, { kind: 'latest' }, true)).toMatchObject({ ok: true, written: expect.any(Number) })
  expect(filesIn(copy)).toEqual(['a.txt', 'art', 'docs', 'later.txt'])
  expect(await copyHolds(copy)).toMatchObject({ ok: true, none: false, toGet: null })
  rmSync(join(copy, 'a.txt'))
  const again = await takeDownload(copy, { kind: 'latest' })
  expect(again).toMatchObject({ ok: true, note: expect.stringContaining('a.txt was deleted here and left deleted') })
  expect(existsSync(join(copy, 'a.txt'))).toBe(false)
})

test('it brings an older save whole, or only what is named', async () => {
  const older = await bareCopy()
  takeCloudNames({ projects: [{ repositoryId: repoIdOf(older)!, displayName: 'Taken anew' }] })
  const taken = await takeDownload(older, { kind: 'save', revision: '1' })
  expect(taken).toEqual({ ok: true, written: expect.any(Number), bytes: expect.any(Number) })
  expect(filesIn(older)).toEqual(['a.txt', 'art', 'docs'])
  const some = await bareCopy()
  const slip = await takeDownload(some, { kind: 'folders', paths: ['dosc'] })
  expect(slip).toEqual({ ok: false, error: 'dosc is not in the save this copy is on' })
  expect(await copyHolds(some)).toMatchObject({ none: true })
  expect(await takeDownload(some, { kind: 'folders', paths: ['/docs/'] })).toMatchObject({ ok: true })
  expect(await takeDownload(some, { kind: 'files', paths: ['a.txt'] })).toMatchObject({ ok: true })
  expect(filesIn(some)).toEqual(['a.txt', 'docs'])
  expect(await takeDownload(some, { kind: 'files', paths: [' '] })).toMatchObject({ error: 'which files? name them' })
  expect(await takeDownload(some, { kind: 'save', revision: '99' })).toMatchObject({
    error: expect.stringMatching(/^no save 99 in /),
  })
})

test('what is no copy, or not in the cloud, has nothing to bring', async () => {
  const folder = tempFolder('plain')
  expect(await takeDownload(folder, { kind: 'latest' })).toEqual({
    ok: false,
    error: 'that folder is not a project copy',
  })
  await addFolder(folder, { awaitImport: true })
  expect(await copyHolds(folder)).toMatchObject({ ok: true, none: false })
  expect(await takeDownload(folder, { kind: 'latest' })).toMatchObject({ ok: false })
})
