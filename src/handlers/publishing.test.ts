/*
 * Takes a project through its life with a test cloud: published, copied, exported and at last
 * removed from this computer, and then checks which links ask for a folder. The requests go by
 * channel name through a page whose choosers answer what `page.says` holds. The steps of the long
 * test build on each other, since the copy needs the address that publishing gives.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { member, startCloud } from '../../test/support/cloud.ts'
import { folderWith, writeAt } from '../../test/support/folder-with.ts'
import { become } from '../../test/support/person.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { publishingChannels } from '../channels/publishing.ts'
import type { Choice } from '../desktop/desktop.ts'
import { addFolder, startVault } from '../vault/index.ts'
import { publishingHandlers } from './publishing.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
become({ ...ann, env: { ...ann.env, VELLORAN_MIN_FREE_BYTES: '0' } })
startVault()

const page = askingPage()
page.has(publishingChannels, publishingHandlers)

test('a project is published by whoever is signed in, copied once more, exported, and freed only when it is safe', async () => {
  const folder = folderWith('Plans', { 'a.txt': 'a' })
  await addFolder(folder, { awaitImport: true })
  process.env.VELLORAN_TOKEN = ''
  const error = 'Sign in to publish a link that works anywhere.'
  expect(await page.ask('vault:publish-hosted', folder, null)).toEqual({ ok: false, error, needsSignIn: true })
  become(ann)

  await page.ask('vault:publish-progress-subscribe')
  // Neither value is valid. A `publicLink` that is not a boolean must not open the project to
  // everybody, and an unknown region gives way to the usual one.
  const place = { publicLink: 'yes', region: 'moon' }
  expect(await page.ask('vault:publish-hosted', folder, place)).toMatchObject({ ok: true, publicLink: false })
  expect(page.heard('vault:publish-progress').at(-1)).toMatchObject({ path: folder, phase: 'done' })

  // No folder is chosen yet, so this ends at the chooser.
  expect(await page.ask('vault:another-copy', folder, { at: '1' })).toEqual({ ok: false, error: 'canceled' })
  const parent = tempFolder('other')
  page.says.choice = () => [parent]
  // With both given, the branch wins and `at` is dropped, so a save 99 is not looked for.
  const copied = await page.ask<{ path: string }>('vault:another-copy', folder, { branch: 'main', at: '99' })
  expect(copied).toMatchObject({ ok: true })
  expect(existsSync(join(copied.path, '.quarn'))).toBe(true)
  expect(await page.ask('vault:take-download', copied.path, { kind: 'files', paths: ['a.txt'] })).toMatchObject({
    ok: true,
  })
  expect(existsSync(join(copied.path, 'a.txt'))).toBe(true)

  const out = tempFolder('out')
  page.says.choice = () => [out]
  expect(await page.ask('vault:bundle-create', folder, '..my:proj', { since: 2.5 })).toMatchObject({ ok: true })
  // The name comes from the page and becomes a file name: the leading dots are gone and the colon
  // is a hyphen, so the file stays in the chosen folder.
  expect(readdirSync(out)).toEqual(['my-proj.bundle'])

  const state = await page.ask<{ projects: { path: string }[] }>('vault:install-from-vault', 'no such project')
  expect(state).toMatchObject({ installed: { ok: false }, cloudOnly: [] })
  expect(state.projects.map(project => basename(project.path))).toContain('Plans')
  // This file exists nowhere else, so freeing the folder has to fail until it is gone.
  writeAt(join(copied.path, 'b.txt'), 'in no save')
  expect(await page.ask('vault:offload', copied.path)).toMatchObject({ ok: false })
  rmSync(join(copied.path, 'b.txt'))
  expect(await page.ask('vault:offload', copied.path)).toMatchObject({ ok: true })
  expect(existsSync(copied.path)).toBe(false)
})

test('only a link of our own scheme asks for a folder', async () => {
  const asked: Choice[] = []
  page.says.choice = choice => {
    asked.push(choice)
    return []
  }
  // Capitals and spaces around the link must not hide that it is a web link, which is answered
  // without a chooser.
  expect(await page.ask('vault:add-from-link', ' HTTPS://elsewhere.example/x ')).toMatchObject({ ok: false })
  expect(asked).toEqual([])
  expect(await page.ask('vault:add-from-link', 'velloran://project/x')).toEqual({ ok: false, error: 'canceled' })
  expect(asked).toHaveLength(1)
})
