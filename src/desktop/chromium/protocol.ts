// The browser's debugging protocol over two pipes of its process: JSON texts, each ended by a zero byte.
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
type Message = {
  id?: number
  result?: never
  error?: { message: string }
  method?: string
  params?: unknown
  sessionId?: string
}

type Waiting = { method: string; session: string | undefined; resolve(value: never): void; reject(error: Error): void }

/** The talk with one page or, without an id, with the browser itself. */
export class Session {
  readonly id: string | undefined
  readonly #pipe: Pipe
  readonly #listeners = new Map<string, Array<(event: never) => void>>()

  constructor(pipe: Pipe, id?: string) {
    this.#pipe = pipe
    this.id = id
  }

  send<M extends keyof Commands>(method: M, params?: Commands[M]['paramsType'][0]): Promise<Commands[M]['returnType']> {
    return this.#pipe.send(method, params, this.id)
  }

  /** Says it without caring for the answer: the page or the browser may be gone by now. */
  tell<M extends keyof Commands>(method: M, params?: Commands[M]['paramsType'][0]): void {
    this.send(method, params).catch(() => {})
  }

  /** Runs a script in the page's own world, as if the person had just asked for it; answers its value. */
  async run(expression: string): Promise<unknown> {
    const wanted = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', wanted)
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  on<E extends keyof Events>(name: E, listener: (event: Events[E][0]) => void): void {
    const list = this.#listeners.get(name)
    if (list) list.push(listener)
    else this.#listeners.set(name, [listener])
  }

  /** Called by the pipe, in the order of arrival. */
  emit(name: string, event: unknown): void {
    for (const listener of this.#listeners.get(name) ?? []) listener(event as never)
  }
}

export class Pipe {
  readonly browser = new Session(this)
  readonly #write: Writable
  readonly #sessions = new Map<string, Session>()
  readonly #waiting = new Map<number, Waiting>()
  #last = 0
  #closed = false

  /** `ended`: the browser's process is gone. The pipes may close before that, when nobody knows yet what comes of it. */
  constructor(write: Writable, read: Readable, ended: Promise<unknown>) {
    this.#write = write
    let parts: Buffer[] = []
    read.on('data', (chunk: Buffer) => {
      let start = 0
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        parts.push(chunk.subarray(start, end))
        const text = Buffer.concat(parts).toString()
        parts = []
        start = end + 1
        this.#take(JSON.parse(text))
      }
      if (start < chunk.length) parts.push(chunk.subarray(start))
    })
    void ended.then(() => this.#end())
    read.on('error', () => {})
    write.on('error', () => {})
  }

  session(id: string): Session {
    let session = this.#sessions.get(id)
    if (!session) this.#sessions.set(id, (session = new Session(this, id)))
    return session
  }

  send(method: string, params: unknown, sessionId?: string): Promise<never> {
    if (this.#closed) return Promise.reject(new Error(`${method}: the browser is gone`))
    const id = ++this.#last
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, session: sessionId, resolve, reject })
      this.#write.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  #take({ id, result, error, method, params, sessionId }: Message): void {
    if (id === undefined) {
      if (method === 'Target.detachedFromTarget') this.#endSession((params as { sessionId: string }).sessionId)
      const session = sessionId ? this.#sessions.get(sessionId) : this.browser
      session?.emit(method!, params)
      return
    }
    const waiting = this.#waiting.get(id)
    this.#waiting.delete(id)
    if (error) waiting?.reject(new Error(`${waiting.method}: ${error.message}`))
    else waiting?.resolve(result!)
  }

  /** What was asked of a page that is gone gets no answer any more. */
  #endSession(gone: string): void {
    this.#sessions.delete(gone)
    for (const [id, { session, method, reject }] of this.#waiting) {
      if (session !== gone) continue
      this.#waiting.delete(id)
      reject(new Error(`${method}: the page is gone`))
    }
  }

  #end(): void {
    if (this.#closed) return
    this.#closed = true
    for (const { reject, method } of this.#waiting.values()) reject(new Error(`${method}: the browser is gone`))
    this.#waiting.clear()
  }
}
