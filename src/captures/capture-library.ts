// The library's life: it opens once the search service has given its key, at the start or whenever that becomes ready.
import { setTimeout as wait } from 'node:timers/promises'
import { eventList } from '../base/event-list.ts'
import { paced } from '../base/pace.ts'
import { onVornideReady } from '../vornide/service/phases.ts'
import { isStoredNow } from './blob-files.ts'
import { dropOldBinned, hasImage } from './captures.ts'
import { closeVault, openVault, vaultPaths } from './database.ts'
import { forgetCachedKey, initVaultKey } from './library-key.ts'
import type { CaptureCaps } from './size-limit.ts'
import { type EvictionResult, runEviction } from './size-limit.ts'

const FIRST_PASS_MS = 30_000
/** Nobody knows when the next attempt comes. */
const AFTER_FAILURE_MS = 30_000

/** Old captures were removed soon after the start. */
export const evicted = eventList<[result: EvictionResult]>()

type Latch = { opened: Promise<void>; open(): void; fail(error: Error): void }
let latch = newLatch()
let attempt: Promise<void> | undefined
let wasOpened = false
let lastFailure: Error | undefined
let passes: NodeJS.Timeout | undefined

/** Opens the library now, or as soon as the search service is ready. `caps` is asked anew each time. */
export function startCaptureLibrary(caps: () => CaptureCaps, platform = process.platform): void {
  if (platform !== 'win32') return void latch.fail(new Error('The capture vault is Windows-only on this build'))
  void tryVaultInit('startup', caps)
  onVornideReady(() => void tryVaultInit('vornide-ready', caps))
}

/** Resolves when the library is open, and rejects when an attempt to open it has failed. */
export async function libraryOpened(): Promise<void> {
  const failure = lastFailure
  if (!failure) return latch.opened
  const patience = wait(paced(AFTER_FAILURE_MS), undefined, { ref: false })
  await Promise.race([latch.opened, patience.then(() => Promise.reject(failure))])
}

export function shutdownVault(): void {
  clearTimeout(passes)
  closeVault()
  forgetCachedKey()
}

function tryVaultInit(reason: string, caps: () => CaptureCaps): Promise<void> {
  if (wasOpened) return Promise.resolve()
  attempt ??= open(reason, caps).finally(() => {
    attempt = undefined
  })
  return attempt
}

async function open(reason: string, caps: () => CaptureCaps): Promise<void> {
  try {
    await initVaultKey()
    openVault()
  } catch (error) {
    lastFailure = error as Error
    latch.fail(lastFailure)
    latch = newLatch()
    return console.error(`[vault] init failed (${reason}), will retry on vornide-ready:`, error)
  }
  wasOpened = true
  lastFailure = undefined
  latch.open()
  process.stderr.write(`[vault] opened at ${vaultPaths().vaultDir}\\ (TPM-tier key, ${reason})\n`)
  passes = setTimeout(firstPass, paced(FIRST_PASS_MS), caps).unref()
}

async function firstPass(caps: () => CaptureCaps): Promise<void> {
  const now = caps()
  try {
    dropOldBinned()
    if (now.blobCapBytes < 0 && now.dbCapBytes < 0) return
    const result = await runEviction(now, uuid => hasImage(uuid) || isStoredNow(uuid))
    if (result.deleted === 0) return
    const { deleted, freedBytes, reason } = result
    process.stderr.write(`[vault] eviction: ${deleted} item(s) freed ${freedBytes}B, ${reason}\n`)
    evicted.tell(result)
  } catch (error) {
    console.error('[vault.eviction] startup pass failed:', error)
  }
}

function newLatch(): Latch {
  const made = {} as Latch
  made.opened = new Promise((open, fail) => Object.assign(made, { open, fail }))
  // Perhaps nobody waits for it.
  made.opened.catch(() => {})
  return made
}

export function resetForTests(): void {
  latch = newLatch()
  attempt = undefined
  wasOpened = false
  lastFailure = undefined
}
