/** The answer of an operation that was refused: why, in a sentence for the person and perhaps in a word for programs. */
export type Refused = { ok: false; error: string; code?: string }

export function refused(error: string): Refused {
  return { ok: false, error }
}
