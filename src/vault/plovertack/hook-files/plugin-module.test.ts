import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { parseEvent } from '../hook-event.ts'
import { install } from '../install-hooks.ts'

// The plugin is imported and called as the agent does it. The hook command writes down what it was asked.
type Handler = (input: object, output?: object) => Promise<void>
let home: string
let handlers: Record<string, Handler>

const asked = () =>
  readFileSync(join(home, 'asked'), 'utf8')
    .trim()
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line))

async function load(script: string, timeout = {}): Promise<void> {
  const command = join(home, 'hook')
  writeFileSync(command, `#!/bin/sh\nprintf '%s\\n' "$(cat)" >> '${join(home, 'asked')}'\n${script}\n`)
  chmodSync(command, 0o755)
  const target = { command: [command, 'hook'], mark: '--mytool-hook', timeout }
  const [outcome] = install(target, { only: ['opencode'], context: { home, env: {} } })
  const module = join(home, `${Math.random()}.mjs`)
  writeFileSync(module, readFileSync(outcome!.file))
  handlers = await (await import(/* @vite-ignore */ pathToFileURL(module).href)).PloverTack({ directory: '/work' })
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'plovertack-'))
  mkdirSync(join(home, '.config', 'opencode'), { recursive: true })
  writeFileSync(join(home, 'asked'), '')
})
afterEach(() => rmSync(home, { recursive: true, force: true }))

async function system(texts: string[] = []): Promise<string[]> {
  const output = { system: [...texts] }
  await handlers['experimental.chat.system.transform']!({ sessionID: 's', model: { id: 'm' } }, output)
  return output.system
}

test('news reaches the model, again with each call until the next message, and never the title', async () => {
  await load('[ -e "$0.told" ] || echo news; touch "$0.told"')
  expect(await system(['You are a title generator. You'])).toEqual(['You are a title generator. You'])
  expect(await system(['You are helpful'])).toEqual(['You are helpful', 'news'])
  expect(await system()).toEqual(['news'])
  await handlers['chat.message']!({ sessionID: 's' }, { message: { model: { modelID: 'm2' } } })
  expect(await system()).toEqual([])
  expect(asked()).toEqual([
    { hook_event_name: 'chat.system', session_id: 's', cwd: '/work', model: 'm' },
    { hook_event_name: 'chat.system', session_id: 's', cwd: '/work', model: 'm' },
    { hook_event_name: 'chat.system', session_id: 's', cwd: '/work', model: 'm2' },
  ])
})

test('news of an edit follows the output of the tool', async () => {
  await load('echo "news of $2 $3 $4"')
  const output = { output: 'done' }
  await handlers['tool.execute.after']!({ tool: 'edit', sessionID: 's', args: { filePath: '/work/a' } }, output)
  expect(output.output).toBe('done\n\nnews of opencode tool.execute.after --mytool-hook')
  const patchText = '*** Begin Patch\n*** Update File: b\n'
  await handlers['tool.execute.after']!({ tool: 'apply_patch', sessionID: 's', args: { patchText } }, output)
  const events = asked().map(said => parseEvent('opencode', '', said, { env: {} }))
  expect(events).toMatchObject([
    { kind: 'edit', session: 's', tool: 'edit', file: '/work/a' },
    { kind: 'edit', session: 's', tool: 'apply_patch', file: '/work/b' },
  ])
})

test('events are told with their session, or not at all', async () => {
  await load('')
  await handlers.event!({ event: { type: 'file.edited', properties: { file: '/work/a' } } })
  await handlers.event!({ event: { type: 'session.created', properties: { info: { id: 's' } } } })
  await handlers.event!({ event: { type: 'session.idle', properties: { sessionID: 's' } } })
  await handlers.event!({ event: { type: 'other', properties: { sessionID: 's' } } })
  expect(asked().map(said => [said.hook_event_name, said.session_id])).toEqual([
    ['session.created', 's'],
    ['session.idle', 's'],
  ])
})

test('a hook that hangs or is gone never holds the agent up', async () => {
  await load('exec sleep 20', { other: 0.2 })
  const start = Date.now()
  expect(await system()).toEqual([])
  expect(Date.now() - start).toBeLessThan(5000)
  rmSync(join(home, 'hook'))
  expect(await system()).toEqual([])
})
