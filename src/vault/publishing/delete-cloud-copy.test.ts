/*
 * Walks real project folders through what can become of a cloud copy, against a test cloud started
 * once for the whole run. The tests up to the republish share one project, `notes`, and each takes
 * it up in the state the one before left, so they depend on running in order and can't be run
 * singly. The later tests publish projects of their own. Failures are staged with `cloud.rule`,
 * which answers, delays or drops requests to one path, and results are checked both in the
 * returned answers and in the project's record.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { writeAt } from '../../../test/support/folder-with.ts'
import { type HostedProject, hostedProject } from '../../../test/support/hosted-project.ts'
import { become } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { fetchShareIndex } from '../cloud/share-listing.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { setAutoPush } from '../copy/transfer/auto-push.ts'
import { pushNow } from '../copy/transfer/push-now.ts'
import { readPartials, rememberPartial } from '../downloads/partial-downloads.ts'
import { kelm } from '../engine/kelm.ts'
import { readPositionNow } from '../history/position.ts'
import { vaultBranch } from '../history/read-branches.ts'
import { setViewRules } from '../history/view-rules-file.ts'
import { myRung } from '../projects/access.ts'
import { goneOnVault, takenDownReason } from '../projects/gone-on-vault.ts'
import { changeProject, loadProjects, projectsNow, saveProjects } from '../projects/projects-file.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { waitForCycleSlot } from '../turns/holding-copy.ts'
import { runtime } from '../turns/runtime.ts'
import { startWatcher, stopWatcher } from '../watching/folder-watch.ts'
import { isWatched } from '../watching/watch-tree.ts'
import { addFromLink } from './add-from-link.ts'
import { deleteFromVault, restoreFromVault } from './delete-cloud-copy.ts'
import { type OffloadState, offloadRefusal, uninstallLocal } from './delete-local-copy.ts'
import { disconnectFromCloud } from './disconnect.ts'
import { publishToHosted } from './publish.ts'
import { republishFresh } from './republish.ts'
import { setVisibility } from './visibility.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const ben = member(cloud, 'Ben')

// One test goes on as Ben and many leave rules behind, so each starts again as Ann with a cleared
// cloud.
beforeEach(async () => {
  become(ann)
  await cloud.clear()
})
afterAll(() => {
  for (const { path } of projectsNow().projects) stopWatcher(path)
})

/**
 * Looks the record up afresh on each call, so it shows the latest change, and gives undefined once
 * the project is no longer listed.
 */
const recordOf = (folder: string) => projectsNow().projects.find(({ path }) => path === folder)

/** Ann's: the next tests lead it through what can become of a cloud copy. */
let notes: HostedProject
// The public link matters later: the restore has to bring the same address back. The watcher is
// started because later tests expect the folder to be watched again after a restore and a
// republish.
beforeAll(async () => {
  notes = await hostedProject(cloud, ann, 'Field Notes', { 'a.txt': 'one\n' }, { publicLink: true })
  startWatcher({ path: notes.folder, autoVersion: true })
})

test('one answer that a project is gone may be a slip', async () => {
  // The rule serves a single 404, and the project must not be taken for gone on the strength of
  // it.
  await cloud.rule({ path: `/repositories/${notes.id}/tags`, times: 1, status: 404, json: {} })
  expect(await goneOnVault(notes.folder)).toBe(false)
})

test('deleting asks the site who may, and a kept answer does not count', async () => {
  const { folder } = notes
  // This first answer allows the delete and could be kept. The 502 that follows must still lead to
  // a refusal, which shows that the earlier yes isn't used in its place.
  expect(await myRung(folder)).toMatchObject({ live: true, rung: 'write', may: { delete: true } })
  await cloud.rule({ path: '/api/vault/role', times: 1, status: 502, json: { ok: false, error: 'the site is away' } })
  expect(await deleteFromVault(folder)).toMatchObject({ ok: false, error: expect.stringContaining('could not ask') })
  // `delete` is the string 'yes' here, not a boolean, and must not count as permission.
  const role = { ok: true, role: 'write', may: { delete: 'yes' } }
  await cloud.rule({ path: '/api/vault/role', times: 1, status: 200, json: role })
  expect(await deleteFromVault(folder)).toMatchObject({ ok: false, code: 'rung_too_low' })
  // Neither refused try may have got as far as the request that deletes.
  expect((await cloud.requests()).some(({ path }) => path === '/usage/forget')).toBe(false)
})

