export type PushProgress = {
  path: string
  phase: 'sending' | 'sent' | 'failed'
  complete?: number
  count?: number
  bytesDone?: string
  bytesTotal?: string
  error?: string
}

export function onPushProgress(listener: (event: PushProgress) => void): () => void {
  throw new Error(`not built: ${listener}`)
}

export function tellPushProgress(event: PushProgress): void {
  throw new Error(`not built: ${event.path}`)
}

/** Tells the progress that one line of the engine's output holds. */
export function pushProgressLine(root: string, line: string): void {
  throw new Error(`not built: ${root} ${line}`)
}
