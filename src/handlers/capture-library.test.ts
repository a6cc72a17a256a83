/*
 * Runs the page's handlers against a real library in temporary folders, with a test service that
 * hands out the key and a platform set to Windows. Each test gets its own library, settings and
 * service. `open` begins a run and `endRun` ends it within the same process, so a test can leave a
 * library and come back to it. The downloads folder and the list of opened folders last for the
 * whole file, so a successful export would be seen by later tests.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import sharp from 'sharp'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { pretendedWindows, type TestVornide, vornideOf } from '../../test/support/vornide.ts'
import { changeSettings, resetForTests as forgetSettings } from '../app/settings.ts'
import { blobPathFor, resetForTests as forgetBlobs } from '../captures/blob-files.ts'
import {
  evicted,
  resetForTests as resetLibrary,
  shutdownVault,
  startCaptureLibrary,
} from '../captures/capture-library.ts'
import { setVaultDirForTests } from '../captures/database.ts'
import { overCap } from '../captures/size-limit.ts'
import type { Person } from '../channels/person.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { ensureDataDirs, resetForTests as forgetPaths } from '../install/base-data-folder.ts'
import { endPictureDecoder } from '../media/pictures/decoder-queue.ts'
import { resetForTests as resetPhases } from '../vornide/service/phases.ts'
import { resetForTests as resetPipe } from '../vornide/service/request-pipe.ts'
import { resetForTests as resetStart, startVornide } from '../vornide/service/start-vornide.ts'
import { setSurroundings } from '../vornide/service/surroundings.ts'
import { captureLibraryHandlers, vaultCaps } from './capture-library.ts'

const engine = join(tempFolder('engine'), 'VelloranFiles.exe')
// An empty file is enough, since `pretendedWindows` stands in for running programs.
writeFileSync(engine, '')
const downloads = tempFolder('downloads')
/**
 * Collects what the handlers ask the desktop to open.
 */
const shown: string[] = []
const page = captureLibraryHandlers({
  shell: { openPath: async (path: string) => void shown.push(path) },
  facts: { folder: () => downloads },
} as unknown as Desktop)
/**
 * A person who picks exactly these files; no files means the choice was cancelled.
 */
const choosing = (...files: string[]) => ({ choose: async () => files }) as unknown as Person

let vornide: TestVornide
let errors: string[]
beforeEach(() => {
  vi.stubEnv('VELLORAN_PACE', '0.01')
  vi.stubEnv('VELLORAN_VORNIDE_EXE', engine)
  vi.stubEnv('LOCALAPPDATA', tempFolder('local'))
  vi.stubEnv('XDG_DATA_HOME', tempFolder('data'))
  // The stubs above have to be in place first, because the data folders are worked out anew after
  // this.
  forgetPaths()
  ensureDataDirs()
  forgetSettings()
  errors = []
  // Kept rather than printed, so that a test can look for a message among them.
  vi.spyOn(console, 'error').mockImplementation((...words) => void errors.push(words.join(' ')))
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(process.stderr, 'write').mockImplementation(() => true)
  vornide = vornideOf(tempFolder('indexed'))
  setSurroundings({ platform: 'win32', pipe: vornide.pipe, run: pretendedWindows(vornide, engine).run })
  setVaultDirForTests(tempFolder('library'))
})
afterEach(async () => {
  // The library closes before its service is killed and before the surroundings are put back.
  endRun()
  // Listeners belong to the module and would otherwise hear the events of the next test.
  for (const list of [evicted, overCap]) list.clear()
  await vornide.kill()
  setSurroundings({})
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})
afterAll(endPictureDecoder)

/**
 * Makes the modules forget their state as a new process would. The library's folder, the settings
 * and the service are left alone, so callers kill the service themselves before they call `open`
 * again.
 */
function endRun(): void {
  shutdownVault()
  for (const reset of [resetLibrary, forgetBlobs, resetPhases, resetPipe, resetStart]) reset()
}
async function open(): Promise<void> {
  await vornide.start()
  await startVornide()
  startCaptureLibrary(vaultCaps, 'win32')
  // `startCaptureLibrary` is not awaited; `stats` waits for the opening, so after this line the
  // library is ready.
  await page.stats()
}

