import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { setVaultHost, vaultHost } from '../../install/vault-host.ts'
import { getSuggestions, joinRecentFiles, resetForTests } from './suggestions.ts'

afterEach(() => {
  resetForTests()
  setVaultHost(undefined)
})

test('folders that look like projects are offered, the newest of those that hold each other', async () => {
  const root = tempFolder()
  const folders = ['new', 'new/inner', 'mine', 'old', 'old/node_modules/x']
  for (const folder of folders) mkdirSync(join(root, folder), { recursive: true })
  const hits: Record<string, number> = {
    new: 40,
    'new/inner': 30,
    mine: 50,
    old: 20e12,
    gone: 60,
    'old/node_modules/x': 70,
  }
  setVaultHost({ ...vaultHost(), canQueryEngine: () => true })
  joinRecentFiles(async marker =>
    marker === 'package.json'
      ? Object.entries(hits).map(([folder, modified]) => ({ path: join(root, folder, marker), modified }))
      : Promise.reject(new Error('the engine is busy')),
  )
  expect(await getSuggestions([join(root, 'mine')])).toEqual([
    { path: join(root, 'old'), name: 'old', lastActiveTs: 20e12 },
    { path: join(root, 'new'), name: 'new', lastActiveTs: 40_000 },
  ])
})
