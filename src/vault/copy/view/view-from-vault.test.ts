import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { kelm } from '../../engine/kelm.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { loadProjects, saveProjects } from '../../projects/projects-file.ts'
import { resetForTests as forgetProbes } from '../../projects/wait-for-cloud.ts'
import { viewRulesFor } from '../../rules/view-lines.ts'
import { changeView } from './change-view.ts'
import { getPaths } from './get-paths.ts'

const cloud = await startCloud()
const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, ...cloud.env, ...cloud.account('ann').env } })

test('a copy that keeps nothing brings down what is asked for, and nothing while the vault is away', async () => {
  const address = `${cloud.env.VELLORAN_VAULT_URL}/site-0123456789ab`
  const desk = realCopy(ann, 'site', address)
  const online = async (folder: string, ...args: string[]) =>
    expect(await kelm(folder, args)).toMatchObject({ ok: true, out: expect.anything() })
  desk.save('first', { 'docs/a.txt': 'a', 'art/b.psd': 'b', LICENSE: 'free' })
  await online(tempFolder('register'), 'repository', 'create', address, '--id', repoIdAt(desk.root)!)
  await online(desk.root, 'push')
  const view = join(tempFolder('view'), 'view')
  writeFileSync(view, viewRulesFor([]))
  const copy = join(tempFolder('laptop'), 'site')
  await online(tempFolder('any'), 'clone', address, copy, '--view', view)
  const file = loadProjects()
  file.projects.push({ path: copy, name: 'site 2', addedAt: 1, vaultAt: 1 })
  saveProjects(file)
  const has = (path: string) => existsSync(join(copy, path))
  expect(has('docs')).toBe(false)

  expect(await getPaths(copy, ['docs', 'LICENSE'])).toMatchObject({
    ok: true,
    fetched: ['docs', 'LICENSE'],
    written: 2,
  })
  expect(has('docs/a.txt') && has('LICENSE')).toBe(true)

  await cloud.kill()
  forgetProbes()
  expect(await changeView(copy, [])).toMatchObject({ ok: false, code: 'unreachable' })
  expect(viewRulesOf(copy).paths).toEqual(['docs', 'LICENSE'])
  expect(has('art')).toBe(false)
  expect(await changeView(copy, ['**', '!/docs/'])).toMatchObject({ ok: true, widened: false })
})
