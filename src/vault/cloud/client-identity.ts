const CLIENT_PROTOCOL = '1'

declare const __VERSION__: string | undefined

/** The two headers that tell the cloud which client speaks. */
export function clientHeaders(): Record<string, string> {
  const client = `velloran-${clientSurface()}/${clientVersion()} (${process.platform}; ${clientChannel()})`
  return { 'x-velloran-client': client, 'x-velloran-protocol': CLIENT_PROTOCOL }
}

/** The client headers with a bearer token. */
export function signedHeaders(bearer: string): Record<string, string> {
  return { ...clientHeaders(), ...bearerHeader(bearer) }
}

/**
 * A bearer token as a header. A key that was copied with a line break is sent without it: the error for a header that
 * cannot be sent would show the key.
 */
export function bearerHeader(bearer: string): { authorization: string } {
  return { authorization: `Bearer ${bearer.replace(/[^\x21-\x7e]/g, '')}` }
}

export function clientVersion(): string {
  return fromEnv('VELLORAN_CLIENT_VERSION') || packageVersion() || '0.0.0-dev'
}

export function clientSurface(): string {
  return fromEnv('VELLORAN_CLIENT_SURFACE') || 'desktop'
}

/** How this client was installed. */
function clientChannel(): string {
  const channel = fromEnv('VELLORAN_CLIENT_CHANNEL').toLowerCase()
  if (/^[a-z0-9-]{1,24}$/.test(channel)) return channel
  return clientSurface() === 'desktop' ? 'installer' : 'npm'
}

function packageVersion(): string {
  const version = typeof __VERSION__ === 'string' ? __VERSION__.trim() : ''
  return /^\d+\.\d+\.\d+/.test(version) ? version : ''
}

function fromEnv(variable: string): string {
  return (process.env[variable] ?? '').trim()
}
