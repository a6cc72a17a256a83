export const CLIENT_PROTOCOL = '1'

/** The two headers that tell the cloud which client speaks. */
export function clientHeaders(): Record<string, string> {
  throw new Error('not built yet')
}

export function clientVersion(): string {
  throw new Error('not built yet')
}

export function clientSurface(): string {
  throw new Error('not built yet')
}

export function clientChannel(): string {
  throw new Error('not built yet')
}
