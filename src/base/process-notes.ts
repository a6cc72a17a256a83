import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from './files-and-folders.ts'
import { readJsonOr } from './json-file.ts'
import { recordedPidAlive } from './process-alive.ts'
import { replaceFile } from './replace-file.ts'
import { savedPlace } from './stored-path.ts'

/** What a process has in hand, written down before it moves anything. */
export type Note = {
  /** It is done, or was undone. */
  end(): void
  /** It could not be done to the end here: whoever comes next takes it up, as if this process were gone. */
  leave(): void
}

/** Notes what this process has in hand, in a folder below `root` where everybody looks who comes after it. */
export function noteInHand(root: string, folder: string, kind: string, what: unknown): Note {
  const id = noteId()
  const name = `${kind}-${id}`
  writeNote(root, folder, name, what)
  const file = join(placeOf(root, folder), name)
  return {
    end() {
      rmSync(file, { force: true })
      if (!existsSync(join(root, folder))) outOfReach.add(name)
    },
    leave() {
      try {
        // Also where the disk has no room for another byte.
        renameSync(file, join(placeOf(root, folder), `${kind}-0-${id.split('-')[1]}`))
      } catch {
        outOfReach.add(name)
      }
    },
  }
}

/** Notes that this process could not end or leave, as their drive was taken out: once it is back, they are left to others. */
const outOfReach = new Set<string>()

/** Tells the notes of one process from those of others, and from each other. */
export function noteId(): string {
  return `${process.pid}-${randomBytes(6).toString('hex')}`
}

/** Writes a note whose name ends with what `noteId` gave; nothing to note is no file. */
export function writeNote(root: string, folder: string, name: string, what: unknown): void {
  const place = placeOf(root, folder)
  if (what === undefined) {
    rmSync(join(place, name), { force: true })
    return
  }
  mkdirSync(place, { recursive: true })
  replaceFile(join(place, name), JSON.stringify(what), { flush: false })
}

type FoundNote = {
  what: unknown
  /** The process that wrote it is gone, or left it to others. */
  isLeft: boolean
  end(): void
}

/** What processes have in hand there, of one kind or of all. */
export function notesIn(root: string, folder: string, kind?: string): FoundNote[] {
  const entries = entriesOf(join(root, folder))
  // Asked before everything that is done in a copy, and there hardly ever is one.
  if (entries.length === 0) return []
  const place = placeOf(root, folder)
  return entries.flatMap(({ name }) => {
    const [, given = '', pid] = /^(?:(.+)-)?(\d+)-[0-9a-z]+$/.exec(name) ?? []
    const file = join(place, name)
    // One that is being written has no such name yet.
    if (name.endsWith('.tmp') || (kind !== undefined && given !== kind)) return []
    return {
      what: readJsonOr<unknown>(file, null),
      isLeft: outOfReach.has(name) || !belongsToLiveProcess(file, Number(pid)),
      end: () => rmSync(file, { force: true, recursive: true }),
    }
  })
}

/** Notes of dead processes are removed: a link in a folder that somebody sent could have any folder emptied. */
function placeOf(root: string, folder: string): string {
  return savedPlace(root, folder)
}

function belongsToLiveProcess(file: string, pid: number): boolean {
  const writtenAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs
  return pid > 0 && writtenAt !== undefined && recordedPidAlive(pid, writtenAt)
}