test('a take-down is told in its own words', async () => {
  const { folder, id } = notes
  expect(await takenDownReason(folder, null)).toBeNull()
  await cloud.change('take-down', { project: id, sentence: 'taken down under our content policy: spam' })
  expect(await takenDownReason(folder, null)).toContain('content policy')
  // Taken down is a different state from deleted: the project has a reason to show, yet it doesn't
  // count as gone.
  expect(await goneOnVault(folder)).toBe(false)
  await cloud.change('take-down', { project: id, sentence: '' })
})

test('a cloud copy is deleted, comes back with its history and its link, and the copy here stays', async () => {
  const { folder, url, id } = notes
  const deleted = await deleteFromVault(folder)
  expect(deleted).toMatchObject({ ok: true, restoreUntil: expect.any(Number) })
  // The old address moves to `cloudDeletedLink`, which is how the restore further down knows that
  // there was a link to bring back.
  expect(recordOf(folder)).toMatchObject({ cloudDeletedAt: expect.any(Number), cloudDeletedLink: url })
  expect(recordOf(folder)?.vaultAt).toBeUndefined()
  expect(await goneOnVault(folder)).toBe(true)
  // While the vault can still bring the copy back, publishing anew is refused and the history
  // stays where it is.
  expect(await republishFresh(folder)).toMatchObject({ ok: false, code: 'restorable' })
  // Somebody who only has the link gets pointed to the restore command, not just told that nothing
  // was found.
  become(ben)
  expect(await addFromLink(url, tempFolder('late'))).toMatchObject({
    error: expect.stringContaining('`quarn restore`'),
  })
  become(ann)
  // Both calls start together: the first runs to its end, and the second is turned away at once
  // instead of restoring twice.
  const [restored, twice] = await Promise.all([restoreFromVault(folder), restoreFromVault(folder)])
  expect(restored).toEqual({ ok: true, publicLink: true, url })
  expect(twice).toMatchObject({ code: 'already_running' })
  // The same id and the same address show that this is the old copy come back, not a new one
  // published in its place.
  expect(recordOf(folder)).toMatchObject({ vaultAt: expect.any(Number), hostedUrl: url, repoId: id })
  expect(recordOf(folder)?.cloudDeletedLink).toBeUndefined()
  expect((await fetchShareIndex(url)).ok).toBe(true)
  expect([isWatched(folder), runtime.get(folder)?.status]).toEqual([true, 'ready'])
})

test('a cloud copy that was deleted unknown to this copy is noted, and can be brought back', async () => {
  const { folder, url, id } = notes
  // The vault answers in whole seconds, which the code multiplies by 1000, so the expected time
  // must have no odd milliseconds. A clock at 1700000000250 is rounded up to 1700000001000, and
  // with the minute added gives 1700000061000.
  const restoreUntil = Math.ceil(Date.now() / 1000) * 1000 + 60_000
  expect(await setVisibility(folder, 'private')).toMatchObject({ ok: true })
  // Deletes the project at the cloud itself, so the record here still says that it is published.
  await cloud.change('delete-project', { project: id, restoreUntil })
  // The site no longer grants any right to the project, so this succeeds by way of
  // `deletedBefore`, which finds it deleted and passes on the same deadline.
  expect(await deleteFromVault(folder)).toEqual({ ok: true, restoreUntil })
  // Takes out what the delete has just noted and puts the signs of a published project back. The
  // restore can then learn of the deletion only by asking.
  changeProject(folder, record => {
    for (const field of ['cloudDeletedAt', 'cloudDeletedUntil', 'cloudDeletedLink'] as const) delete record[field]
    Object.assign(record, { vaultAt: 1, hostedUrl: url })
  })
  // For whoever asks: the project's socket may do so at this moment, too.
  await cloud.rule({ path: '/token/scoped', drop: true })
  const silent = { ok: false, error: expect.stringContaining('cannot be reached') }
  expect(await restoreFromVault(folder)).toEqual(silent)
  await cloud.clear()
  // `hostedUrl` in the record counts as having had a link, so the restore publishes again. That is
  // where `url` comes from, while `publicLink` is false because the project was made private
  // above.
  expect(await restoreFromVault(folder)).toEqual({ ok: true, publicLink: false, url })
  expect(await goneOnVault(folder)).toBe(false)
})

