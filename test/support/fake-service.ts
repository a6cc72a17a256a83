import { rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { serviceFileIn } from '../../src/vault/service-calls/ask-service.ts'
import type { Person } from './person.ts'

export type FakeService = {
  /** What was asked of it, but for its status. */
  asked: { method: string; path: string; body: unknown }[]
  /** Writes a line to everybody who follows its events. */
  tell(line: object): void
  end(): void
}

/** A background service of this person's that answers each route with what it is given, where a test must force that. */
export async function fakeService(person: Person, answers: Record<string, unknown> = {}): Promise<FakeService> {
  const asked: FakeService['asked'] = []
  const followers = new Set<(line: object) => void>()
  const server = createServer((request, answer) => {
    const [path = ''] = (request.url ?? '').split('?')
    if (path === '/v1/events') {
      const write = (line: object) => void answer.write(`${JSON.stringify(line)}\n`)
      followers.add(write)
      return write({ kind: 'hello' })
    }
    let text = ''
    request.on('data', chunk => (text += chunk))
    request.on('end', () => {
      const body: unknown = text === '' ? undefined : JSON.parse(text)
      if (path !== '/v1/status') asked.push({ method: request.method!, path: request.url!, body })
      answer.writeHead(path === '/v1/status' || path in answers ? 200 : 404).end(JSON.stringify(answers[path] ?? {}))
    })
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  writeFileSync(serviceFileIn(person.userData), JSON.stringify({ v: 1, pid: process.pid, port, token: 'x' }))
  return {
    asked,
    tell(line) {
      for (const write of followers) write(line)
    },
    end() {
      rmSync(serviceFileIn(person.userData), { force: true })
      server.closeAllConnections()
      server.close()
    },
  }
}
