/*
 * Drives the agents channels through a pretended page, with the files of a made-up person on disk.
 * Both tests use the same home, and the first one creates its `.cursor` folder, so their order
 * matters. They check the answers as well as the configuration files that the calls leave behind.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { writeAt } from '../../test/support/folder-with.ts'
import { become, newPerson } from '../../test/support/person.ts'
import { agentsChannels } from '../channels/agents.ts'
import { maybeAutoInstallMcp } from '../vault/index.ts'
import { agentsHandlers } from './agents.ts'

const ann = newPerson('Ann')
// Comes before the page and the paths below, so that they belong to Ann's home.
become(ann)
const page = askingPage()
page.has(
  agentsChannels,
  agentsHandlers('/opt/velloran/share-cli.js', theme => ({ success: true, theme })),
)

const file = join(ann.home, '.cursor', 'mcp.json')
const servers = () => Object.keys(JSON.parse(readFileSync(file, 'utf8')).mcpServers)

test('the page hears once which agents a start has connected, and takes one out for good', async () => {
  mkdirSync(join(ann.home, '.cursor'))
  writeFileSync(file, '{"mcpServers":{"mine":{"command":"mine"}}}')
  // The `velloran-mcp` file is not there yet, and the answer carries a fault for as long as it is
  // missing.
  expect(await page.ask('mcp:clients')).toHaveProperty('fault')
  writeAt(join(ann.userData, 'bin', 'velloran-mcp'), '')
  maybeAutoInstallMcp()
  // The entry that was already in the file has to survive beside the new one.
  expect(servers()).toEqual(['mine', 'velloran'])
  expect(await page.ask('mcp:clients')).toMatchObject({ ok: true, connectedNow: ['Cursor'], autoConnect: true })
  // The first answer used up the news, so a second look names nobody.
  expect(await page.ask('mcp:clients')).toMatchObject({ connectedNow: [] })
  // Cursor is both added and removed here, and removal wins. The number and the unknown name must
  // be passed over without an error.
  const choice = { add: 'cursor', remove: ['cursor', 5, 'no such agent'] }
  expect(await page.ask('mcp:choose', choice)).toMatchObject({ added: [], removed: [{ agentId: 'cursor' }] })
  // A later start must respect the removal and not connect Cursor again.
  maybeAutoInstallMcp()
  expect(servers()).toEqual(['mine'])
  // The string 'true' is not the boolean, so it counts as off.
  expect(await page.ask('mcp:auto-connect', 'true')).toEqual({ ok: true, autoConnect: false })
})

test('hooks are written and taken out as the page says', async () => {
  const hooks = join(ann.home, '.cursor', 'hooks.json')
  expect(await page.ask('hooks:switch', true)).toMatchObject({ ok: true, off: false })
  expect(readFileSync(hooks, 'utf8')).toContain('/opt/velloran/share-cli.js')
  // Likewise 1 does not switch hooks on: it switches them off and the file goes.
  expect(await page.ask('hooks:switch', 1)).toMatchObject({ ok: true, off: true })
  expect(existsSync(hooks)).toBe(false)
  expect(await page.ask('hooks:status')).toMatchObject({ off: true })
  expect(await page.ask('agents:list')).toEqual({ ok: true, running: false, sessions: [] })
})
