/*
 * Runs the random steps once against a cloud of its own, with the seed deciding the people, the
 * kind of project and the steps. The cloud and the small disk, where there is one, exist before
 * the hook starts the vault.
 */
import { beforeAll, test } from 'vitest'
import { startVault } from '../../src/vault/start.ts'
import { startCloud } from '../support/cloud.ts'
import { RESIDENT_ENGINE } from '../support/real-copy.ts'
import { sharedProject, teamProject } from '../support/shared-project.ts'
import { smallDisk } from '../support/small-disk.ts'
import { randomCopies } from './random-copies.ts'

/** The long run of `npm run bench -- random-copies` says what to do; by itself this is a short one. */
const { VELLORAN_TEST_SEED = '8', VELLORAN_TEST_STEPS = '20' } = process.env

const cloud = await startCloud()
const disk = smallDisk('1g')

beforeAll(() => {
  // Set before the vault starts, so that it finds them from its first moment.
  Object.assign(process.env, RESIDENT_ENGINE, { VELLORAN_MIN_FREE_BYTES: '0' })
  startVault()
})

test('whatever people do in whatever order, no text of theirs is lost', async () => {
  const seed = Number(VELLORAN_TEST_SEED)
  // The third person may be Bob at another computer.
  const people = ['Ann', 'Bob', seed % 4 === 1 ? 'Bob' : 'Carol'].slice(0, 2 + (seed % 2))
  const files = { '.quarnignore': '*.secret\n', 'a.txt': 'start\n', Makefile: 'start\n' }
  if (disk) process.env.TMPDIR = disk.folder
  // Seed 8 gives Ann and Bob a shared project, 5 gives Ann and two Bobs one, and 7 gives Ann, Bob
  // and Carol a team project.
  const copies = await (seed % 4 < 2 ? sharedProject : teamProject)(cloud, 'Notes', files, ...people)
  const share = (project: string) => {
    for (const person of people) cloud.share(project, `${person.toLowerCase()}@example.com`, 'write')
  }
  const done = await randomCopies(copies, seed, Number(VELLORAN_TEST_STEPS), { share, cloud, disk })
  if (process.env.VELLORAN_TEST_SEED) console.log(`seed ${seed}: ${JSON.stringify(done)}`)
}, 7_200_000)
