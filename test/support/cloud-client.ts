import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { WebSocket } from 'ws'
import type { TestCloud } from './cloud.ts'
import { type EngineCopy, engineCopy, newProject } from './engine.ts'

export type Json = Record<string, unknown>
export type Account = ReturnType<TestCloud['account']>
type Published = { id: string; address: string; copy: EngineCopy }
type Listener = {
  heard: Json[]
  /** The first frame of this kind that is or was heard, and fits. */
  until(kind: string, fits?: (frame: Json) => boolean): Promise<Json>
  send(frame: Json | string): void
  close(): void
}

/** What an engine's run gives that did its work. */
export const DONE = { status: 0 }
const HEARD_MS = 30_000

/** Speaks to a cloud as its clients do: plain requests, scoped tokens, the engine, and sockets. */
export function cloudClient(cloud: TestCloud) {
  let made = 0

  /** Asks any service; the answer is the status and the body's fields. */
  const ask = async (bearer: string | null, method: string, route: string, body?: Json) => {
    const response = await fetch(cloud.origin + route, {
      method,
      redirect: 'manual',
      headers: { ...(bearer && { authorization: `Bearer ${bearer}` }), 'content-type': 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
    })
    const text = await response.text()
    const json = (text.startsWith('{') ? JSON.parse(text) : {}) as Json
    return { status: response.status, headers: response.headers, text, json }
  }

  const token = async (account: Account, scope: Json = { repository: '' }): Promise<string> => {
    const { json } = await ask(account.credential, 'POST', '/token/scoped', scope)
    return String(json.token)
  }

  /** Publishes a new project of these files in the way the product does it. */
  const publish = async (account: Account, files: Record<string, string>, intent: Json = {}): Promise<Published> => {
    const address = `notes-${String(++made).padStart(12, '0')}`
    const place = `${cloud.env.VELLORAN_VAULT_URL}/${address}`
    const { id, ...copy } = await newProject(place)
    await copy.save('a save', files)
    const intended = { name: address, publicLink: false, ...intent }
    const placed = await ask(account.credential, 'POST', '/api/projects/intent', intended)
    if (!placed.json.ok) throw new Error(`${address} was refused: ${placed.text}`)
    const register = engineCopy()
    await done(register.online(await token(account), 'repository', 'create', place, '--id', id))
    await done(copy.online(await token(account, { repository: id }), 'push'))
    return { id, address, copy }
  }

  const cloned = async (jwt: string, id: string): Promise<EngineCopy> => {
    const parent = engineCopy()
    const root = join(parent.root, 'copy')
    await done(parent.online(jwt, 'clone', `${cloud.env.VELLORAN_VAULT_URL}/${id}`, root))
    return engineCopy(root)
  }

  /** Opens a notification socket, a project's when only its id is given, and gathers what it hears. */
  const listen = async (jwt: string, place: string): Promise<Listener> => {
    const heard: Json[] = []
    const route = place.startsWith('/') ? place : `/v1/repositories/${place}/doorbell`
    const socket = new WebSocket(cloud.origin.replace('http', 'ws') + route, {
      headers: { authorization: `Bearer ${jwt}` },
    })
    socket.on('message', data => {
      const text = String(data)
      heard.push(text.startsWith('{') ? (JSON.parse(text) as Json) : { kind: text })
    })
    await new Promise((open, fail) => socket.once('open', open).once('error', fail))
    const until: Listener['until'] = async (kind, fits = () => true) => {
      for (const end = Date.now() + HEARD_MS; Date.now() < end; await wait(20)) {
        const found = heard.find(frame => frame.kind === kind && fits(frame))
        if (found) return found
      }
      throw new Error(`heard ${JSON.stringify(heard)}, but no ${kind}`)
    }
    const send: Listener['send'] = frame => socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame))
    return { heard, until, send, close: () => socket.close() }
  }

  return { ask, token, publish, cloned, listen }
}

async function done(run: ReturnType<EngineCopy['online']>): Promise<void> {
  const { status, out } = await run
  if (status !== 0) throw new Error(`the engine ended with ${status}: ${out}`)
}
