import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { sameToken } from '../../src/base/same-token.ts'
import type { BrowserSignIn, SignedIn } from '../../src/handlers/sign-in-module.ts'
import { askCloud, isOnThisMachine } from '../../src/vault/cloud/ask-cloud.ts'
import { keptOrigins } from '../../src/vault/cloud/origins.ts'
import { askSignIn, keepSignedIn, SignInError } from './password-sign-in.ts'

const WAIT_MS = 30 * 60_000
const BACK = '/signed-in'

/**
 * Signs in on the site's own page. That sends the browser back to a port of this computer with a ticket, which is worth
 * something only together with a word that never left this process.
 */
export async function loginInBrowser(request: BrowserSignIn): Promise<SignedIn> {
  const { provider, email, addAccount, signal, onUrl, open = openInBrowser, onLanded } = request
  const { auth } = keptOrigins()
  // Whoever else has taken the port of a cloud on this computer would be told the password.
  if (isOnThisMachine(auth)) await askCloud(`${auth}/`, { method: 'HEAD' })
  const [word, state] = [randomBytes(32).toString('base64url'), randomBytes(16).toString('hex')]
  const server = createServer()
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const asked = {
    back: `http://127.0.0.1:${port}${BACK}`,
    state,
    challenge: createHash('sha256').update(word).digest('base64url'),
    ...(provider && { provider }),
    ...(email && { email }),
    ...(addAccount && { add: '1' }),
  }
  const address = `${auth}/sign-in?${new URLSearchParams(asked)}`
  try {
    const landed = landing(port, state, server, signal)
    onUrl(address)
    // Some systems tell that the browser was opened only once it is closed: all that counts here is that it failed.
    const opened = async () => {
      await open(address)
      return landed
    }
    const { ticket, answer } = await Promise.race([landed, opened()])
    try {
      const signedIn = keepSignedIn(await askSignIn('/api/sign-in/browser', { ticket, word }))
      const where = await onLanded()
      const next = where === 'front' ? 'Velloran is in front of you again.' : 'Go back to Velloran.'
      show(answer, 200, `You are signed in. ${next}`)
      return { ...signedIn, via: 'browser' }
    } catch (error) {
      show(answer, 502, 'The sign-in did not work. Begin again in Velloran.')
      throw error
    }
  } finally {
    server.close()
    server.closeIdleConnections()
  }
}

/** Waits until the browser comes back from this sign-in, and from no other. */
function landing(
  port: number,
  state: string,
  server: ReturnType<typeof createServer>,
  signal: AbortSignal,
): Promise<{ ticket: string; answer: ServerResponse }> {
  return new Promise((resolve, reject) => {
    const over = (message: string) => reject(new SignInError(message, 'cancelled'))
    const timer = setTimeout(over, WAIT_MS, 'nobody signed in within half an hour')
    timer.unref()
    const cancelled = () => over('the sign-in was cancelled')
    if (signal.aborted) return cancelled()
    signal.addEventListener('abort', cancelled, { once: true })
    server.on('request', (asked: IncomingMessage, answer: ServerResponse) => {
      const url = new URL(asked.url ?? '/', 'http://127.0.0.1')
      const isOurs = asked.headers.host === `127.0.0.1:${port}` && url.pathname === BACK
      if (!isOurs || !sameToken(url.searchParams.get('state') ?? '', state)) return show(answer, 404, 'Not found')
      clearTimeout(timer)
      resolve({ ticket: url.searchParams.get('ticket') ?? '', answer })
    })
  })
}

function show(answer: ServerResponse, status: number, text: string): void {
  const headers = { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store', connection: 'close' }
  answer.writeHead(status, headers).end(`<!doctype html><html lang="en"><meta charset="utf-8">
<meta name="viewport" content="width=device-width"><title>Velloran</title>
<body style="font: 1.2em/1.5 system-ui; max-width: 30em; margin: 20vh auto; padding: 0 1em"><p>${text}</p></html>`)
}

/** Where no browser can be opened, somebody reads the address from a file. */
export function openInBrowser(address: string): void {
  const file = process.env.VELLORAN_BROWSER_FILE
  if (!file) throw new SignInError('no browser can be opened from here')
  writeFileSync(file, `${address}\n`, { mode: 0o600 })
}
