/*
 * Runs connect-agents.ts against real files in a temporary home folder, so that adding, taking out
 * and connecting at launch are judged by the text left on disk. The helpers bind one entry, one
 * server name and the current home, and each test then compares the agent's file, its copy from
 * before and the state kept in the ledger. The wide tables check two promises: a file that can be
 * edited comes back letter for letter, and one that cannot is left alone with a reason. The later
 * tests follow ownership, launches in sequence, and file modes and links.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { writeAt } from '../../test/support/folder-with.ts'
import { AGENT_IDS, agentById } from './agent-config.ts'
import {
  addTo,
  clientStates,
  connectAtLaunch,
  decline,
  installServer,
  listAgentServers,
  listAllServers,
  reconcileAtLaunch,
  takeOut,
} from './connect-agents.ts'
import { ledgerPath, setAutoConnect } from './ledger.ts'

/**
 * The program's name matters as well as the path: tests below show that an entry running
 * velloran-mcp can count as ours even when the ledger has no row for it.
 */
const ENTRY = { command: '/opt/velloran/bin/velloran-mcp', args: [] }

let home: string
/**
 * A function and not a constant, because home changes before each test and must be read at the
 * time of the call.
 */
const context = () => ({ home, platform: 'linux', env: {} })
const fileOf = (id: string) => agentById(id, context())!.globalConfigPath
const read = (path: string) => readFileSync(path, 'utf8')
const add = (...ids: string[]) => addTo(ids, ENTRY, 'velloran', context())
const take = (...ids: string[]) => takeOut(ids, 'velloran', context())
const launch = () => connectAtLaunch(ENTRY, 'velloran', context())
const stateOf = (id: string) => clientStates('velloran', context()).find(state => state.id === id)

// The ledger lies under this home too, so a new folder keeps one test's decisions from reaching
// the next.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'wexlar-'))
})
afterEach(() => rmSync(home, { recursive: true, force: true }))

/**
 * Each text has something that parsing and printing anew would lose: no final newline, tabs, a
 * number too large for a JavaScript number to hold exactly, a byte order mark, CRLF line ends, or
 * a member called __proto__ that must stay an ordinary key.
 */
const jsonFiles = (key: string): string[] => [
  '',
  '{}\n',
  '{"theme":"dark"}',
  `{\n  "${key}": {}\n}\n`,
  `{\n\t"${key}": {\n\t\t"other": { "command": "x", "args": ["a", "b"] }\n\t},\n\t"id": 12345678901234567890\n}`,
  '\uFEFF{\r\n    "__proto__": { "a": 1 },\r\n    "b": [1, 2]\r\n}\r\n',
]
/**
 * Brackets and # inside a quoted table name, and a multi-line string with a line that looks just
 * like our table header, catch an editor that searches lines without regard to TOML quoting.
 */
const tomlFiles = [
  '',
  'model = "x"   # mine',
  '# all mine\r\nmodel = "x"\r\n\r\n[mcp_servers.other]\r\ncommand = "y"\r\n',
  '[projects."/home/me/[a]#b"]\ntrust_level = "trusted"\n\n\n',
  'text = """\n[mcp_servers.velloran]\n"""\nbig = 12345678901234567890\nat = 2026-01-01\nlist = [\n  ["a"],\n]\n',
]
/**
 * A key with nothing after it and one with null both take our entry and must get their old form
 * back. The indented text also has a custom tag, which has to survive.
 */
const yamlFiles = (key: string): string[] => [
  '',
  'a: 1 # mine',
  `${key}:\n`,
  `${key}: null\na: 1\n`,
  `  a: !mine 1\n  ${key}:\n`,
  `a: 1\r\n${key}:\r\n    other:\r\n        cmd: x # why\r\n\r\n    # the end\r\nb: [1, 2]\r\n`,
]
/**
 * The first text is dropped because an empty file is refused for this format, and the last because
 * its servers form a mapping. A list with the same line ends and comments takes the latter's
 * place.
 */
const yamlLists = (key: string): string[] => [
  ...yamlFiles(key).slice(1, -1),
  `a: 1\r\n${key}:\r\n- name: other\r\n  command: x # why\r\n\r\n# the end\r\nb: [1, 2]\r\n`,
]
const FILES = AGENT_IDS.flatMap(id => {
  // This runs while the tests are collected, before home is set, so it uses the default context
  // and takes only the format and key from it, no path.
  const { format, configKey } = agentById(id)!
  // For a nested key only the outermost part goes into the sample texts: a key "a.b" gives "a".
  const key = configKey.split('.')[0]!
  const texts = { json: jsonFiles, toml: () => tomlFiles, yaml: yamlFiles, 'yaml-list': yamlLists }[format](key)
  return texts.map(text => [id, text] as const)
})

