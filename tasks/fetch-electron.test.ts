import { existsSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test, vi } from 'vitest'
import { fetchElectron } from './fetch-electron.mjs'

test.skipIf(existsSync('node_modules/electron/path.txt'))(
  "in a company's network, Electron is fetched where its packages came from, and it is told why that failed",
  async () => {
    const asked: unknown[] = []
    const proxy = createServer().listen(0, '127.0.0.1')
    proxy.on('connect', ({ url }, socket) => {
      asked.push(url)
      socket.end('HTTP/1.1 503 No\r\n\r\n')
    })
    const told = vi.spyOn(console, 'error').mockReturnValue()
    await vi.waitUntil(() => proxy.listening)
    await fetchElectron({
      npm_config_electron_mirror: 'https://ann:secret@mirror.example/electron/',
      npm_config_proxy: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    })
    proxy.close()
    expect(asked).toEqual(['mirror.example:443'])
    expect(told.mock.calls).toEqual([
      [expect.stringMatching(/^Electron could not .* from https:\/\/mirror\.example \(/)],
    ])
  },
)
