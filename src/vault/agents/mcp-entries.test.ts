import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { newPerson } from '../../../test/support/person.ts'
import { chooseMcp, maybeAutoInstallMcp, takeMcpConnectedNow } from './mcp-entries.ts'

const cleo = newPerson('Cleo')
Object.assign(process.env, cleo.env, { XDG_CONFIG_HOME: join(cleo.home, '.config') })
mkdirSync(join(cleo.home, '.cursor'))
const file = join(cleo.home, '.cursor/mcp.json')
const entries = () => JSON.parse(readFileSync(file, 'utf8')).mcpServers

test('a start connects new agents, and leaves out what the person took out', () => {
  const said = vi.spyOn(console, 'error').mockReturnValue()
  maybeAutoInstallMcp()
  expect([takeMcpConnectedNow(), takeMcpConnectedNow()]).toEqual([['cursor'], []])
  expect(entries().velloran).toMatchObject({ command: join(cleo.userData, 'bin/velloran-mcp') })
  writeFileSync(file, '{"mcpServers":{}}')
  maybeAutoInstallMcp()
  expect([takeMcpConnectedNow(), entries()]).toEqual([[], {}])
  expect(said.mock.calls).toEqual([
    ['[mcp] connected: cursor'],
    ['[mcp] taken out by you since the last launch, left out: cursor'],
  ])
})

test('of what is chosen only agents count, and an agent in both lists ends without it', () => {
  expect(chooseMcp({ add: ['cursor', 'nobody', 5], remove: 'cursor' })).toMatchObject({
    added: [{ agentId: 'cursor', success: true }],
    removed: [],
  })
  const { clients } = chooseMcp({ add: ['cursor'], remove: ['cursor'] })
  expect(clients.find(({ id }) => id === 'cursor')).toMatchObject({ state: 'removed', present: false })
})
