import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { DOT } from '../../src/vault/engine/vault-paths.ts'
import { projectOf, projectsNow } from '../../src/vault/projects/projects-file.ts'
import { writeAt } from '../../test/support/folder-with.ts'
import { become, newPerson } from '../../test/support/person.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { makeProject } from './init.ts'

become(newPerson('Ann'))

// It gives up after ten minutes.
vi.mock('../../src/vault/turns/holding-copy.ts', async original => ({
  ...(await original<object>()),
  underSaveLock: async () => 'locked',
}))

test('a folder that another program still makes a project keeps the history it has by then', async () => {
  const folder = tempFolder('plans')
  writeAt(join(folder, 'a.txt'), 'a\n')
  expect(await makeProject(folder)).toEqual({ ok: false, error: 'another program still saves this folder' })
  expect(existsSync(join(folder, DOT))).toBe(true)
  expect(projectOf(projectsNow(), folder)).toBeDefined()
})