test('a project found gone becomes a local one', async () => {
  const { folder, id } = notes
  // The 5 is an easily recognized time: disconnecting must carry it over into `cloudDeletedAt` and
  // not note the present moment.
  changeProject(folder, record => void (record.remoteGoneAt = 5))
  expect(await disconnectFromCloud(folder)).toEqual({ ok: true, wasPublished: true, cloudDeleted: true })
  expect(recordOf(folder)).toMatchObject({ cloudDeletedAt: 5, repoId: id })
  expect(recordOf(folder)?.vaultAt).toBeUndefined()
  expect(await restoreFromVault(join(folder, 'none'))).toEqual({ ok: false, error: 'project not found' })
})

/** Each try has the project taken up again, and what Velloran then does there by itself is refused as "busy". */
const publishAnew: typeof republishFresh = async (folder, intent) => {
  // Waits up to a minute for the folder's turn, and tries again for as long as the answer begins
  // with "busy". The tries aren't counted, so only the test's own time limit ends them.
  await waitForCycleSlot(folder, 60_000)
  const answer = await republishFresh(folder, intent)
  return !answer.ok && answer.error.startsWith('busy') ? publishAnew(folder, intent) : answer
}

test('a project is published anew with its history set aside, and goes on being watched', async () => {
  const { folder, url, id } = notes
  changeProject(folder, record => void (record.autoVersion = true))
  const file = loadProjects()
  // A second folder with the same repository id. Once this one has a new id, the other still needs
  // the address kept for the old one, which the check of `slugs` looks for.
  file.projects.push({ ...recordOf(folder)!, path: tempFolder('further'), autoVersion: false, repoId: id })
  saveProjects(file)
  // Three failures follow: no token to be had, too few free bytes, and a projects file of a later
  // version. After them the project must still have its old id.
  await cloud.rule({ path: '/token/scoped', drop: true })
  expect(await publishAnew(folder)).toMatchObject({ error: expect.stringContaining('nothing was changed') })
  await cloud.clear()
  process.env.VELLORAN_FREE_BYTES = '1000'
  expect(await publishAnew(folder)).toMatchObject({ error: expect.stringContaining('Nothing was changed') })
  // Has to go before the next try, which would otherwise be refused for space and not for the
  // file's version.
  delete process.env.VELLORAN_FREE_BYTES
  expect(repoIdOf(folder)).toBe(id)
  const list = join(ann.userData, 'vault/projects.json')
  const listed = readFileSync(list, 'utf8')
  // Raises the version from 8 to 9 whether or not the file is written with a space after the
  // colon. The original text is put back afterwards, or the successful republish below could not
  // note anything.
  writeFileSync(list, listed.replace('"version": 8', '"version": 9').replace('"version":8', '"version":9'))
  expect(await publishAnew(folder)).toMatchObject({ ok: false, error: expect.stringContaining('newer') })
  writeFileSync(list, listed)
  expect(repoIdOf(folder)).toBe(id)
  // A partial download noted inside `.quarn`. Republishing moves that folder away, so the note has
  // to follow it to the new place, as `readPartials` shows further down.
  const aside = join(folder, '.quarn/velloran-set-aside/a1-b2')
  rememberPartial({ path: aside, kind: 'set-aside', project: folder, repository: id, bytes: 1, at: 1 })
  const anew = await publishAnew(folder, { publicLink: true })
  expect(anew).toMatchObject({ ok: true, previousId: id, publicLink: true })
  expect(repoIdOf(folder)).not.toBe(id)
  expect(anew.ok && anew.url).not.toBe(url)
  expect(loadProjects().slugs?.[id], "another copy's address").toEqual(expect.any(String))
  expect(anew.archivedHistory && existsSync(join(anew.archivedHistory, 'id'))).toBe(true)
  expect(readPartials()).toMatchObject([{ path: join(anew.archivedHistory!, 'velloran-set-aside/a1-b2') }])
  // Polled because the watcher may become ready only after the answer has been given.
  await expect.poll(() => [isWatched(folder), runtime.get(folder)?.status]).toEqual([true, 'ready'])
  // As if the last one had been cut short after it had set the history aside.
  await rm(join(folder, '.quarn'), { recursive: true, maxRetries: 10 })
  process.env.VELLORAN_TOKEN = ''
  // Nothing was set aside this time, so `archivedHistory` is null. The project still has an id
  // although `.quarn` is gone, and it must go on being watched after the refusal.
  expect(await publishAnew(folder)).toMatchObject({ ok: false, error: 'sign in first', archivedHistory: null })
  expect(repoIdOf(folder)).toEqual(expect.any(String))
  await expect.poll(() => [isWatched(folder), runtime.get(folder)?.status]).toEqual([true, 'ready'])
})

