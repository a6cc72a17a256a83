/*
 * Checks what ends the wait for a push: a mark that can't be read any more, a verdict on the save,
 * or a background service that is gone. The last two tests first put a project into the projects
 * file, because the code they call looks up its record there.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import type { PushVerdict } from '../../projects/project-record.ts'
import { loadProjects, projectsNow, saveProjects } from '../../projects/projects-file.ts'
import { onPushVerdict } from '../../projects/push-records.ts'
import { markPending, pendingLanded, pendingRevision } from './accepted-push.ts'
import { awaitOurPush } from './await-our-push.ts'
import { noteVerdictRing } from './push-verdict.ts'

beforeEach(() => become(newPerson('Ann')))

test('a mark that a full disk or a power cut left without its words holds nothing back', async () => {
  const root = tempFolder('accepted')
  mkdirSync(join(root, '.quarn'))
  // A mark with a time but no save can't be looked for in the history, so the answer is false
  // until ten minutes have passed.
  markPending(root, null)
  expect(await pendingLanded(root)).toBe(false)
  // Neither text matches the pattern that `markOf` reads, which makes it null, and no mark counts
  // as landed.
  for (const left of ['', '\0'.repeat(79)]) {
    writeFileSync(join(root, '.quarn/velloran-accepted'), left)
    expect([await pendingLanded(root), pendingRevision(root)]).toEqual([true, null])
  }
})

test('a verdict is heard once, however often it is rung, and again when it names more files', () => {
  const [root, save] = ['/home/ann/plans', '0123456789ab'.padEnd(64, 'c')]
  const file = loadProjects()
  file.projects.push({ path: root, name: 'plans', addedAt: 1, pendingVerdict: { save, at: 1 } })
  saveProjects(file)
  const heard: PushVerdict[] = []
  onPushVerdict((_, verdict) => heard.push(verdict))
  const ring = (message: Record<string, unknown>) => noteVerdictRing(root, message)
  // Neither of these two rings is about the pending save: one brings 11 characters under `saves`,
  // the other names a different save.
  ring({ kind: 'head', saves: [save.slice(0, 11)] })
  ring({ kind: 'superposed', save: 'f'.repeat(64), paths: ['x'] })
  expect(heard).toEqual([])
  // Twelve characters suffice, in capitals too. No files are named yet, hence the empty list in
  // the first verdict heard.
  ring({ kind: 'head', superposed: [save.slice(0, 12).toUpperCase()] })
  ring({ kind: 'superposed', save, paths: ['a.txt'] })
  ring({ kind: 'superposed', save, paths: ['a.txt'] })
  ring({ kind: 'head', superposed: [save] })
  expect(heard.map(({ verdict, paths }) => [verdict, paths])).toEqual([
    ['superposed', []],
    ['superposed', ['a.txt']],
  ])
  expect(projectsNow().projects[0]).toMatchObject({ lastVerdict: { save, paths: ['a.txt'], cliTold: false } })
  expect(projectsNow().projects[0]!.pendingVerdict).toBeUndefined()
})

test('nobody waits for a push that a background service was to make which is gone', async () => {
  const file = loadProjects()
  file.projects.push({ path: '/plans', name: 'plans', addedAt: 1, unpushedAt: 1, lastPush: { at: 2, state: 'queued' } })
  saveProjects(file)
  await awaitOurPush('/plans')
  expect(loadProjects().projects).toMatchObject([{ unpushedAt: 1 }])
}, 10_000)
