import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll } from 'vitest'

/** A page in the application's window that does what the test says. */
export type TestPage = {
  /** Its document, for a folder that the application serves. */
  html: string
  /** Where it is served, for an application that is pointed there. */
  address: string
  /** What happens to requests for it from now on. */
  serves: 'the page' | 'an error' | 'nothing' | 'no answer'
  /** How often it was asked for. */
  asked: number
  /** Runs code in the page, once one is there, and answers what it returns. */
  run<Value>(code: string): Promise<Value>
}

/** The page asks for the next code, runs it, and brings its value with the next question. */
const script = (origin: string) => `
  const ask = async done => {
    const { id, code } = await (await fetch('${origin}/next', { method: 'POST', body: JSON.stringify(done) })).json()
    const tag = document.createElement('script')
    tag.textContent = 'window.todo = async () => {' + code + '}'
    document.head.append(tag)
    ask(await todo().then(value => ({ id, value }), error => ({ id, error: String(error) })))
  }
  ask({})`

/** `own` is a script that the page runs first. */
export async function testPage(own = ''): Promise<TestPage> {
  const waiting = new Map<number, { resolve(value: never): void; reject(error: Error): void }>()
  const codes: Array<{ id: number; code: string }> = []
  /** What a page was given; one that is lost before it answers leaves it to the next. */
  let given: { id: number; code: string } | undefined
  let idle: ServerResponse | undefined
  let last = 0

  const give = () => {
    if (!idle || codes.length === 0) return
    given = codes.shift()
    idle.end(JSON.stringify(given))
    idle = undefined
  }
  const server = createServer(async (request, answer) => {
    answer.setHeader('access-control-allow-origin', '*')
    if (request.url !== '/next') {
      page.asked++
      if (page.serves === 'nothing') request.socket.destroy()
      if (page.serves === 'an error') answer.writeHead(503, { 'content-type': 'text/html' }).end('<h1>Busy</h1>')
      if (page.serves === 'the page') answer.setHeader('content-type', 'text/html').end(html)
      return
    }
    const { id, value, error } = JSON.parse(await text(request)) as { id?: number; value?: never; error?: string }
    if (id === undefined && given && waiting.has(given.id)) codes.unshift(given)
    const asked = waiting.get(id!)
    waiting.delete(id!)
    if (error) asked?.reject(new Error(error))
    else asked?.resolve(value!)
    idle = answer
    answer.on('close', () => {
      if (idle === answer) idle = undefined
    })
    give()
  })
  await new Promise<void>(listens => server.listen(0, '127.0.0.1', listens))
  afterAll(() => {
    server.closeAllConnections()
    server.close()
  })
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const html = `<!doctype html><title>test</title><h1>test</h1><script>${own}</script><script>${script(origin)}</script>`

  const page: TestPage = {
    html,
    address: `${origin}/app`,
    serves: 'the page',
    asked: 0,
    run: code =>
      new Promise((resolve, reject) => {
        waiting.set(++last, { resolve, reject })
        codes.push({ id: last, code })
        give()
      }),
  }
  return page
}
