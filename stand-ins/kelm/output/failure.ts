import { accessSync, constants } from 'node:fs'

/** An end that people read: the run fails with this sentence, after the lines that name what it is about. */
export class Failure extends Error {
  constructor(
    sentence: string,
    readonly lines: string[] = [],
    readonly status = 1,
  ) {
    super(sentence)
  }
}

/** The exit status tells callers of a rehearsed move what stands in its way. */
const STAGED_STATUS = 3
const IN_THE_WAY_STATUS = 44

export function stagedState(): Failure {
  return new Failure('this copy has staged state: save it, or unstage it, first', [], STAGED_STATUS)
}

const LOCAL_CHANGES = 'Local modifications prevent synchronization'

/** Unsaved edits lie where a run would write: a line for each, then the failure itself. */
export function localChanges(edited: { path: string; incoming: number | undefined }[]): Failure {
  const lines = edited.map(({ path, incoming }) => `File has local changes: ${path} (incoming size ${incoming ?? 0})`)
  return new Failure(LOCAL_CHANGES, [LOCAL_CHANGES, ...lines], IN_THE_WAY_STATUS)
}

export function damagedStore(): Failure {
  return new Failure('the history in the .quarn folder of this copy is damaged; the files beside it are as they were')
}

/**
 * The disk's own refusals in words that callers know, or in such as steer none of them: "permission denied" would end
 * all retries of a push, and "no such file" would mean that a save lacks it.
 */
export function asFailure(error: unknown): Failure {
  if (error instanceof Failure) return error
  const { code, message, syscall, ...about } = error as NodeJS.ErrnoException & { dest?: string }
  // A file on its way into the folder has the place that it goes to for a name.
  const path = about.dest ?? about.path
  if (code === 'ENOSPC' || code === 'EDQUOT' || code === 'SQLITE_FULL' || code === 'SQLITE_IOERR_SHMSIZE')
    return new Failure('no space left on this disk')
  if (code === 'SQLITE_NOTADB' || code?.startsWith('SQLITE_CORRUPT')) return damagedStore()
  if (code?.startsWith('SQLITE_READONLY') || code === 'SQLITE_CANTOPEN')
    return new Failure('the .quarn folder of this copy can only be read: nothing was changed')
  const isHeld = process.platform === 'win32' && syscall === 'rename' && (code === 'EPERM' || code === 'EACCES')
  if (code === 'EBUSY' || code === 'ETXTBSY' || isHeld) {
    return new Failure(`${path} is held open by another program: close it and sync again`)
  }
  if (code === 'EACCES' || code === 'EPERM') {
    const isRead = syscall === 'scandir' || syscall === 'lstat' || (syscall === 'open' && isClosedFile(path))
    return new Failure(
      isRead ? `${path} can't be read: nothing was changed` : `the system does not let kelm write ${path}`,
    )
  }
  return new Failure(code === 'ENOENT' ? `${path} is not there` : (message ?? String(error)))
}

/** Whether a file is there that may not be read. */
function isClosedFile(path = ''): boolean {
  try {
    accessSync(path, constants.R_OK)
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EACCES'
  }
}
