/** How a push ended. */
export type PushOutcome = {
  ok: boolean
  /** Saves were sent. */
  changed: boolean
  outcome:
    | 'unpublished'
    | 'busy'
    | 'unreachable'
    | 'refused'
    | 'gone'
    | 'conflict'
    | 'failed'
    | 'merged'
    | 'fast-forwarded'
    | 'nothing'
    | 'sent'
  code?: string
  /** How many saves the vault lacked; absent when the engine did not say. */
  pushed?: number
  sent?: { fragments: number; bytes: number }
  /** The vault took the push and merges it later; `save` is the one to hear of. */
  accepted?: boolean
  save?: string
  detail?: string
  /** With `rung_too_low`: what this person may do instead. */
  rung?: 'read' | null
  manages?: boolean
  conflictFiles?: string[]
  /** Tells where files went that lay here, shared no more, where others' have come now. */
  aside?: string
  /** The erased files that a save would bring back. */
  paths?: string[]
  /** The sentence for the person. */
  error?: string
}