/**
 * The starting state for the table below: the two ids differ, but the vault holds the local save,
 * so offloading is allowed. Each row changes only what it names.
 */
const SENT: OffloadState = { local: 'a'.repeat(64), remote: 'b'.repeat(64), localOnRemote: true }
// In the second row `localOnRemote` is false, yet twelve times 'A' matches the start of the 64
// times 'a' when case is ignored, so it counts as the same save. The rows after it each give one
// reason to refuse, with null for `remote` meaning that no answer came.
test.each<[string, Partial<OffloadState>, string | null]>([
  ['a save that others went on from', {}, null],
  ['a shortened id of the same save', { remote: 'A'.repeat(12), localOnRemote: false }, null],
  ['a newer save here', { localOnRemote: false }, 'is not on the vault yet'],
  ['no answer', { remote: null }, 'could not confirm'],
  ['a save being merged', { pendingVerdict: {} }, 'is still merging it'],
  ['saves never sent', { unpushedAt: 1, local: null }, 'have not been sent up yet'],
])('offloading with %s', (_, state, refusal) => {
  const said = offloadRefusal({ ...SENT, ...state })
  if (refusal === null) expect(said).toBeNull()
  else expect(said).toContain(refusal)
})

test('a copy goes from this machine only once the vault holds all of it', async () => {
  // The ignore file names three things, but they don't weigh the same: `build/a.js` is there
  // through the whole test and never stands in the way, while `.env` and `diary` are refused
  // below.
  const files = { 'a.txt': 'one\n', 'build/a.js': 'made of it\n', '.quarnignore': '/build\ndiary/\n.env\n' }
  const { folder, url } = await hostedProject(cloud, ann, 'Offloaded', files, { publicLink: true })
  writeAt(join(folder, 'b.txt'), 'not saved\n')
  // Only `b.txt` is counted: the ignored build file is no change.
  expect(await uninstallLocal(folder)).toMatchObject({ error: expect.stringContaining('1 file has changed') })
  await saveNow(folder, 'more')
  await publishToHosted(folder)
  await kelm(folder, ['branch', 'create', 'idea'], { offline: true })
  expect(existsSync(folder)).toBe(true)
  // Makes a commit that exists only on the branch `idea`, then goes back to `main`. The folder
  // looks fully saved and sent, so the refusal has to come from looking at the other branches too.
  await kelm(folder, ['branch', 'switch', 'idea'], { offline: true })
  writeAt(join(folder, 'idea.txt'), 'never pushed\n')
  await kelm(folder, ['stage', '.', '--scan'], { offline: true })
  await kelm(folder, ['--identity', 'Ann', 'commit', 'an idea'], { offline: true })
  await kelm(folder, ['branch', 'switch', 'main'], { offline: true })
  expect(existsSync(join(folder, 'idea.txt'))).toBe(false)
  expect(await uninstallLocal(folder)).toMatchObject({ error: expect.stringContaining('is not on the vault yet') })
  await kelm(folder, ['branch', 'push', 'idea'])
  // From here on the folder leaves out `drafts`, so it is no longer whole, and publishing it anew
  // is refused because the new copy would lack that part.
  setViewRules(folder, ['/drafts/'])
  const partial = { ok: false, code: 'partial', error: expect.stringContaining('leaves out drafts') }
  expect(await publishAnew(folder)).toEqual(partial)
  // Each round writes one file that exists nowhere else, expects a refusal that names it, and
  // takes it away again. The rounds must not pile up, or a refusal could be owed to an earlier
  // file.
  for (const [left, refusal] of [
    ['drafts/new.txt', 'leaves out drafts/new.txt, which no save holds'],
    ['.quarn/velloran-set-aside/m1-a0/a.txt', 'files of yours were set aside in'],
    ['drafts/other/.quarn/id', 'is a copy of a project of its own'],
    ['.env', '.env would be lost: never shared'],
    ['.git/objects/ab', '.git would be lost: never shared'],
    ['diary/today.txt', 'diary would be lost: never shared'],
  ] as const) {
    writeAt(join(folder, left), 'nowhere else\n')
    expect(await uninstallLocal(folder)).toMatchObject({ error: expect.stringContaining(refusal) })
    rmSync(join(folder, left))
    // Clears the nested project folder as well. Empty folders such as `diary` are left behind, and
    // the uninstall below succeeds in spite of them.
    rmSync(join(folder, 'drafts'), { recursive: true, force: true })
  }
  expect(await uninstallLocal(folder)).toMatchObject({ ok: true, cloudName: expect.stringContaining('offloaded-') })
  expect([existsSync(folder), recordOf(folder)]).toEqual([false, undefined])
  // Downloads the project again to show that the vault really held what was removed here,
  // including the file that was unsaved at first.
  const back = await addFromLink(url, tempFolder('back'), { take: 'all' })
  expect(back.ok && readFileSync(join(back.path, 'b.txt'), 'utf8')).toBe('not saved\n')
})

