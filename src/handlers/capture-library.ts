/*
 * Gives pages access to the capture library: listing, changing, storing images, exporting and
 * importing. Every call first waits for the library to open, through `opened` or `orEmpty`, which
 * differ in what happens when the opening fails. Calls that may add images or make room read the
 * limits from the settings at that moment, so a changed limit counts from the next call on.
 */
import { randomUUID } from 'node:crypto'
import { appSettings } from '../app/settings.ts'
import { binBlob, countBlobsAnew, getBlob } from '../captures/blob-files.ts'
import { evicted, libraryOpened } from '../captures/capture-library.ts'
import {
  bringBackCaptures,
  bulkDeleteCaptures,
  countBinned,
  getCaptureByUuid,
  getCaptureDateMarkers,
  insertCapture,
  paginateCaptures,
  togglePinCapture,
  updateCapture,
} from '../captures/captures.ts'
import { closeVault, openVault, vaultPaths } from '../captures/database.ts'
import { exportToDownloads } from '../captures/export-captures.ts'
import { importCaptureBackup, importImageFiles, type LookAtPicture } from '../captures/import-captures.ts'
import type { CaptureCaps } from '../captures/size-limit.ts'
import { getStorageStats, overCap, runEviction, storeImage } from '../captures/size-limit.ts'
import type { captureLibraryChannels } from '../channels/capture-library.ts'
import type { Person } from '../channels/person.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { imageOp } from '../media/pictures/decoder-queue.ts'

const PICTURES = ['webp', 'png', 'jpg', 'jpeg', 'gif', 'bmp', 'tiff', 'avif']
const THUMBNAIL_SIDE = 256

export const captureLibraryHandlers = ({ shell, facts }: Pick<Desktop, 'shell' | 'facts'>) =>
  ({
    capturesPaginate: orEmpty({ items: [], total: 0, hasMore: false }, paginateCaptures),
    capturesGet: orEmpty(null, getCaptureByUuid),
    capturesDateMarkers: orEmpty([], getCaptureDateMarkers),
    capturesInsert: opened(fields => insertCapture(String(fields.uuid ?? randomUUID()), fields)),
    capturesUpdate: opened(updateCapture),
    capturesDelete: opened(uuid => void bulkDeleteCaptures([uuid])),
    capturesBulkDelete: opened(bulkDeleteCaptures),
    capturesTogglePin: opened(togglePinCapture),
    blobsPut: opened((uuid: string, image: Uint8Array | null) => {
      // Thrown inside the wrapper, so the page sees a rejected call and nothing is stored.
      if (!image) throw new Error('not saved: the picture did not arrive')
      return storeImage(uuid, image, vaultCaps())
    }),
    blobsGet: opened(getBlob),
    blobsDelete: opened(uuid => void binBlob(uuid)),
    countDeleted: orEmpty(0, countBinned),
    bringBackDeleted: opened(bringBackCaptures),
    stats: opened(() => countBlobsAnew().then(getStorageStats)),
    runEviction: opened(() => runEviction(vaultCaps())),
    lock: opened(closeVault),
    unlock: opened(() => {
      // The wrapper waits for the opening at the start, which a later lock does not undo;
      // `openVault` is what makes a locked library readable again.
      openVault()
      return true
    }),
    revealFolder: opened(() => shell.openPath(vaultPaths().vaultDir)),
    exportImages: opened(() => exportToDownloads(shell, facts.folder('downloads'))),
    importImages: opened(importImages),
    onEviction: evicted.on,
    onOverCap: overCap.on,
  }) satisfies HandlersOf<typeof captureLibraryChannels>

/** The limits as the person has set them now. */
export function vaultCaps(): CaptureCaps {
  const { captureBlobCapBytes, captureDbCapBytes, captureCapPolicy } = appSettings()
  return { blobCapBytes: captureBlobCapBytes, dbCapBytes: captureDbCapBytes, policy: captureCapPolicy }
}

/** Waits until the library is open. */
function opened<Args extends unknown[], Answer>(run: (...args: Args) => Answer) {
  return async (...args: Args): Promise<Awaited<Answer>> => {
    // A failed opening rejects here, so `run` is not reached and the page hears the reason.
    await libraryOpened()
    return await run(...args)
  }
}

/** The same for pages that only look: a library that never opened in this run is empty to them. */
function orEmpty<Args extends unknown[], Answer>(empty: Answer, run: (...args: Args) => Answer) {
  return async (...args: Args): Promise<Answer> => {
    try {
      // The wait alone stands inside the `try`. Errors from `run`, such as those of a locked
      // library, must reach the page and not look like an empty library.
      await libraryOpened()
    } catch {
      return empty
    }
    return run(...args)
  }
}

async function importImages(person: Person) {
  const files = await person.choose({
    what: 'file',
    several: true,
    title: 'Import images into the vault',
    button: 'Import',
    filters: [{ name: 'Images or a capture backup', endings: [...PICTURES, 'json'] }],
  })
  // An empty choice means the person cancelled, which is reported apart from an import that
  // brought nothing.
  if (files.length === 0) return { canceled: true, imported: 0, failed: 0 }
  // Matches the whole file name in any case and after either slash: `backup\Manifest.JSON` counts,
  // `my-manifest.json` does not.
  const manifest = files.find(file => /(^|[\\/])manifest\.json$/i.test(file))
  // A manifest takes precedence, and the other chosen files are then not imported by themselves.
  return manifest ? importCaptureBackup(manifest, vaultCaps()) : importImageFiles(files, vaultCaps(), look)
}

/**
 * Reads the size first and makes the thumbnail after that, so a file whose size cannot be read
 * costs no second step and yields null.
 */
const look: LookAtPicture = async file => {
  const size = await imageOp('meta', { file }, { file })
  if (!size) return null
  // A picture that states no orientation counts as upright. Orientations 5 to 8 turn it by a
  // quarter, so 4000 by 3000 with orientation 6 is given as 3000 by 4000.
  const { width, height, orientation = 1 } = size
  const thumbnail = await imageOp('thumb', { file, size: THUMBNAIL_SIDE }, { file })
  // Photographs may lie on their side.
  return orientation > 4 ? { width: height, height: width, thumbnail } : { width, height, thumbnail }
}
