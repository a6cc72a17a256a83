/*
 * Runs the connector's opening and closing against a small Node script that stands where the
 * program is expected. The desktop is pretended: it notes the windows and acts asked for, but its
 * load really fetches, so the retries until the program listens are used as well. The one test
 * follows a single life of the window, and its steps build on each other.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import type { Desktop, Window, WindowOptions } from '../desktop/desktop.ts'
import { CONNECTOR_ORIGIN } from '../guards/web-guard.ts'
import { connectorHandlers, openConnector } from './connector.ts'

/** Its usual place is one for the whole computer, where other tests may run, too. */
vi.mock('../guards/web-guard.ts', async original => {
  // Listening on port 0 lets the system choose a free one; the server is closed again so that the
  // script can take it.
  const server = createServer()
  await new Promise<void>(listens => server.listen(0, '127.0.0.1', listens))
  const { port } = server.address() as AddressInfo
  await new Promise(closed => server.close(closed))
  return { ...(await original<object>()), CONNECTOR_ORIGIN: `http://127.0.0.1:${port}` }
})

const resourcesFolder = tempFolder('resources')
const opened: WindowOptions[] = []
const acts: string[] = []
const pages: string[] = []
const desktop = {
  facts: { resourcesFolder },
  openWindow(options: WindowOptions) {
    opened.push(options)
    const load = async (address: string) => void pages.push(await (await fetch(address)).text())
    const act = (what: string) => void acts.push(what)
    return { page: { load }, is: { there: true, maximised: true }, act } as unknown as Window
  },
} as unknown as Desktop

// A script with a #! line does not start as a program on Windows.
test.skipIf(process.platform === 'win32')(
  'the connector runs as long as its window is open, and only once',
  async () => {
    // The program's file does not exist yet.
    expect(await openConnector(desktop, 'dark')).toMatchObject({
      success: false,
      error: expect.stringContaining('Windows-only'),
    })
    const folder = join(resourcesFolder, 'velloran')
    mkdirSync(folder)
    const program = join(folder, 'velloran-connector.exe')
    writeFileSync(
      program,
      `#!${process.execPath}
    require('http').createServer((asked, answer) => {
      answer.end(process.argv.slice(2).join(' ') + ' ' + asked.url)
      if (asked.method === 'POST' && asked.url === '/api/shutdown') process.exit()
    }).listen(Number(process.argv[2]), '127.0.0.1')`,
    )
    chmodSync(program, 0o755)

    // Both calls share one opening, so one window is expected, in the theme of the first. That is
    // no known theme, hence blueprint's colour.
    const both = await Promise.all([openConnector(desktop, 'no theme'), openConnector(desktop, 'dark')])
    expect(both).toEqual([
      { success: true, reused: false },
      { success: true, reused: false },
    ])
    expect(opened).toMatchObject([{ background: '#0EA5E9', bridge: 'connector' }])
    const mayGo = (address: string) => opened[0]!.rules!.mayGo!(address, true)
    expect([mayGo(`${CONNECTOR_ORIGIN}/tools`), mayGo('https://elsewhere.example/')]).toEqual([true, false])
    const { port } = new URL(CONNECTOR_ORIGIN)
    // The script answers with its own arguments and the address asked for.
    await expect.poll(() => pages).toEqual([`${port} --no-window /?name=velloran&cmd=velloran-mcp&theme=blueprint`])
    expect(await openConnector(desktop, 'dark')).toEqual({ success: true, reused: true })
    connectorHandlers.maximize()
    expect(acts).toEqual(['focus', 'unmaximise'])

    opened[0]!.changed!('closed')
    const isUp = () =>
      fetch(CONNECTOR_ORIGIN).then(
        () => true,
        () => false,
      )
    await expect.poll(isUp).toBe(false)
    // With the window gone this does nothing, so the acts stay at two.
    connectorHandlers.close()
    expect(acts).toHaveLength(2)
  },
)
