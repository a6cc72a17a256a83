import { type BigIntStats, statSync } from 'node:fs'
import { stat, statfs } from 'node:fs/promises'
import { NO_WORK_FOLDERS } from '../../base/folder-tree.ts'
import { saveChangesWhileAway, scheduleCycle } from '../copy/saves/automatic-saves.ts'
import {
  boundedQuietTime,
  changesAreHeard,
  markOverflow,
  persistedIdleFor,
  quietTimeNow,
  setQuietTime,
  stopQuietTimer,
} from '../copy/saves/quiet-time.ts'
import { detailSaid } from '../engine/older-saves.ts'
import { tellTreeChanged } from '../engine/tree-changes.ts'
import { unsavedHere, unsavedPlaces } from '../history/project-status.ts'
import { neverSharedByName } from '../never-share/is-never-shared.ts'
import { DOT_IGNORE, ignoreText } from '../never-share/never-share-list.ts'
import { runtime, runtimeOf } from '../turns/runtime.ts'
import { startDoorbell, stopDoorbell } from './project-bells.ts'
import { armFollow, disarmFollow, isFollowed } from './retry-pushes.ts'
import { closeAllWatches, closeWatch, watches, watchTree } from './watch-tree.ts'

/** How a project's folder is watched. */
export type WatchSpec = { path: string; autoVersion: boolean; idleMs?: number | undefined }

const SKIPPED: ReadonlySet<string> = new Set(NO_WORK_FOLDERS)
/** Those that people give to folders of their own, too: saves take them in where no rule keeps them out. */
const MAYBE_WORK = new Set(['.claude', 'build', 'dist', 'out', 'release', 'target'])
/** Programs write into these all the time. People may keep such files, too. */
const MAYBE_WORK_ENDS = /\.(?:log|tmp)$/

/** How often each folder is looked for: that of a drive may go away, and come back as another one. */
const LOOK_MS = 5000

/** How often a folder is looked through of which not everything is heard. */
const LOOK_THROUGH_MS = 300_000
/**
 * By their numbers on Linux, the drives on which other computers, or Windows below this Linux, change files unheard: NFS,
 * SMB, AFS, Ceph, Lustre, GPFS, BeeGFS, Plan 9, VirtualBox, and those that a program serves, such as sshfs.
 */
const FAR_DRIVES = new Set([
  0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x5346414f, 0xc36400, 0xbd00bd0, 0x47504653, 0x19830326, 0x1021997,
  0x786f4256, 0x65735546,
])

const specs = new Map<string, WatchSpec>()
/** Which folder of the disk each watch is on. */
const watchedFolders = new Map<string, string | undefined>()
let looks: NodeJS.Timeout | undefined
let looksThrough: NodeJS.Timeout | undefined

/**
 * Keeps a project alive: its folder is watched, an owed push is retried, and its news from the vault are heard. A
 * project that makes its saves by itself goes on doing so until `watchAs` or `stopWatcher`.
 */
export function startWatcher(spec: WatchSpec): void {
  const { path: root } = spec
  const savedByHand = specs.get(root)?.autoVersion === false
  setQuietTime(root, boundedQuietTime(spec.idleMs ?? persistedIdleFor(root)))
  const autoVersion = spec.autoVersion || specs.get(root)?.autoVersion === true
  specs.set(root, { ...spec, autoVersion })
  // One that another process has just made or moved has no record here yet, and only what has one is saved.
  runtimeOf(root)
  if (!watches.has(root)) watchFolder(root)
  looks ??= setInterval(() => specs.forEach(spec => void renewWatch(spec)), LOOK_MS).unref()
  looksThrough ??= setInterval(() => specs.forEach((_, root) => void lookThrough(root)), LOOK_THROUGH_MS).unref()
  armFollow(root)
  startDoorbell(root)
  if (!autoVersion || !savedByHand) return
  // What changed until now was told, and not kept for a save.
  changesAreHeard(root)
  scheduleCycle(root, [])
}

/** The same after a change of its settings: saves may be made by hand from now on. */
export function watchAs(spec: WatchSpec): void {
  const { path: root, autoVersion } = spec
  if (!autoVersion && specs.get(root)?.autoVersion) {
    specs.delete(root)
    stopQuietTimer(root)
  }
  startWatcher(spec)
}

/** When the vault ends. */
export function stopWatching(): void {
  clearInterval(looks)
  clearInterval(looksThrough)
  looks = looksThrough = undefined
  closeAllWatches()
}