test.each(FILES)('%s gets %j back as it was', (id, text) => {
  writeAt(fileOf(id), text)
  expect(add(id)).toEqual([{ agentId: id, success: true, configPath: fileOf(id) }])
  // Our entry is expected last, after servers that were there before. The command is compared in
  // the general form, so the check also holds for agents that store it under another key or in an
  // array.
  expect(listAgentServers(id, context()).at(-1)).toMatchObject({ name: 'velloran', config: { command: ENTRY.command } })
  expect(stateOf(id)).toMatchObject({ state: 'added', present: true, ours: true })
  const written = read(fileOf(id))
  // Adding again must neither change the file nor replace the copy, which has to hold the text
  // from before the first add.
  expect(add(id)).toMatchObject([{ success: true }])
  expect(read(fileOf(id))).toBe(written)
  expect(read(`${fileOf(id)}.before-velloran`)).toBe(text)
  expect(take(id)).toMatchObject([{ success: true }])
  expect(read(fileOf(id))).toBe(text)
  expect(existsSync(`${fileOf(id)}.before-velloran`)).toBe(false)
  // Taking out what is no longer there counts as a success, so the call can be repeated without
  // harm.
  expect(take(id)).toMatchObject([{ success: true }])
  expect(stateOf(id)).toMatchObject({ state: 'removed', present: false, ours: false })
})

// The agent continue is left out because it refuses a file that its agent has not written yet, as
// the table of refusals below shows.
test.each(AGENT_IDS.filter(id => id !== 'continue'))('%s without settings has none again afterwards', id => {
  const [folder = join(home, '.gemini')] = agentById(id, context())!.detectPaths
  // A detect path may be the settings file itself. Then only its parent is made, since a folder in
  // the file's place would block the write.
  mkdirSync(folder === fileOf(id) ? dirname(folder) : folder, { recursive: true })
  const all = () => readdirSync(home, { recursive: true }).filter(name => !name.includes('mcp-clients'))
  // With no entry to remove, this call still notes a decision, so folders made for the ledger are
  // already in the listing taken before the add.
  take(id)
  const before = all()
  expect(add(id)).toMatchObject([{ success: true }])
  expect(take(id)).toMatchObject([{ success: true }])
  expect(all()).toEqual(before)
})

test.each([
  ['cursor', '{ "a": 1, }', 'not plain JSON (comments or trailing commas?)'],
  ['zed', '// mine\n{}', 'not plain JSON (comments or trailing commas?)'],
  ['cursor', '[]', 'not a JSON object'],
  ['cursor', '{"mcpServers":["mine"]}', 'JSON whose mcpServers: is no object, which this app does not edit'],
  ['goose', 'a: [', /YAML that does not read \(.+\)/],
  ['goose', '- a', 'YAML whose extensions: file is not a mapping at its top, which this app does not edit'],
  ['goose', 'extensions: {}', 'YAML whose extensions: is written on one line, which this app does not edit'],
  ['goose', 'a: 1\n...\n', 'YAML whose extensions: entry velloran has no place in it, which this app does not edit'],
  ['goose', 'extensions:\n  - a: 1\n', 'YAML whose extensions: is a list, which this app does not edit'],
  ['continue', 'a: 1\n...\n', 'YAML whose mcpServers: entry velloran has no place in it, which this app does not edit'],
  ['continue', '', 'still to be written by its agent'],
  ['continue', 'mcpServers: []\n', 'YAML whose mcpServers: is no plain list of servers, which this app does not edit'],
  ['codex', 'a = ', /TOML that does not read \(.+\)/],
  ['codex', 'mcp_servers = { a = { command = "x" } }\n', /TOML whose mcp_servers: entry velloran has no table/],
])('%s keeps %j, and the person hears why', (id, text, why) => {
  writeAt(fileOf(id), text)
  const [result] = add(id)
  expect(result).toMatchObject({ success: false, configPath: fileOf(id) })
  expect(result!.error).toMatch(why)
  expect(result!.error).toMatch(/^not added: .* is .*; add Velloran there by hand$/)
  expect(read(fileOf(id))).toBe(text)
  // A refused file gets no copy beside it either, so nothing is left to tidy up.
  expect(readdirSync(dirname(fileOf(id)))).toHaveLength(1)
  // forEachAgent notes a decision only after a success, so a refusal leaves the agent undecided.
  expect(stateOf(id)?.state ?? null).toBe(null)
})

