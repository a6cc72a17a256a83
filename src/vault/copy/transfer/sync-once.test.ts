/*
 * Runs syncs against a scripted engine, to check how its output and the way it ends become a
 * result and progress. The scripts are handed over through the environment, so each test sets its
 * own before the engine is started. One test also reads the project's status through such an
 * engine.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { realCopy } from '../../../../test/support/real-copy.ts'
import { scriptedKelm } from '../../../../test/support/scripted-kelm.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { kelmStream } from '../../engine/kelm.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { onSoFar, type SoFar, soFarOf } from '../../turns/progress.ts'
import { syncOnce } from './sync-once.ts'

test('a run that ended with an error is no success, whatever it said before', async () => {
  const ann = newPerson('Ann')
  become(ann)
  const { root } = realCopy(ann)
  Object.assign(process.env, {
    VELLORAN_KELM_DIR: scriptedKelm("out('Already on branch main at latest revision'); return 1"),
    VELLORAN_KELM_PIPE: '0',
    VELLORAN_KELM_DAEMON: '0',
  })
  expect(await kelmStream(root, ['diff'], { offline: true, ceilingMs: 20_000 })).toMatchObject({ ok: false })
  expect(await projectStatusQuiet(root)).toMatchObject({ ok: false })
})

// The last script ends without an error, yet the sync fails: a run against local history alone
// says nothing about the vault, so `syncOnce` turns its success down.
test.each([
  ["out('Already on branch main at latest revision')", true],
  ["out('Already on branch main at latest revision'); return 1", false],
  ["out('could not read remote revision; synchronizing against local history only')", false],
])('a sync in which the engine does %s went well: %s', async (does, ok) => {
  become(newPerson('Ann'))
  // A copy that no vault knows is let through to the engine.
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  Object.assign(process.env, { VELLORAN_KELM_DIR: scriptedKelm(does), VELLORAN_KELM_PIPE: '0' })
  expect(await syncOnce(root)).toMatchObject({ ok, changed: false })
})

test('how much has come is told once, though the engine counts again what it writes', async () => {
  become(newPerson('Ann'))
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  // The third line falls back from 3 MiB to 1 MiB, as when the engine starts counting afresh. Only
  // the first two may be told, as 1048576 and then 3145728 of 3145728 bytes.
  const lines = ['1/2 files, 1.00 MiB/3.00 MiB', '2/2 files, 3.00 MiB/3.00 MiB', '1/2 files, 1.00 MiB/3.00 MiB']
  const does = `for (const line of ${JSON.stringify(lines)}) out('[Debug] Syncing ' + line)`
  Object.assign(process.env, { VELLORAN_KELM_DIR: scriptedKelm(does), VELLORAN_KELM_PIPE: '0' })
  const told: SoFar[] = []
  const off = onSoFar(soFar => void told.push(soFar))
  await syncOnce(root)
  off()
  const [done, total] = [1024 ** 2, 3 * 1024 ** 2]
  expect(told).toEqual([
    { doing: 'getting', done, total },
    { doing: 'getting', done: total, total },
  ])
  // Progress must not outlive the sync, or the copy would seem to be still getting files.
  expect(soFarOf(root)).toBeUndefined()
})
