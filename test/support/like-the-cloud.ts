import { sign } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { vi } from 'vitest'
import { PROOF_PATH, signedWord } from '../../src/base/server-proof.ts'
import { newKeyPair, privateKeyOf } from '../../stand-ins/cloud/keys.ts'

/** A server that this process takes for the cloud on its machine, as it proves to have the key that `VELLORAN_CLOUD_KEY` names. */
export async function likeTheCloud(listener?: RequestListener): Promise<{ server: Server; host: string }> {
  const key = newKeyPair()
  vi.stubEnv('VELLORAN_CLOUD_KEY', Buffer.from(key.public, 'base64').subarray(-32).toString('hex'))
  const server = createServer((request, answer) => {
    const [, word] = request.url!.split(PROOF_PATH)
    if (word === undefined) return listener?.(request, answer)
    const signature = sign(null, signedWord(word), privateKeyOf(key)).toString('hex')
    answer.writeHead(200, { 'content-length': signature.length }).end(signature)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return { server, host: `127.0.0.1:${(server.address() as AddressInfo).port}` }
}
