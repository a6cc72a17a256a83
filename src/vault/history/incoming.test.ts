/*
 * Checks how overlapping and waiting looks at the vault behave, with scripted lists in place of an
 * engine. Every read takes the next list from one queue, so a check uses up two: the vault's, then
 * the copy's. The second half starts from the runtime state that the first leaves.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { loadProjects, saveProjects } from '../projects/projects-file.ts'
import { runtime, runtimeOf } from '../turns/runtime.ts'
import { refreshIncoming, refreshIncomingOnceFree } from './incoming.ts'
import { readSaves } from './read-saves.ts'

// No engine can be held up between its reading of the vault and its answer.
vi.mock('./read-saves.ts', () => ({ readSaves: vi.fn() }))
vi.mock('./saves-here.ts', () => ({ ledHere: async () => false }))
vi.mock('../projects/wait-for-cloud.ts', () => ({ vaultReachable: async () => true, unreachableWhy: () => null }))

test('a save is told also when its ring comes while the vault is being read', async () => {
  become(newPerson('Ann'))
  const root = tempFolder('plans')
  mkdirSync(join(root, '.quarn'))
  const file = loadProjects()
  file.projects.push({ path: root, name: 'plans', addedAt: 1, vaultAt: 2 })
  saveProjects(file)

  const rows = (...signatures: string[]) => ({ out: '', rows: signatures.map(signature => ({ signature, date: '' })) })
  // The first check finds 'old' on both sides; the repeated one finds 'new' above 'old', so one
  // save is incoming.
  const reads = [rows('old'), rows('old'), rows('new', 'old'), rows('old')]
  vi.mocked(readSaves).mockImplementation(async () => reads.shift() as never)
  const first = refreshIncoming(root)
  // The first call marked itself busy before its first await, so this one answers the empty list
  // at once and makes that call check again.
  expect(await refreshIncoming(root)).toMatchObject({ ok: true, incoming: [] })
  await first
  expect(runtime.get(root)).toMatchObject({ incoming: [{ signature: 'new' }], behindAt: expect.any(Number) })

  // What works on the project when the next ring comes may take the save itself.
  const project = runtimeOf(root)
  project.busy = true
  // The copy now lists 'new' too, so nothing lies above its first known save.
  reads.push(rows('new', 'old'), rows('new', 'old'))
  const looked = refreshIncomingOnceFree(root)
  await new Promise(done => setTimeout(done, 50))
  expect(project.incoming).toHaveLength(1)
  project.busy = false
  await looked
  expect(project.incoming).toEqual([])
})
