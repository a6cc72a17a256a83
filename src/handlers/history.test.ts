/*
 * Runs the history and branch handlers through a pretend page against a cloud started for these
 * tests, with real project folders on the disk. One vault, acting as Ann, serves both tests, and
 * each of them makes its own hosted project. The first looks at how files of an older save are
 * handed out, the second at how a copy is limited to some folders.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { member, startCloud } from '../../test/support/cloud.ts'
import { writeAt } from '../../test/support/folder-with.ts'
import { hostedProject } from '../../test/support/hosted-project.ts'
import { become } from '../../test/support/person.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { branchesChannels } from '../channels/branches.ts'
import { historyChannels } from '../channels/history.ts'
import { STREAM_AT_BYTES } from '../vault/history/files-at-saves/stream-from-cloud.ts'
import { pushNow, saveNow, startVault } from '../vault/index.ts'
import { branchesHandlers } from './branches.ts'
import { historyHandlers } from './history.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
// Has to come before startVault, so that the vault starts as Ann and with her environment.
become({ ...ann, env: { ...ann.env, VELLORAN_MIN_FREE_BYTES: '0' } })
startVault()

const page = askingPage()
page.has(historyChannels, historyHandlers)
page.has(branchesChannels, branchesHandlers)

type Page = { rows: { signature: string; version: number }[] }

test('a large film of an older save gets an address to stream from, any other file lies on the disk', async () => {
  // One byte more than the limit, as each letter takes one byte.
  const film = 'F'.repeat(STREAM_AT_BYTES + 1)
  const { folder } = await hostedProject(cloud, ann, 'films', { 'film.mp4': film, 'a.txt': 'old' })
  const { rows } = await page.ask<Page>('vault:history-page', folder, null, 'many', 'no id')
  const save = rows[0]!.signature
  // The file on the disk now differs from the first save, so reading "old" below shows that the
  // answer comes from that save.
  writeAt(join(folder, 'a.txt'), 'new')
  await saveNow(folder, 'second')
  expect(await pushNow(folder)).toMatchObject({ ok: true })

  const streamed = await page.ask<{ path: string }>('vault:file-at', folder, 'film.mp4', save)
  expect(streamed).toEqual({ ok: true, path: join(folder, '.quarn', 'at', save, 'film.mp4') })
  // The path is only an address to stream from; no file is written there.
  expect(existsSync(streamed.path)).toBe(false)
  const written = await page.ask<{ path: string }>('vault:file-at', folder, 'a.txt', save)
  expect(readFileSync(written.path, 'utf8')).toBe('old')
  const elsewhere = { ok: false, error: "that folder is not one of this machine's projects" }
  // The project itself is fine here; it is the extra root, an unregistered folder, that gets the
  // call refused.
  expect(await page.ask('vault:file-at', folder, 'a.txt', save, tempFolder())).toEqual(elsewhere)
  expect(await page.ask('vault:file-diff', tempFolder(), 'a.txt', save)).toEqual(elsewhere)
})

test('a copy keeps only what the page ticks, and lists what else lies there without deleting it', async () => {
  const { folder } = await hostedProject(cloud, ann, 'parts', { 'docs/a.txt': 'a', 'art/b.txt': 'b' })
  // This file is in no save, so deleting it would lose it for good.
  writeAt(join(folder, 'art/mine.txt'), 'unsaved')
  // No `inView` here is a real true or false, and the last entry is a bare string. The call must
  // cope with such input from a page.
  const entries = [{ path: 'art', inView: 0 }, { path: 'docs', inView: 'yes' }, 'art']
  expect(await page.ask('vault:sparse-set', folder, 'keep', entries, false, false)).toMatchObject({ ok: true })
  expect(await page.ask('vault:view-rules-of', folder)).toMatchObject({ mode: 'keep', stillOnDisk: ['art'] })
  // The text 'true' is not the value true, so nothing is deleted and the call only reports.
  expect(await page.ask('vault:prune-out-of-view', folder, 'true')).toMatchObject({ ok: true, deleted: false })
  expect(existsSync(join(folder, 'art/mine.txt'))).toBe(true)
  await expect(page.ask('vault:get-paths', folder, 'art')).rejects.toThrow('no list')
  // An unknown mode falls back to the whole project.
  expect(await page.ask('vault:sparse-set', folder, 'any other')).toMatchObject({ ok: true, mode: 'whole' })
})