export function stopWatcher(root: string): void {
  closeWatch(root)
  watchedFolders.delete(root)
  specs.delete(root)
  stopQuietTimer(root)
  disarmFollow(root)
  stopDoorbell(root)
}

/** Folders that are being looked for: a drive of another computer may take long to say that it is gone. */
const lookedFor = new Set<string>()

/** A watch hears nothing of the folder that has taken the place of its own. */
async function renewWatch({ path: root }: WatchSpec): Promise<void> {
  if (lookedFor.has(root)) return
  lookedFor.add(root)
  const found = await stat(root, { bigint: true }).catch(() => undefined)
  lookedFor.delete(root)
  const spec = specs.get(root)
  const isTheSame = idOf(found) === watchedFolders.get(root) && !watches.get(root)?.hasEnded
  if (!spec || looks === undefined || isTheSame) return
  watchAnew(root)
  if (!found) return
  startDoorbell(root)
  if (spec.autoVersion)
    await saveChangesWhileAway(root).catch(error => console.warn(`[watch] ${root}: ${error.message}`))
}

/** Those that are being looked through, which may take long. */
const lookedThrough = new Set<string>()

/** Finds what was changed where nothing is heard of it. */
async function lookThrough(root: string): Promise<void> {
  if (lookedThrough.has(root) || !watches.has(root) || !(watches.get(root)!.isPartial || (await isFar(root)))) return
  lookedThrough.add(root)
  const unsaved = await unsavedHere(root).catch(() => undefined)
  lookedThrough.delete(root)
  const places = unsaved && unsavedPlaces(unsaved)
  if (places?.length !== 0 && specs.has(root)) heard(root, places)
}

async function isFar(root: string): Promise<boolean> {
  if (process.platform === 'darwin') return root.startsWith('/Volumes/')
  const drive = process.platform === 'linux' && (await statfs(root).catch(() => undefined))
  return drive ? FAR_DRIVES.has(drive.type) : false
}

/** Tells a folder from another one at the same path. */
function idOf(found: BigIntStats | undefined): string | undefined {
  return found && `${found.dev}-${found.ino}`
}

function watchAnew(root: string): void {
  closeWatch(root)
  watchFolder(root)
}

/** A folder that cannot be watched is saved on other occasions. */
function watchFolder(root: string): void {
  watchedFolders.delete(root)
  // Nobody has heard what changed before now.
  tellTreeChanged(root)
  try {
    const found = statSync(root, { bigint: true, throwIfNoEntry: false })
    if (!found) return
    watchedFolders.set(root, idOf(found))
    const [list, isNeverShared] = [ignoreText(root), neverSharedByName(root)]
    const isSkipped = (name: string) => SKIPPED.has(name) && (!MAYBE_WORK.has(name) || isNeverShared(name, true))
    watches.set(
      root,
      watchTree(
        root,
        (name, isTop) => isTop && isSkipped(name),
        changed => {
          const isWork = changed === undefined || !MAYBE_WORK_ENDS.test(changed) || !isNeverShared(changed, false)
          if (isWork) heard(root, changed === undefined ? undefined : [changed])
          // What it no longer keeps out was not heard until now.
          if (changed === DOT_IGNORE && ignoreText(root) !== list) watchAnew(root)
        },
      ),
    )
    changesAreHeard(root)
  } catch (error) {
    console.warn(`[watch] ${root} is not watched: ${(error as Error).message}`)
  }
}

/** Without names anything may have changed. */
function heard(root: string, changed: readonly string[] | undefined): void {
  tellTreeChanged(root)
  if (!specs.get(root)?.autoVersion) return
  if (changed === undefined || watches.get(root)?.isPartial) markOverflow(root, 'watch')
  scheduleCycle(root, changed ?? [])
}

export function resetForTests(): void {
  for (const root of [...specs.keys()]) stopWatcher(root)
  stopWatching()
}

/** What this process knows of a project right now, for a diagnosis. The folder is taken as registered. */
export function debugRoot(root: string) {
  const entry = runtime.get(root)
  const quiet = quietTimeNow(root)
  return {
    known: entry !== undefined,
    status: entry?.status,
    detail: detailSaid(entry?.detail),
    busy: entry?.busy,
    pushPending: entry?.pushPending,
    versionCount: entry?.versionCount,
    watcher: watches.has(root),
    followTimer: isFollowed(root),
    debounceTimer: quiet.timer,
    pendingEvents: quiet.waiting,
    idleMs: quiet.idleMs,
  }
}
