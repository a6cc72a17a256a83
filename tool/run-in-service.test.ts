/*
 * Stands in for the background service with a bare TCP server whose port goes into the person's
 * service file. One test checks that nothing is sent to a listener of another user, the other that
 * a command copes with an answer broken off midway.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { serviceFileIn } from '../src/vault/service-calls/ask-service.ts'
import { become, newPerson } from '../test/support/person.ts'
import { atTerminal } from '../test/support/quarn.ts'
import { askService, THROUGH_SERVICE } from './run-in-service.ts'

test.runIf(process.platform === 'linux')('whoever else has the port of a dead service is told nothing', async () => {
  const ann = newPerson('Ann')
  become(ann)
  process.env.VELLORAN_TOKEN = 'her sign-in'
  let heard = ''
  const server = createServer(socket => void socket.on('data', data => (heard += data)).on('error', () => {}))
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  writeFileSync(serviceFileIn(ann.userData), JSON.stringify({ v: 1, pid: 4_194_999, port, token: 'x' }))
  // The listener belongs to the real user, so a user id one higher makes it look like somebody
  // else's. The request, token included, is written only after that check.
  const user = vi.spyOn(process, 'getuid').mockReturnValue(process.getuid!() + 1)
  expect(await askService(['log'])).toBeUndefined()
  user.mockRestore()
  server.close()
  expect(heard).toBe('')
})

test('a save that the service made before it was gone is told as made', async () => {
  const bob = atTerminal('Bob', { [THROUGH_SERVICE]: '1' })
  await bob.quarn('init plans')
  writeFileSync(join(bob.home, 'plans/a.txt'), 'a')
  const server = createServer(socket => {
    socket.once('data', async () => {
      // The file goes first, so that the inner commit finds no service and saves by itself.
      rmSync(serviceFileIn(bob.userData))
      await bob.quarn('commit plans')
      // A head without a JSON body counts as begun but unanswered: the outer commit then runs
      // here, and has to report save #1 instead of finding nothing to save.
      socket.end('HTTP/1.1 102 Processing\r\n\r\n')
    })
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  writeFileSync(serviceFileIn(bob.userData), JSON.stringify({ v: 1, pid: process.pid, port, token: 'x' }))
  expect(await bob.quarn('commit plans')).toMatch(/^saved #1 /)
  server.close()
})
