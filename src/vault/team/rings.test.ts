import { rmSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { member } from '../../../test/support/member.ts'
import { become } from '../../../test/support/person.ts'
import { serviceFileIn } from '../service-calls/service-file.ts'
import { onBoardRings, type Ring } from './rings.ts'
import { teamThreadWrite } from './thread-write.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
become(ann)
const team = cloud.team('Pumps', 'ann@example.com:admin')

const services: { end(): void }[] = []
afterEach(() => {
  for (const service of services.splice(0)) service.end()
})

/** A background service that has only its status and its events. */
async function startService(): Promise<{ ring(event: object): void; end(): void }> {
  const streams = new Set<ServerResponse>()
  const server = createServer((asked, answer) => {
    if (asked.url === '/v1/status') return void answer.end('{}')
    streams.add(answer)
    answer.write('{"kind":"hello"}\n')
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  writeFileSync(serviceFileIn(ann.userData), JSON.stringify({ v: 1, pid: process.pid, port, token: 'x' }))
  const service = {
    ring(event: object) {
      for (const stream of streams) stream.write(`not json\n${JSON.stringify({ kind: 'ring', ...event })}\n`)
    },
    end() {
      rmSync(serviceFileIn(ann.userData), { force: true })
      server.closeAllConnections()
      server.close()
    },
  }
  services.push(service)
  return service
}

test('rings go on when the background service is replaced, and when none comes back', async () => {
  const rings: Ring[] = []
  const heard = (count: number) => vi.waitFor(() => expect(rings).toHaveLength(count), 10_000)
  const first = await startService()
  const stop = await onBoardRings(team, ring => rings.push(ring))
  await heard(1)
  const news = (team: string, text: string) => ({ news: { kind: 'threads', msg: { kind: 'threads', team, text } } })
  first.ring(news('another', 'no'))
  first.ring(news(team, 'first'))
  await heard(2)

  first.end()
  const second = await startService()
  await heard(3)
  second.ring(news(team, 'second'))
  await heard(4)

  second.end()
  await heard(5)
  await teamThreadWrite(team, {}, 'heard at the vault itself')
  await heard(6)
  expect(rings).toMatchObject([
    { kind: 'open' },
    { text: 'first' },
    { kind: 'open' },
    { text: 'second' },
    { kind: 'open' },
    { kind: 'threads', entries: [{ entry: { text: 'heard at the vault itself' } }] },
  ])
  stop()
  await teamThreadWrite(team, {}, 'nobody listens')
  expect(rings).toHaveLength(6)
})