// The codex rows write the same server as a bare header, a quoted header and a dotted key. Each
// must be recognised as present, or an add would create a second definition.
test.each([
  ['cursor', '{"mcpServers":{"velloran":{"command":"mine"}}}'],
  ['codex', '[mcp_servers.velloran] # mine\ncommand = "mine"\n'],
  ['codex', '[mcp_servers."velloran"]\ncommand = "mine"\n'],
  ['codex', 'mcp_servers.velloran.command = "mine"\n'],
  ['goose', 'extensions:\n  velloran:\n    cmd: mine\n'],
])("an entry of the person's own in %s stays: %j", (id, text) => {
  writeAt(fileOf(id), text)
  mkdirSync(join(home, `.${id}`), { recursive: true })
  // A launch that meets a foreign entry writes no ledger row, which is why the state checked next
  // is still null.
  expect(launch()).not.toContain(id)
  expect(stateOf(id)).toMatchObject({ state: null, present: true, ours: false })
  expect(add(id)[0]!.error).toMatch(/already has an "velloran" entry of your own: it is left as it is$/)
  expect(take(id)[0]!.error).toMatch(/is your own, so it is left as it is$/)
  expect(read(fileOf(id))).toBe(text)
})

// The command makes these entries ours, yet they share a line with their surroundings and the
// removal finds no lines of their own. The error keeps the ledger from noting them as removed
// while they are still in the file.
test.each([
  ['goose', 'extensions:\n  velloran: { cmd: velloran-mcp }\n'],
  ['codex', 'mcp_servers = { velloran = { command = "velloran-mcp" } }\n'],
])('an entry of ours that lines cannot be told apart by stays, and is not noted as taken out: %s', (id, text) => {
  writeAt(fileOf(id), text)
  expect(take(id)).toMatchObject([{ success: false, error: 'Server "velloran" not found in config' }])
  expect(read(fileOf(id))).toBe(text)
  expect(stateOf(id)?.state ?? null).toBe(null)
})

test('an entry of ours that the person has changed is their own', () => {
  add('cursor')
  // Only the arguments differ from the entry noted in the ledger. The command is still ours, so
  // this shows that the command alone does not settle ownership once a row exists.
  const text = read(fileOf('cursor')).replace('"args": []', '"args": ["--mine"]')
  writeAt(fileOf('cursor'), text)
  for (const [result] of [add('cursor'), take('cursor')]) expect(result!.error).toMatch(/your own.* left as it is$/)
  expect(read(fileOf('cursor'))).toBe(text)
})

test.each([
  ['codex', '[mcp_servers.velloran]\ncommand = "velloran-mcp"\nargs = []\n'],
  ['opencode', { mcp: { velloran: { type: 'local', command: ['velloran-mcp'], enabled: true, environment: {} } } }],
  [
    'github-copilot-cli',
    { mcpServers: { velloran: { type: 'stdio', command: 'velloran-mcp', args: [], tools: ['*'] } } },
  ],
  ['openclaw', { mcp: { servers: { velloran: { command: 'velloran-mcp', args: [] } } } }],
  [
    'goose',
    'extensions:\n  velloran:\n    name: "velloran"\n    description: ""\n    cmd: "velloran-mcp"\n    args: []\n    enabled: true\n    envs: {}\n    type: "stdio"\n    timeout: 300\n',
  ],
])('a new file of %s holds our entry in its form', (id, wanted) => {
  addTo([id], { command: 'velloran-mcp', args: [] }, 'velloran', context())
  // The comparison is by text, so the order of keys counts, and a new JSON file has two-space
  // indents and no final newline.
  expect(read(fileOf(id))).toBe(typeof wanted === 'string' ? wanted : JSON.stringify(wanted, null, 2))
})

