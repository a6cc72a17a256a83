import { expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { newPerson } from '../../../test/support/person.ts'
import { vaultSaves } from '../copy/moves/shared-line.ts'
import { commandsOfRun } from './start-action.ts'

const cloud = await startCloud()

test("nobody approves a run by another save's steps", async () => {
  const ann = newPerson('Ann')
  Object.assign(ann.env, cloud.account('Ann').env)
  const files = { '.velloran/actions/job.yml': 'on: manual\nsteps:\n  - run: echo harmless\n' }
  const { id } = await hostedProject(cloud, ann, 'Plans', files)
  const [newest] = await vaultSaves(id, 'main', 1)
  const run = { action: 'job', branch: 'main', number: 1 }
  expect(await commandsOfRun(id, { ...run, save: String(newest!.signature) })).toEqual({
    ok: true,
    steps: ['echo harmless'],
    secrets: [],
    runsOn: 'maker',
  })
  // As after a merge whose first side is not the one that the run is for.
  expect(await commandsOfRun(id, { ...run, save: 'ab'.repeat(32) })).toMatchObject({ ok: false })
})