test('elsewhere than on Windows the library is empty to look at, and takes nothing', async () => {
  startCaptureLibrary(vaultCaps, 'linux')
  // The cursor 9e15 lies beyond any present time in milliseconds, so the page begins with the
  // newest capture.
  expect(await page.capturesPaginate({ cursor: 9e15, limit: 5 })).toEqual({ items: [], total: 0, hasMore: false })
  expect([await page.capturesGet('x'), await page.capturesDateMarkers(0, 9e15)]).toEqual([null, []])
  // Calls that do not merely look must fail aloud, so that nobody believes a capture was kept.
  for (const call of [page.stats, () => page.capturesInsert({ type: 'pick' })])
    await expect(call()).rejects.toThrow('The capture vault is Windows-only on this build')
})

test('pages wait until the search service has given the key, which is the same ever after', async () => {
  // The service may take long to start on a busy machine, and so must their patience.
  vi.stubEnv('VELLORAN_PACE', '0.2')
  startCaptureLibrary(vaultCaps, 'win32')
  // Sent while the service is not running yet; the call stays pending and is awaited further down.
  const early = page.capturesInsert({ type: 'pick', colorHex: '#123456' })
  await vornide.start()
  await startVornide()
  const { uuid } = await early
  expect(uuid).toMatch(/^[\da-f]{8}-[\da-f]{4}-4/)
  endRun()
  await vornide.kill()
  await open()
  // The colour can be read after a restart of both sides, which it could not be with another key.
  expect(await page.capturesGet(uuid)).toMatchObject({ colorHex: '#123456' })
})

test.each([
  ['{"ok":true,"key":"1234"}', 'service returned a malformed key'],
  ['{"ok":false,"corrupt":true}', 'sealed vault key is unreadable (TPM cleared or OS reinstalled)'],
  ['{"ok":false}', 'could not obtain the vault key from the service'],
])(
  'after the answer %s pages are told so, and the next time the service is ready it is asked again',
  async (said, why) => {
    await vornide.start()
    await startVornide()
    // Replaces the service's answer to this one request before the library asks for its key.
    await vornide.force({ instead: { vault_key_get: said } })
    startCaptureLibrary(vaultCaps, 'win32')
    // Both calls are made before either is awaited, so both are already waiting when the opening
    // fails. One rejects with the reason, the other gets the empty page.
    const [stats, captures] = [page.stats(), page.capturesPaginate({ cursor: 9e15, limit: 5 })]
    await expect(stats).rejects.toThrow(`[vault] ${why}`)
    expect(await captures).toMatchObject({ items: [] })
    expect(errors.join()).toContain('init failed (startup), will retry on vornide-ready')
    // Nobody waits for ever where no next time comes.
    await expect(page.stats()).rejects.toThrow(why)
    await vornide.force({})
    await vornide.kill()
    // Only the pipe and the start are reset, not the library or the phases as in `endRun`: the
    // library must still be waiting for the service to be ready again.
    resetPipe()
    resetStart()
    await vornide.start()
    await startVornide()
    expect(await page.stats()).toMatchObject({ totalEntries: 0 })
  },
)

const image = (bytes: number) => new Uint8Array(bytes).fill(7)
/**
 * The image goes first, as from a page. If it is refused, the call throws and no capture is
 * inserted.
 */
async function snap(uuid: string, bytes: number, more = {}): Promise<void> {
  await page.blobsPut(uuid, image(bytes))
  await page.capturesInsert({ uuid, type: 'snap', blobPath: `${uuid}.bin`, ...more })
}

