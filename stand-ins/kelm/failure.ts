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

/** The disk's own refusals in the words that callers know; anything else stays as it is. */
export function asFailure(error: unknown): Failure {
  if (error instanceof Failure) return error
  const { code, path, message } = error as NodeJS.ErrnoException
  if (code === 'ENOSPC' || code === 'EDQUOT' || code === 'SQLITE_FULL') return new Failure('no space left on this disk')
  if (path !== undefined && (code === 'EBUSY' || code === 'ETXTBSY')) {
    return new Failure(`${path} is held open by another program: close it and sync again`)
  }
  return new Failure(message ?? String(error))
}
