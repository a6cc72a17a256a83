import { asFields, asList, fieldsOf, words } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { SLASHES_AT_END } from '../../base/texts.ts'
import { heardAgents, sessionKey } from './agent-sessions.ts'
import { fine, type RouteAnswer, refusal } from './service-door.ts'
import type { RunningService } from './service-host.ts'
import { isPrompt, lastLines, type TranscriptLine, timeOf } from './transcripts.ts'

const RUN_HOURS = 6
const RUN_TAIL = 16 * 1024 * 1024
const DESCRIPTION_MOST = 160
const ERROR_MOST = 200

const KIND = new Map(
  Object.entries({
    B: ['Bash', 'PowerShell'],
    E: ['Edit', 'MultiEdit', 'NotebookEdit'],
    W: ['Write'],
    R: ['Read'],
    G: ['Grep', 'Glob', 'WebSearch', 'WebFetch'],
    T: ['Task', 'Agent'],
  }).flatMap(([letter, tools]) => tools.map(tool => [tool, letter] as const)),
)

/** What an agent's session did lately. */
export type AgentRun = {
  from: number
  to: number
  cwd: string
  model: string
  effort: string
  mode: string
  /** How often the agent cut its own memory short. */
  compactions: number
  lastPrompt: number | null
  /** Seconds since `from`, the kind's letter, the description, the file, and how many seconds it took. */
  calls: [at: number, kind: string, does: string, file: string, took: number | null][]
}

type Call = { at: number | undefined; kind: string; does: string; file: string; took: number | null }

/** `GET /v1/agent-run`: what an agent's session did in its last hours. */
export function answerAgentRun(service: RunningService, client: string, session: string): RouteAnswer {
  const file = heardAgents(service).transcripts.fileOf(sessionKey({ client, session }))
  if (!file) return refusal(404, 'no transcript known for that session')
  try {
    return fine(readAgentRun(file))
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return refusal(
      200,
      code === 'ENOENT' ? 'the agent has deleted its record of that session' : message.slice(0, ERROR_MOST),
    )
  }
}

/** Sums up an agent's transcript. Throws when it cannot be read. */
export function readAgentRun(file: string, now = Date.now()): AgentRun {
  const run = { cwd: '', model: '', effort: '', mode: '', compactions: 0, lastPrompt: null as number | null }
  const calls: Call[] = []
  const byId = new Map<unknown, Call>()
  for (const text of lastLines(file, RUN_TAIL)) {
    if (text === '') continue
    const line = fieldsOf(text)
    run.cwd = textOf(line.cwd, run.cwd)
    run.mode = textOf(line.permissionMode, run.mode)
    run.effort = textOf(line.effort, run.effort)
    if (line.isCompactSummary) run.compactions++
    if (line.type === 'assistant') {
      run.model = textOf(asFields(line.message).model, run.model)
      for (const part of partsOf(line, 'tool_use')) {
        const call = callOf(part, timeOf(line))
        calls.push(call)
        byId.set(part.id, call)
      }
    }
    if (line.type === 'user') {
      for (const part of partsOf(line, 'tool_result')) noteEnd(byId.get(part.tool_use_id), timeOf(line))
      if (isPrompt(line)) run.lastPrompt = timeOf(line) ?? run.lastPrompt
    }
  }
  const to = calls.reduce((latest, { at = 0 }) => Math.max(latest, at), now)
  const from = to - RUN_HOURS * 3_600_000
  const told = calls.flatMap(({ at, kind, does, file, took }): AgentRun['calls'] =>
    at === undefined || at < from ? [] : [[Math.round((at - from) / 1000), kind, does, fileIn(run.cwd, file), took]],
  )
  return { from, to, ...run, calls: told }
}

function partsOf({ message }: TranscriptLine, type: string): Record<string, unknown>[] {
  const { content } = asFields(message)
  return asList(content)
    .map(asFields)
    .filter(part => part.type === type)
}

function callOf({ name, input }: Record<string, unknown>, at: number | undefined): Call {
  const { description, file_path, notebook_path, path } = asFields(input)
  return {
    at,
    kind: KIND.get(String(name)) ?? 'O',
    does: plainLine(description).slice(0, DESCRIPTION_MOST),
    file: words(file_path) ?? words(notebook_path) ?? words(path) ?? '',
    took: null,
  }
}

function noteEnd(call: Call | undefined, at: number | undefined): void {
  if (call?.at !== undefined && at !== undefined) call.took = Math.max(0, Math.round((at - call.at) / 1000))
}

function fileIn(cwd: string, file: string): string {
  const path = file.replaceAll('\\', '/')
  const folder = `${cwd.replaceAll('\\', '/').replace(SLASHES_AT_END, '')}/`
  return cwd !== '' && path.toLowerCase().startsWith(folder.toLowerCase()) ? path.slice(folder.length) : path
}

function textOf(value: unknown, before: string): string {
  return typeof value === 'string' ? value : before
}
