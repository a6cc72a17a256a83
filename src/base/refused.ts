/** The answer of an operation that was refused: why, in a sentence for the person and perhaps in a word for programs. */
export type Refused = { ok: false; error: string; code?: string }

export function refused(error: string, code?: string): Refused {
  return { ok: false, error, ...(code !== undefined && { code }) }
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
  return refused((error as Error).message, error instanceof Refusal ? error.code : undefined)
}
