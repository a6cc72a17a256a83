export type PushOutcome = {
  ok: boolean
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
  pushed?: number
  sent?: { fragments: number; bytes: number }
  accepted?: boolean
  save?: string
  detail?: string
  rung?: 'read' | null
  manages?: boolean
  conflictFiles?: string[]
  paths?: string[]
  error?: string
}

/** Sends the copy's saves to the vault now; a second push of the same project meanwhile is refused. */
export async function pushNow(root: string): Promise<PushOutcome> {
  throw new Error(`not built: ${root}`)
}