test('an entry that stands among tables goes with its own lines only', () => {
  // The old entry has a subtable, which must go with it, and a comment between the two, which must
  // stay. The new entry is then added at the end of the file and not in the old place.
  const ours = '[mcp_servers.velloran]\ncommand = "velloran-mcp"\n# a note\n[mcp_servers.velloran.env]\nA = "1"\n'
  writeAt(fileOf('codex'), `[a]\nx = 1\n\n${ours}\n# about b\n[[b]]\ny = 2\n`)
  expect(add('codex')).toMatchObject([{ success: true }])
  expect(read(fileOf('codex'))).toBe(
    `[a]\nx = 1\n\n# a note\n# about b\n[[b]]\ny = 2\n\n[mcp_servers.velloran]\ncommand = "${ENTRY.command}"\nargs = []\n`,
  )
})

test('agents are connected at launch, once, and not against the person', () => {
  for (const folder of ['.cursor', '.claude', '.codex', '.gemini', '.config/zed'])
    mkdirSync(join(home, folder), { recursive: true })
  // After both levels of escaping the command is C:\bin\VELLORAN-MCP.EXE, so recognition must cope
  // with backslashes, upper case and the .EXE ending.
  const adopted = '{"mcpServers":{"velloran":{"type":"stdio","command":"C:\\\\bin\\\\VELLORAN-MCP.EXE"}}}'
  writeAt(fileOf('claude-code'), adopted)
  writeAt(fileOf('zed'), '// mine\n{}')
  decline(['codex'], context())
  // Of five installed agents two are connected: codex was declined, the file of zed cannot be
  // read, and the entry of claude-code is adopted into the ledger without being written, so it is
  // not in the answer.
  expect(launch()).toEqual(['cursor', 'gemini-cli'])
  expect(stateOf('zed')).toMatchObject({ present: false, unreadable: true })
  expect(launch()).toEqual([])
  expect(read(fileOf('claude-code'))).toBe(adopted)

  writeAt(fileOf('cursor'), '{}')
  // A file that cannot be read does not prove that the entry is gone, so only cursor is noted as
  // removed. Its row then keeps the next launch from connecting it again.
  writeAt(fileOf('gemini-cli'), '{ half')
  expect(reconcileAtLaunch('velloran', context())).toEqual({ removed: ['cursor'] })
  expect(launch()).toEqual([])
  // An explicit add overrides an earlier decline or removal, and an unknown id fails alone, in its
  // own place in the results.
  expect(add('codex', 'cursor', 'nobody')).toMatchObject([
    { success: true },
    { success: true },
    { success: false, configPath: '', error: 'Unknown agent: nobody' },
  ])
  // An adopted entry that had more in it is still ours after it was written again.
  expect(add('claude-code')).toMatchObject([{ success: true }])
  expect(take('claude-code')).toMatchObject([{ success: true }])
})

test('switched off, nothing is connected at launch; a broken record is set aside', () => {
  mkdirSync(join(home, '.cursor'))
  setAutoConnect(false, context())
  expect(launch()).toEqual([])
  expect(existsSync(fileOf('cursor'))).toBe(false)
  // The record is cut off in the middle. The switch set above is lost with it, so the next launch
  // connects cursor, and the broken text is kept under another name.
  writeFileSync(ledgerPath(context()), '{"version":1,"cli')
  expect(launch()).toEqual(['cursor'])
  expect(readdirSync(dirname(ledgerPath(context()))).filter(name => name.includes('.unreadable-'))).toHaveLength(1)
})

test('permissions and links stay, and the first copy of the file', () => {
  const real = join(home, 'dotfiles', 'claude.json')
  writeAt(real, '{"token":"secret"}')
  chmodSync(real, 0o600)
  symlinkSync(real, fileOf('claude-code'))
  add('claude-code')
  // This second write must not renew the copy, which would then contain our entry instead of the
  // person's original text.
  installServer('other', { url: 'http://x', headers: {} }, 'claude-code', context())
  expect(lstatSync(fileOf('claude-code')).isSymbolicLink()).toBe(true)
  const backup = `${fileOf('claude-code')}.before-velloran`
  expect(read(backup)).toBe('{"token":"secret"}')
  for (const file of [real, backup, ledgerPath(context())]) expect(statSync(file).mode & 0o777).toBe(0o600)
  // listAllServers looks only at installed agents, and the settings file alone does not make this
  // one count as installed.
  mkdirSync(join(home, '.claude'))
  expect(listAllServers(context()).map(({ name }) => name)).toEqual(['velloran', 'other'])
})