test('a save of a project that is disconnected meanwhile is not sent', async () => {
  const { folder, id } = await hostedProject(cloud, ann, 'Mine again', { 'a.txt': 'one\n' })
  setAutoPush(folder, true)
  writeAt(join(folder, 'a.txt'), 'two\n')
  // The cloud's list of requests must be empty before the save starts, since the poll below takes
  // the first entry as the sign that the save is under way.
  await cloud.clear()
  // Left unawaited, so that the disconnect lands in the middle of it.
  const saving = saveNow(folder)
  await expect.poll(cloud.requests, { interval: 5 }).not.toEqual([])
  expect(await disconnectFromCloud(folder)).toMatchObject({ ok: true, wasPublished: true })
  // The save itself is kept here as number 2, while the vault's branch stays at number 1. Nothing
  // is noted as waiting to be sent either, since there is no cloud copy to send it to.
  expect(await saving).toMatchObject({ saved: true, number: 2 })
  expect(await vaultBranch(id, (await readPositionNow(folder))!.branchId!)).toMatchObject({ number: 1 })
  expect(recordOf(folder)).not.toHaveProperty('unpushedAt')
})

test('what waits for its turn to be sent stays here once somebody disconnects the project', async () => {
  const { folder } = await hostedProject(cloud, ann, 'Mine only', { 'a.txt': 'one\n' })
  const save = async (text: string) => {
    writeAt(join(folder, 'a.txt'), text)
    expect(await saveNow(folder)).toMatchObject({ saved: true })
  }
  setAutoPush(folder, true)
  await cloud.clear()
  // Holds the first push for up to a minute, so that the second has to queue behind it. `pushHeld`
  // returns once the first has got there, and `goOn` lets it go.
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const sending = save('sent\n')
  await cloud.pushHeld()
  await save('not sent yet\n')
  const waiting = pushNow(folder)
  // Gives `pushNow` time to take its place in the queue before the project is disconnected.
  await wait(500)
  expect(await disconnectFromCloud(folder)).toMatchObject({ ok: true })
  await cloud.goOn()
  await sending
  // The waiting push looks at the project again when its turn comes, and ends as unpublished
  // instead of sending the second save.
  expect(await waiting).toMatchObject({ ok: false, outcome: 'unpublished' })
})
