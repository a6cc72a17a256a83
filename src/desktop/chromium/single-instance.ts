// One process at a time has a data folder. A later one hands over what it was started with, and leaves.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { isDiskFull } from '../../base/files-and-folders.ts'
import { readFields } from '../../base/json-file.ts'
import { recordedPidAlive, thisComputer } from '../../base/process-alive.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { sleepSync } from '../../base/sleep-sync.ts'

/** Whoever lets a letter lie for so long is none of ours: another program has the number by now, or it hangs for good. */
const PATIENCE_MS = 10_000
const LOOK_MS = 20

type Holder = { pid: number; at: number; on: string }
export type Claim = { first: boolean; release(): void }

/** The first of a folder hears the words of later ones until it releases the folder. */
export function claimFolder(
  folder: string,
  words: string[],
  launched: (words: string[]) => void,
  patienceMs = PATIENCE_MS,
): Claim {
  const holder = join(folder, 'running.json')
  const letters = join(folder, 'started-again')
  mkdirSync(letters, { recursive: true })
  const letter = join(letters, `${Date.now()}-${process.pid}.json`)
  const deadline = performance.now() + patienceMs
  let sent = false
  while (!becomeHolder(holder, performance.now() >= deadline)) {
    if (!sent) send(letter, words)
    else if (!existsSync(letter)) return { first: false, release() {} }
    sent = true
    sleepSync(LOOK_MS)
  }
  rmSync(letter, { force: true })
  const stop = hearLetters(letters, launched)
  return {
    first: true,
    release() {
      stop()
      try {
        if (holderIn(holder)?.pid === process.pid) rmSync(holder, { force: true })
      } catch {
        // On a disk that has become read-only it stays, and holds nobody up once this process has ended.
      }
    },
  }
}

/** On a full disk the letter is empty: the first one shows itself, and knows no more. */
function send(letter: string, words: string[]): void {
  try {
    replaceFile(letter, JSON.stringify(words), { flush: false })
  } catch (error) {
    if (!isDiskFull(error)) throw error
    writeFileSync(letter, '')
  }
}

function becomeHolder(file: string, anyway: boolean): boolean {
  if (!anyway && isHeld(file)) return false
  let ours = false
  try {
    withFileLock(file, () => {
      if (!anyway && isHeld(file)) return
      const holder: Holder = { pid: process.pid, at: Date.now(), on: thisComputer() }
      replaceFile(file, JSON.stringify(holder), { flush: false })
      ours = true
    })
  } catch (error) {
    // A full disk takes no record of who is the first, and the window is to open all the same.
    if (!isDiskFull(error)) throw error
    ours = true
  }
  return ours
}

function isHeld(file: string): boolean {
  const holder = holderIn(file)
  if (!holder || holder.pid === process.pid) return false
  // Of another computer on the same folder nobody here can say whether it runs.
  return holder.on === thisComputer() && recordedPidAlive(holder.pid, holder.at)
}

function holderIn(file: string): Holder | undefined {
  const holder = readFields(file) as Holder
  return Number.isInteger(holder.pid) ? holder : undefined
}

function hearLetters(folder: string, launched: (words: string[]) => void): () => void {
  const read = () => {
    for (const name of readdirSync(folder).sort()) {
      if (!name.endsWith('.json')) continue
      const words = wordsIn(join(folder, name))
      rmSync(join(folder, name), { force: true })
      if (words) launched(words)
    }
  }
  const watcher = watch(folder, () => {
    try {
      read()
    } catch {
      // Somebody removed the folder; the next start takes a new one.
    }
  })
  watcher.on('error', () => {})
  // One may have come before the watch.
  const first = setImmediate(read)
  return () => {
    clearImmediate(first)
    watcher.close()
  }
}

function wordsIn(file: string): string[] | undefined {
  try {
    const words: unknown = JSON.parse(readFileSync(file, 'utf8') || '[]')
    return Array.isArray(words) ? words.map(String) : undefined
  } catch {
    return undefined
  }
}