test('a full library refuses, warns or makes room, as the person has set it', async () => {
  // An image of 1000 bytes takes 1028 on disk. Two make 2056 and fit into 3000; a third would make
  // 3084, which the message rounds to 3 KB of 2.9 KB.
  changeSettings({ captureBlobCapBytes: 3000, captureDbCapBytes: -1, captureCapPolicy: 'strict' })
  await open()
  const warned: string[] = []
  overCap.on(({ words }) => void warned.push(words))
  await snap('capture-1', 1000, { createdAt: 1, pinned: 1 })
  await snap('capture-2', 1000, { createdAt: 2 })
  await expect(snap('capture-3', 1000)).rejects.toThrow(
    'The capture library is full (3 KB of its 2.9 KB limit), so this capture was not saved.',
  )
  expect(await page.blobsGet('capture-3')).toBeNull()
  // A file deleted behind the library's back must free its room: `by-hand-1` fits, and the total
  // is 2 × 1028 = 2056 again.
  rmSync(blobPathFor('capture-2'))
  await snap('by-hand-1', 1000)
  expect(await page.stats()).toMatchObject({ blobBytes: 2056 })
  await page.capturesDelete('by-hand-1')
  // The capture itself outlived its file, so putting the image back completes it for the steps
  // below.
  await page.blobsPut('capture-2', image(1000))

  changeSettings({ captureCapPolicy: 'warn' })
  // The same 3084 bytes are now accepted, with one warning.
  await snap('capture-3', 1000, { createdAt: 3 })
  expect(warned).toEqual(['3 KB of its 2.9 KB limit'])
  // Under this policy even a pass that was asked for deletes nothing.
  expect(await page.runEviction()).toMatchObject({ deleted: 0 })

  changeSettings({ captureCapPolicy: 'evict' })
  await page.capturesInsert({ uuid: 'old-pick', type: 'pick', createdAt: 1 })
  await page.capturesInsert({ uuid: 'pinned-pick', type: 'pick', createdAt: 0, pinned: 1 })
  await page.capturesInsert({ uuid: 'new-pick', type: 'pick' })
  // This image takes 928 bytes, which brings the total to 4012. Removing `capture-2` leaves 2984,
  // under the limit, so `capture-3` may stay.
  await snap('capture-4', 900, { createdAt: 4 })
  const { items } = await page.capturesPaginate({ cursor: 9e15, limit: 9 })
  // Newest first. `old-pick` went as an old capture without a pin, while `pinned-pick` is older
  // still and stays.
  expect(items.map(({ uuid }) => uuid)).toEqual(['new-pick', 'capture-4', 'capture-3', 'capture-1', 'pinned-pick'])
  // Making room is no occasion for a warning, so the count is still the one from before.
  expect([await page.blobsGet('capture-2'), warned.length]).toEqual([null, 1])

  // With no room allowed at all, the pinned `capture-1` alone is too much. A further pass must
  // then end without deleting, not keep trying.
  changeSettings({ captureBlobCapBytes: 0 })
  // The library's own first pass may have taken a part of them.
  expect(await page.runEviction()).toMatchObject({ finalStats: { totalEntries: 3 } })
  // What is left is pinned, and still too much.
  expect(await page.runEviction()).toMatchObject({ deleted: 0, reason: '' })
})

test('a first look removes images without a capture, but none whose capture is still on its way', async () => {
  await open()
  await snap('capture-1', 100)
  // No capture is ever inserted for this image, so the next run finds it alone.
  await page.blobsPut('orphan-1', image(100))
  endRun()
  await vornide.kill()
  const told: unknown[] = []
  // Listens before the library opens, since the first pass begins by itself and could be over
  // before a later listener is added.
  evicted.on(({ deleted, freedBytes, reason }) => void told.push([deleted, freedBytes, reason]))
  await open()
  // Arrives after the opening and has no capture yet, just as `orphan-1` has none; the first pass
  // must tell the two apart.
  await page.blobsPut('capture-2', image(100))
  // The 100 bytes of the image count as 128 on disk.
  await expect.poll(() => told).toEqual([[1, 128, "gc'd 1 orphan blobs"]])
  expect([await page.blobsGet('orphan-1'), (await page.blobsGet('capture-2'))?.length]).toEqual([null, 100])
  // Two images of 128 bytes are left by now, and the pass that was asked for takes one of them.
  expect(await page.runEviction()).toMatchObject({ deleted: 1, finalStats: { blobBytes: 128 } })
})

