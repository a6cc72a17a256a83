import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import type { Worker } from 'node:worker_threads'
import { askDirectly } from './file-looks.ts'
import type { StillFolders } from './still-folders.ts'

/**
 * The folders to look at, each followed by its print, and an answer for each that the threads and the scan share. They go to
 * every thread: one text is there sooner than thousands.
 */
export type Ahead = { root: string; folders: string; answers: Uint8Array<SharedArrayBuffer> }

export const [OPEN, TAKEN, STILL, STILL_WITHOUT_FOLDERS] = [0, 1, 2, 3]

/** For fewer a thread takes longer to start than it spares. */
const FILES_A_THREAD = 12_000
const MOST_THREADS = 7
/** What a look makes is garbage at once. In more memory than this it leaves the processor's cache before it is reused. */
const YOUNG_MB = 3
const PROGRAM = join(import.meta.dirname, 'folder-looker.cjs')

/** None in an engine that ends after its run: to start them costs more than one scan spares. */
let threads: Worker[] | undefined

/** Lets the scans of this process, which has many to make, have threads that stay for the next one. */
export function keepThreads(): void {
  threads ??= []
}

/**
 * Lets threads find out which folders look as they did when they were still, from the last one on, while the scan goes through
 * them from the first. Answers what they know of a folder; the scan looks itself where that is neither kind of still.
 */
export function lookAhead(root: string, still: StillFolders): (folder: string) => number {
  if (!threads) return () => OPEN
  let files = 0
  for (const print of still.values()) files += Number(print.split(' ', 2)[1])
  const wanted = Math.min(Math.floor(files / FILES_A_THREAD), MOST_THREADS, availableParallelism() - 1)
  if (wanted < 1) return () => OPEN
  askDirectly()
  while (threads.length < wanted) threads.push(startThread())
  const places = new Map<string, number>()
  let folders = ''
  for (const [folder, print] of still) {
    places.set(folder, places.size)
    folders += `${folder}\0${print}\0`
  }
  const answers = new Uint8Array(new SharedArrayBuffer(still.size))
  for (const thread of threads) thread.postMessage({ root, folders, answers } satisfies Ahead)
  return folder => {
    const at = places.get(folder)
    return at === undefined ? OPEN : Atomics.compareExchange(answers, at, OPEN, TAKEN)
  }
}

function startThread(): Worker {
  const { Worker } = process.getBuiltinModule('node:worker_threads')
  const thread = new Worker(PROGRAM, { resourceLimits: { maxYoungGenerationSizeMb: YOUNG_MB } })
  thread.unref()
  // The scan looks itself at what a thread leaves.
  thread.on('error', () => (threads = threads?.filter(other => other !== thread)))
  return thread
}
