/** The answer of an operation that was refused: why, in a sentence for the person and perhaps in a word for programs. */
export type Refused = { ok: false; error: string; code?: string }

export function refused(error: string): Refused {
  return { ok: false, error }
}

/** Ends an operation from deep inside it; whoever runs the operation answers `refusedBy(error)`. */
export class Refusal extends Error {
  readonly code: string | undefined

  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}

export function refusedBy(error: unknown): Refused {
  const { message } = error as Error
  return error instanceof Refusal && error.code ? { ok: false, error: message, code: error.code } : refused(message)
}
