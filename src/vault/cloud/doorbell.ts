export type BellMessage = { kind?: string } & Record<string, unknown>

export type DoorbellOptions = {
  url: string
  token: () => Promise<string | null>
  forgetToken: () => void
  wanted: () => boolean
  onOpen?: () => void
  onMessage: (message: BellMessage) => void
  heartbeatMs?: number
  /** A WebSocket client in place of the usual one. */
  WebSocketImpl?: unknown
}

export type BellAnswer = { status: number; body: unknown }

export type Doorbell = {
  readonly open: boolean
  close(): void
  post(message: object): boolean
  ask(message: { id: string } & Record<string, unknown>, timeoutMs?: number): Promise<BellAnswer | null>
}

/** A socket on which the vault tells its news, redialled for as long as it is wanted. */
export function openDoorbell(_options: DoorbellOptions): Doorbell {
  throw new Error('not built yet')
}

/** How long to wait before the next dial, given the dials that failed in a row. */
export function doorbellRestartDelay(_failures: number): number {
  throw new Error('not built yet')
}

export function nextDoorbellFailures(_failures: number, _livedMs: number): number {
  throw new Error('not built yet')
}

export function jittered(_delay: number, _random?: () => number): number {
  throw new Error('not built yet')
}
