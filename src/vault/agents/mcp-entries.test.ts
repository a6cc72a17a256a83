import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { writeAt } from '../../../test/support/folder-with.ts'
import { newPerson } from '../../../test/support/person.ts'
import { chooseMcp, maybeAutoInstallMcp, takeMcpConnectedNow } from './mcp-entries.ts'

const cleo = newPerson('Cleo')
Object.assign(process.env, cleo.env)
mkdirSync(join(cleo.home, '.cursor'))
const file = join(cleo.home, '.cursor/mcp.json')
const server = join(cleo.userData, 'bin/velloran-mcp')
const entries = () => JSON.parse(readFileSync(file, 'utf8')).mcpServers

test('a start connects new agents, and leaves out what the person took out', () => {
  const said = vi.spyOn(console, 'error').mockReturnValue()
  writeAt(server, '')
  maybeAutoInstallMcp()
  expect([takeMcpConnectedNow(), takeMcpConnectedNow()]).toEqual([['cursor'], []])
  expect(entries().velloran).toMatchObject({ command: server })
  writeFileSync(file, '{"mcpServers":{}}')
  maybeAutoInstallMcp()
  expect([takeMcpConnectedNow(), entries()]).toEqual([[], {}])
  expect(said.mock.calls).toEqual([
    ['[mcp] connected: cursor'],
    ['[mcp] taken out by you since the last launch, left out: cursor'],
  ])
})

test('no agent is to start a server that is not there', () => {
  writeFileSync(file, '{ "theme": "dark" }')
  chooseMcp({ add: ['cursor'] })
  expect(entries()).toHaveProperty('velloran')
  rmSync(server)
  maybeAutoInstallMcp()
  expect(readdirSync(dirname(file))).toEqual(['mcp.json'])
  expect(readFileSync(file, 'utf8')).toBe('{ "theme": "dark" }')
  expect(chooseMcp({ add: ['cursor'] })).toMatchObject({ added: [{ success: false }] })

  writeAt(server, '')
  maybeAutoInstallMcp()
  expect(takeMcpConnectedNow()).toEqual(['cursor'])
})

test('of what is chosen only agents count, and an agent in both lists ends without it', () => {
  expect(chooseMcp({ add: ['cursor', 'nobody', 5], remove: 'cursor' })).toMatchObject({
    added: [{ agentId: 'cursor', success: true }],
    removed: [],
  })
  const { clients } = chooseMcp({ add: ['cursor'], remove: ['cursor'] })
  expect(clients.find(({ id }) => id === 'cursor')).toMatchObject({ state: 'removed', present: false })
})
