import type { IncomingMessage, ServerResponse } from 'node:http'
import { StringDecoder } from 'node:string_decoder'
import { sameToken } from '../../base/same-token.ts'

const HOOK_PATH = /^\/v1\/hook\/([0-9a-f]{32,64})\/([a-z-]+)\/([A-Za-z0-9_.-]+)$/

type HookPath = { key: string; client: string; event: string }

/** Which agent's hook a request is; that door has a key of its own in place of the token. */
export function hookAsked({ method, url = '' }: IncomingMessage): HookPath | undefined {
  const [, key, client, event] = (method === 'POST' && HOOK_PATH.exec(pathOf(url))) || []
  return key && client && event ? { key, client, event } : undefined
}

/** What opens the doors: the service's token, and for agents' hooks the key in their addresses. */
type DoorKeys = { token: string; hookKey: () => string | null | undefined }

/** Why a request may not come in, told before its body is read: only programs of this person on this machine may. */
export function keptOut(
  { headers }: IncomingMessage,
  hook: HookPath | undefined,
  { token, hookKey }: DoorKeys,
): RouteAnswer | undefined {
  const host = (headers.host ?? '').replace(/:\d+$/, '')
  // A web page whose name was made to point at this machine still says that name.
  if (host !== '127.0.0.1' && host !== 'localhost') return refusal(403, 'only this machine')
  if (headers.origin !== undefined) return refusal(403, 'not from a browser')
  if (hook) return sameToken(hook.key, hookKey() || '') ? undefined : refusal(401, "not this machine's hook key")
  if (sameToken(headers.authorization ?? '', `Bearer ${token}`)) return undefined
  return refusal(401, "the service's token is in its file, readable only by its person")
}

export function pathOf(url: string): string {
  return url.split('?', 1)[0]!
}

/** A request's body; undefined when it grew past its cap or was cut off, which drops the connection. */
export function bodyOf(request: IncomingMessage, cap: number): Promise<string | undefined> {
  const decoder = new StringDecoder('utf8')
  let text = ''
  return new Promise(resolve => {
    request.on('data', (chunk: Buffer) => {
      text += decoder.write(chunk)
      if (text.length <= cap) return
      request.destroy()
      resolve(undefined)
    })
    request.on('end', () => resolve(text + decoder.end()))
    request.on('error', () => resolve(undefined))
    request.on('close', () => resolve(undefined))
  })
}

export function send(response: ServerResponse, { status, body }: RouteAnswer): void {
  sendJson(response, status, JSON.stringify(body))
}

export function sendJson(response: ServerResponse, status: number, text: string): void {
  if (response.destroyed || response.headersSent) return
  response.writeHead(status, {
    'content-type': 'application/json',
    'cache-control': 'no-store',
    'content-length': Buffer.byteLength(text),
  })
  response.end(text)
}

/** An answer of a route: a JSON object, `ok` among its fields. */
export type RouteAnswer = { status: number; body: { ok: boolean } & Record<string, unknown> }

export function fine(fields: Record<string, unknown> = {}): RouteAnswer {
  return { status: 200, body: { ok: true, ...fields } }
}

export function refusal(status: number, error: string, fields: Record<string, unknown> = {}): RouteAnswer {
  return { status, body: { ok: false, error, ...fields } }
}
