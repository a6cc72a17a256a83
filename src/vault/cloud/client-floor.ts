/** The cloud takes no client older than this any more. */
export type UpdateRequired = {
  surface: string
  current: string
  minimum: string
  message: string
  how: string
  at: number
}

export type FloorRefusal = { ok: false; error: string; code: 'update_required' }

export function updateRequired(): UpdateRequired | null {
  throw new Error('not built yet')
}

export function onUpdateRequired(_listener: (state: UpdateRequired) => void): () => void {
  throw new Error('not built yet')
}

export function checkClientFloor(): Promise<UpdateRequired | null> {
  throw new Error('not built yet')
}

/** What stops an operation that would sync while this client is too old; null when it may go on. */
export function floorRefusal(): Promise<FloorRefusal | null> {
  throw new Error('not built yet')
}

/** Whether an answer of the cloud refuses this version; what it says is noted. */
export function refusedByFloor(_answer: Response): Promise<boolean> {
  throw new Error('not built yet')
}
