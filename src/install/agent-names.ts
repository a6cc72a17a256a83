import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { readFields } from '../base/json-file.ts'
import { asFields } from '../base/json-of.ts'
import { detectedAgent, sessionOf } from './detected-agent.ts'
import { machineId } from './machine-id.ts'
import { vaultHost } from './vault-host.ts'

/** In it the background service notes which model each agent's session works with. */
export const MODELS_FILE = 'agent-models.json'

/** Who writes a post, a claim or a tag, as the cloud is told. */
export type ThreadAuthor = { by: 'person' } | { by: 'agent'; agent: AgentAuthor }
export type AgentAuthor = { client: string; session?: string; name: string; model?: string }

/** The names of two agents on one machine differ by these words, so their order may never change. */
const NAME_FIRST = `
  amber brisk cedar dusky ember fern gilded hazel indigo jade kindly lunar mossy nimble olive pebble quiet
  russet sable tawny umber velvet willow xenial yonder zephyr coral flint hollow maple silver thistle auburn
  breezy cobalt dapper frosty golden hardy ivory jolly keen lofty merry nutmeg opal plucky rustic sandy tidal
  upland vivid wistful zesty bramble copper drifting gentle humble misty pine rosy sunny wild
`
  .trim()
  .split(/\s+/)

const NAME_SECOND = `
  otter heron lynx badger wren marten ibex finch puffin stoat plover vole egret osprey tapir gecko magpie bison
  lemur dingo kestrel newt quokka raven shrike tern urchin walrus yak zebu civet dunlin alpaca beaver condor
  dormouse eland ferret gopher hare jackal koala lark mink narwhal ocelot pika quail robin sloth toucan viper
  weasel bobcat crane falcon gannet ibis kiwi moose oriole panda swift wombat
`
  .trim()
  .split(/\s+/)

/** What a session's name looks like; its first group names the agent itself. */
export const AGENT_SESSION_NAME = /^([a-z]+-[a-z]+)-[0-9a-f]{3}$/

const MODEL = /^[\w.:/@-]{1,80}$/

/** The author of what this process writes: the AI agent that runs it, or the person. */
export function threadAuthor({ person = false }: { person?: boolean } = {}): ThreadAuthor {
  const declared = process.env.VELLORAN_SAVE_BY
  const found = detectedAgent()
  if (person || declared === 'person' || (!found && declared !== 'agent')) return { by: 'person' }
  const client = found ?? 'agent'
  const session = sessionOf() ?? undefined
  const model = session && sessionModel(client, session)
  const name = agentName(client, session)
  return { by: 'agent', agent: { client, ...(session && { session }), name, ...(model && { model }) } }
}

/** An agent's name: the same for one client on one machine, with a suffix for the session. */
export function agentName(client: string, session?: string): string {
  const given = (process.env.VELLORAN_AGENT_NAME ?? '').trim()
  if (given !== '') return given.slice(0, 80)
  const kind = client.toLowerCase()
  const digest = createHash('sha256').update(`${machineId()}|${kind}`).digest()
  const stable = `${NAME_FIRST[digest[0]! % 64]}-${NAME_SECOND[digest[1]! % 64]}`
  return session ? `${stable}-${sha256(`${kind}|${session}`).slice(0, 3)}` : stable
}

/** The name without its session's suffix. */
export function agentStable(name: string): string {
  const plain = name.trim().toLowerCase()
  return AGENT_SESSION_NAME.exec(plain)?.[1] ?? plain
}

/** Whether a name met is the agent asked for: one session by its whole name, else every session of that agent. */
export function sameAgent(met: string, asked: string): boolean {
  const wanted = asked.trim().toLowerCase()
  return AGENT_SESSION_NAME.test(wanted) ? met.trim().toLowerCase() === wanted : agentStable(met) === wanted
}

type Labelled = { number?: unknown; of?: string | undefined; name?: string | undefined }

/** An agent as lists show it: "Ovrin #554 amber-otter-3f2", or its name alone without a number. */
export function agentLabel({ number, of, name }: Labelled, otherwise = 'agent'): string {
  const numbered = typeof number === 'number' ? `${of ? `${of} ` : ''}#${number} ` : ''
  return numbered + (name || otherwise)
}

/** The key of an agent's session in presence messages and in the file of numbers. */
export function presenceSessionOf(client: string, session: string): string {
  return sha256(`${client}:${session}`).slice(0, 16)
}

/** A session's second, shorter key in presence messages: its id's 64-bit FNV-1a hash. */
export function sessionKeyOf(session: string): string {
  let hash = 0xcbf29ce484222325n
  for (const byte of Buffer.from(session, 'utf8')) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n)
  }
  return hash.toString(16).padStart(16, '0')
}

/** The model that the background service noted for a session. */
function sessionModel(client: string, session: string): string | null {
  const models = asFields(readFields(join(vaultHost().userDataDir(), MODELS_FILE)).models)
  const key = `${client}:${session}`
  const model = Object.hasOwn(models, key) ? models[key] : null
  return typeof model === 'string' && MODEL.test(model) ? model : null
}

function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}