test('locked, the library tells nothing until it is unlocked', async () => {
  await open()
  const { uuid } = await page.capturesInsert({ type: 'pick' })
  await page.lock()
  // This read is one that answers with an empty value when the library never opened. After a lock
  // it must reject instead, or the capture would seem to be gone.
  await expect(page.capturesGet(uuid)).rejects.toThrow('called before openVault()')
  // Compared with what was there before, so that a failed export is seen to leave no folder
  // behind.
  const before = readdirSync(downloads)
  await expect(page.exportImages()).rejects.toThrow('called before openVault()')
  expect(readdirSync(downloads), 'no half backup').toEqual(before)
  expect([await page.unlock(), (await page.capturesGet(uuid))?.uuid]).toEqual([true, uuid])
})

test('what was exported comes back into another library, and pictures come from any folder', async () => {
  await open()
  expect(await page.exportImages()).toMatchObject({ exported: 0, colors: 0 })
  // An export with nothing in it creates no folder. This also relies on no earlier test having
  // exported anything.
  expect(readdirSync(downloads)).toEqual([])
  const picture = await sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  await page.blobsPut('capture-1', picture)
  const fields = { type: 'snap', createdAt: 5, label: 'first', width: 30 }
  await page.capturesInsert({ uuid: 'capture-1', blobPath: 'x', thumbnail: image(9), ...fields })
  await page.capturesInsert({ uuid: 'capture-2', type: 'pick', colorHex: '#ff0000', createdAt: 6 })
  await snap('capture-3', 1, { createdAt: 4 })
  // Overwrites the stored file directly, so that the capture is still listed while its image
  // cannot be read.
  writeFileSync(blobPathFor('capture-3'), 'damaged, and long enough for an image')
  const { folder, ...counts } = await page.exportImages()
  // One image, one colour and one failure: a damaged image does not stop the others, and the
  // folder is opened once.
  expect([counts, shown]).toEqual([{ exported: 1, colors: 1, failed: 1 }, [folder]])
  // A second export gets a folder of its own and does not mix with the first.
  expect((await page.exportImages()).folder).not.toBe(folder)

  endRun()
  await vornide.kill()
  // From here on a different, empty library is in use, while the exported folder stays where it
  // was.
  setVaultDirForTests(tempFolder('other'))
  await open()
  const png = readdirSync(folder).find(name => name.endsWith('.png'))!
  // The picture leaves the library byte for byte, without being encoded again.
  expect(readFileSync(join(folder, png)).equals(picture)).toBe(true)
  writeFileSync(join(folder, 'broken.png'), 'no picture')
  const from = (...names: string[]) => page.importImages(choosing(...names.map(name => join(folder, name))))
  const forged = join(tempFolder('forged'), 'manifest.json')
  // The path leads out of the manifest's own folder to a picture that does exist, so the failure
  // is due to where it lies and not to a missing file.
  const outside = { uuid: 'capture-4', type: 'snap', image: relative(dirname(forged), join(folder, png)) }
  writeFileSync(forged, JSON.stringify({ v: 1, captures: [outside] }))
  expect(await page.importImages(choosing(forged))).toMatchObject({ imported: 0, failed: 1 })
  // With a manifest among the chosen files the picture beside it is not imported separately: the 3
  // are the captures in the manifest, as the next line confirms.
  expect(await from(png, 'manifest.json')).toEqual({ imported: 3, failed: 0, alreadyThere: 0 })
  // Captures are recognised by their uuid, so a repeated import adds nothing and is not a failure.
  expect(await from('manifest.json')).toEqual({ imported: 0, failed: 0, alreadyThere: 3 })
  expect(await page.capturesGet('capture-1')).toMatchObject({ ...fields, thumbnail: Buffer.from(image(9)) })
  expect(await page.blobsGet('capture-1')).toEqual(picture)
  // Without a manifest each file stands for itself, and a broken one is counted while the good one
  // comes in.
  expect(await from(png, 'broken.png')).toMatchObject({
    imported: 1,
    failed: 1,
    error: expect.stringContaining('broken'),
  })
  // The other captures carry dates from 4 to 6, so the picture just imported is the newest.
  const [taken] = (await page.capturesPaginate({ cursor: 9e15, limit: 1 })).items
  expect(taken).toMatchObject({ type: 'extract', width: 30, height: 20, label: png })
  expect(await page.importImages(choosing())).toEqual({ canceled: true, imported: 0, failed: 0 })
})
