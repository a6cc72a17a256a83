import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import type { Desktop, Window, WindowOptions } from '../desktop/desktop.ts'
import { connectorHandlers, openConnector } from './connector.ts'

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

test.skipIf(process.platform === 'win32')(
  'the connector runs as long as its window is open, and only once',
  async () => {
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
      // Every Velloran that ends says so here, those of other tests, too.
      const mayEnd = require('fs').existsSync(__dirname + '/closed')
      if (mayEnd && asked.method === 'POST' && asked.url === '/api/shutdown') process.exit()
    }).listen(Number(process.argv[2]), '127.0.0.1')`,
    )
    chmodSync(program, 0o755)

    const both = await Promise.all([openConnector(desktop, 'no theme'), openConnector(desktop, 'dark')])
    expect(both).toEqual([
      { success: true, reused: false },
      { success: true, reused: false },
    ])
    expect(opened).toMatchObject([{ background: '#0EA5E9', bridge: 'connector' }])
    const mayGo = (address: string) => opened[0]!.rules!.mayGo!(address, true)
    expect([mayGo('http://127.0.0.1:9147/tools'), mayGo('https://elsewhere.example/')]).toEqual([true, false])
    await expect.poll(() => pages).toEqual(['9147 --no-window /?name=velloran&cmd=velloran-mcp&theme=blueprint'])
    expect(await openConnector(desktop, 'dark')).toEqual({ success: true, reused: true })
    connectorHandlers.maximize()
    expect(acts).toEqual(['focus', 'unmaximise'])

    writeFileSync(join(folder, 'closed'), '')
    opened[0]!.changed!('closed')
    const isUp = () =>
      fetch('http://127.0.0.1:9147/').then(
        () => true,
        () => false,
      )
    await expect.poll(isUp).toBe(false)
    connectorHandlers.close()
    expect(acts).toHaveLength(2)
  },
)
