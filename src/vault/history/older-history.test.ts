/*
 * Puts copies into the state where the .quarn history is older than the files beside it. One test
 * shifts the time in the project record since which saves wait, and checks when olderHistoryWords
 * speaks. The other puts a backup of the history back and checks that going on from there undoes
 * nobody's work. The cloud, the person, the engine settings and the vault are set up once, before
 * either test runs.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { copyFolder } from '../../../test/support/folder-with.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../test/support/real-copy.ts'
import { sharedProject } from '../../../test/support/shared-project.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { syncNow } from '../copy/moves/pull.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { pushNow } from '../copy/transfer/push-now.ts'
import { changeProject } from '../projects/projects-file.ts'
import { startVault } from '../start.ts'
import { olderHistoryWords } from './older-history.ts'

const cloud = await startCloud()
const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)
startVault()

test.each([
  ['are there, though a process died before it could note that they were sent', -60_000, undefined],
  ['are gone with the history that had them', 60_000, expect.stringContaining('an older history lies in this folder')],
])('saves that wait to be sent %s', async (_, later, words) => {
  const copy = realCopy(ann, `copy${later}`)
  copy.save('one', { 'a.txt': 'a' })
  // The offset puts the waiting time on either side of the save just made. A minute before it, the
  // save is new enough to be the one that waits, so nothing is said; a minute after it, even the
  // newest save is too old.
  changeProject(copy.root, record => Object.assign(record, { vaultAt: 1, unpushedAt: Date.now() + later }))
  expect(await olderHistoryWords(copy.root)).toEqual(words)
})

const WAYS_ON: [string, (root: string) => Promise<void>][] = [
  ['is brought to the newest save', async (root: string) => void (await syncNow(root))],
  [
    'saves and sends',
    async (root: string) => {
      expect(await saveNow(root)).toMatchObject({ ok: true })
      expect(await pushNow(root)).toMatchObject({ ok: true })
      expect(await syncNow(root)).toMatchObject({ ok: true })
    },
  ],
]

test.each([
  ...WAYS_ON.map(([name, goesOn]) => [name, goesOn, ['1', '2', '3']] as const),
  // Nothing but a file that was deleted since tells that these are newer.
  ...WAYS_ON.map(([name, goesOn]) => [`${name}, with one deleted file`, goesOn, ['1', '1', '1']] as const),
])('newer files beside an older history are no edits of anybody: the copy %s', async (_, goesOn, texts) => {
  const [first, second, third] = texts
  const [cai, dan] = await sharedProject(cloud, 'Plans', { a: first }, 'Cai', 'Dan')
  const send = async (text: string) => {
    dan.write('a', text)
    expect(await dan.does(root => saveNow(root))).toMatchObject({ saved: true })
    expect(await dan.does(pushNow)).toMatchObject({ ok: true })
  }
  const history = join(cai.root, '.quarn')
  const backup = join(tempFolder('backup'), '.quarn')
  copyFolder(history, backup)
  // With the texts 1, 1, 1 this file alone gives the second save a change to hold, and its
  // deletion does so for the third.
  dan.write('gone', 'soon')
  await send(second)
  expect(await cai.does(root => syncNow(root))).toMatchObject({ ok: true })
  rmSync(join(dan.root, 'gone'))
  await send(third)
  // Cai's files stay at the second save while the history falls back to the first. Removing the
  // folder beforehand keeps newer records from mixing with the backup.
  rmSync(history, { recursive: true })
  copyFolder(backup, history)
  await cai.does(goesOn)
  expect([cai.read('a'), cai.read('gone')]).toEqual([third, null])
  // Had Cai's copy sent its stale files as edits, they would reach Dan here.
  expect(await dan.does(root => syncNow(root))).toMatchObject({ ok: true })
  expect([dan.read('a'), dan.read('gone')]).toEqual([third, null])
})
