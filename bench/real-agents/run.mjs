// Tries our hooks and our MCP server's entry in the real agents. Each is installed from the registry and edits one file
// with a model that this program plays. What the hook command prints must reach that model, and the MCP server must be
// started. All agents together take two gigabytes and some minutes.
//
//   node bench/real-agents/run.mjs [--agent ID]... [--packages FOLDER] [--project FOLDER] [--expect TEXT]
//       [--address URL] [-- COMMAND...]
//
// COMMAND is run in place of a small one that tells each event's name, with the agent, its event and our mark as the
// last words. The agents see nothing of this program's environment, so what the command needs goes into it:
// `-- /usr/bin/env XDG_DATA_HOME=... quarn share hook`. TEXT is what the model must then hear, and FOLDER the project
// whose file a.txt, with the one line "old", is edited. Agents that take addresses call URL, with the agent and its event
// behind it, at every event but their start.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { parseArgs } from 'node:util'
import { bundleText } from '../../tasks/bundle-text.mjs'
import { AGENTS } from './agents.mjs'
import { startModel } from './model-server.mjs'

const HERE = dirname(fileURLToPath(import.meta.url))
const MARK = '--velloran-hook'
const TURN_MS = 120_000

const { values, positionals: command } = parseArgs({
  allowPositionals: true,
  options: {
    agent: { type: 'string', multiple: true },
    packages: { type: 'string' },
    project: { type: 'string' },
    expect: { type: 'string' },
    address: { type: 'string' },
  },
})
const agents = AGENTS.filter(({ id }) => !values.agent || values.agent.includes(id))
const folder = mkdtempSync(join(tmpdir(), 'velloran-agents-'))
try {
  const packages = resolve(values.packages ?? join(folder, 'packages'))
  installPackages(packages, agents)
  const library = await import(pathToFileURL(await libraryProgram(folder)).href)
  const hook = command.length ? command : [process.execPath, await hookProgram(folder), 'hook']
  for (const agent of agents) {
    const faults = await faultsOf(agent, packages, library, hook)
    console.log(`${agent.id}: ${faults.length ? `FAILED: ${faults.join(', ')}` : 'works'}`)
    if (faults.length) process.exitCode = 1
  }
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}

function installPackages(packages, wanted) {
  const missing = wanted.filter(({ program }) => !existsSync(join(packages, 'node_modules', program)))
  if (!missing.length) return
  mkdirSync(packages, { recursive: true })
  console.log(`installing ${missing.map(({ install }) => install).join(', ')}`)
  const args = ['install', '--prefix', packages, '--no-audit', '--no-fund', '--ignore-scripts', '--loglevel=error']
  const { status } = spawnSync('npm', [...args, ...missing.map(({ install }) => install)], { stdio: 'inherit' })
  if (status) throw new Error('the agents could not be installed')
}

function libraryProgram(place) {
  return bundleText(`export * from './bench/real-agents/library.ts'`, join(place, 'library.mjs'))
}

/** Stands in for the real hook command: it tells which event it was called for, and which file was edited. */
function hookProgram(place) {
  const contents = `
    import { basename } from 'node:path'
    import { parseEvent, readStdin, shape } from './src/vault/plovertack/index.ts'
    const [client, name] = process.argv.slice(3)
    const event = parseEvent(client, name, await readStdin())
    const edited = event?.kind === 'edit' ? ' of ' + basename(event.file) : ''
    if (event) process.stdout.write(shape(event, { context: 'Velloran: news at ' + name + edited + '.' }))`
  return bundleText(contents, join(place, 'hook.mjs'))
}

/** Lets the agent work for one turn, and answers what did not work. */
async function faultsOf(agent, packages, library, hook) {
  const home = mkdtempSync(join(folder, `${agent.id}-`))
  const project = values.project ? resolve(values.project) : join(home, 'project')
  const file = join(project, 'a.txt')
  mkdirSync(join(home, agent.folder), { recursive: true })
  mkdirSync(project, { recursive: true })
  if (!existsSync(file) || readFileSync(file, 'utf8') !== 'old\n') writeFileSync(file, 'old\n')
  const model = await startModel(agent.calls(file))
  try {
    agent.setUp(home, model.port)
    const options = { only: [agent.id], context: { home, env: {} } }
    const http = (id, event) => (event === 'SessionStart' ? undefined : `${values.address}/${id}/${event}`)
    const [outcome] = library.install({ command: hook, mark: MARK, ...(values.address && { http }) }, options)
    if (outcome.outcome !== 'written') throw new Error(`${agent.id}: ${outcome.outcome} ${outcome.note ?? ''}`)
    if (agent.mcp) {
      const server = { command: process.execPath, args: [join(HERE, 'mcp-server.mjs'), join(home, 'mcp-asked')] }
      const [added] = library.addTo([agent.mcp], server, 'velloran', { home, platform: process.platform, env: {} })
      if (!added.success) throw new Error(added.error)
    }
    agent.trust?.(home, library.trustDigest)
    const { approval = 'approved' } = library.status({ mark: MARK }, options)[0]
    if (approval !== 'approved') throw new Error(`${agent.id}: the hooks are ${approval}`)

    const said = await oneTurn(join(packages, 'node_modules', agent.program), agent, home, project, model.port)
    const changed = readFileSync(file, 'utf8') !== 'old\n'
    const heard = model.asked.map(({ text }) => text).join('\n')
    const wanted = values.expect ? [values.expect] : agent.news.map(event => `Velloran: news at ${event}.`)
    const faults = wanted
      .filter(text => !heard.includes(JSON.stringify(text).slice(1, -1)))
      .map(text => `the model never heard "${text}"`)
    if (agent.mcp && !existsSync(join(home, 'mcp-asked'))) faults.push('nobody asked the MCP server')
    if (!changed) faults.push('the file is as it was')
    if (faults.length) console.log(said)
    return faults
  } finally {
    model.stop()
  }
}

async function oneTurn(program, agent, home, project, port) {
  const words = program.endsWith('.js') ? [process.execPath, program] : [program]
  const env = {
    HOME: home,
    TMPDIR: home,
    PATH: process.env.PATH,
    // Nothing but the model on this machine is to be reached.
    HTTPS_PROXY: 'http://127.0.0.1:9',
    NO_PROXY: '127.0.0.1',
    ...agent.env(port),
  }
  const child = spawn(words[0], [...words.slice(1), ...agent.args()], {
    cwd: project,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    timeout: TURN_MS,
    killSignal: 'SIGKILL',
  })
  let said = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', chunk => (said += chunk))
  await new Promise(closed => child.on('close', closed))
  return said
}
