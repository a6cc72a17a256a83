import { posix, win32 } from 'node:path'
import { asFields } from '../../base/json-of.ts'
import { eventNamed, type HookKind, traitsById } from './harness.ts'

/** What an agent told its hook, in one form for all agents. */
export type HookEvent = {
  harness: string
  kind: HookKind
  /** The agent's own name of the event, as received. */
  event: string
  /** The agent's session, or "unknown". */
  session: string
  /** The helper that the session's agent has at work, when the event is its own. */
  subagent?: string
  cwd: string
  file?: string
  /** Every file of a patch that changes several; `file` is the first. */
  files?: string[]
  tool?: string
  model?: string
  note?: string
  step?: string
  plan?: { now: string; done: number; total: number }
  transcript?: string
}

type Environment = Record<string, string | undefined>
type Members = Record<string, unknown>

/** The tools of all agents that change the file they name. */
const EDIT_TOOLS = new Set([
  'Edit',
  'Write',
  'MultiEdit',
  'NotebookEdit',
  'write_file',
  'replace',
  'edit',
  'edit_file',
  'write',
  'create_file',
  'apply_patch',
  'str_replace_editor',
  'fsWrite',
  'fsAppend',
  'strReplace',
  'fs_write',
  'StrReplace',
  'Create',
  'create',
  'notebook_edit',
  'write_to_file',
  'replace_file_content',
  'developer__text_editor',
  'patch',
  'file_write',
])

/** Names of events from before agents had hooks, whatever the agent. */
const LEGACY = new Map<string, HookKind>([['agent-turn-complete', 'stop']])

const MODEL = /^[A-Za-z0-9_.:/@-]{1,80}$/
const PATCHED_FILE = /^\*\*\* (?:(?:Update|Add|Delete) File|Move to): (.*)/gm

/** Reads an agent's payload. Nothing for one that is not JSON, or for an event that is not hooked. */
export function parseEvent(
  harness: string,
  eventName: string,
  payload: unknown,
  options: { env?: Environment } = {},
): HookEvent | undefined {
  const env = options.env ?? process.env
  // Devin runs Claude Code's hooks besides its own, and its own answer for it.
  if (harness === 'claude-code' && env.DEVIN_PROJECT_DIR && !env.CLAUDECODE) return undefined
  const said = readPayload(payload)
  if (!said) return undefined
  const event = eventName || firstText(said.hook_event_name, said.hookEventName, said.event, said.type)
  const mapped = eventNamed(traitsById(harness), event)?.ours ?? LEGACY.get(event)
  if (!mapped) return undefined

  const input = toolInput(said)
  const tool = firstText(said.tool_name, said.toolName, asFields(said.toolCall).name, asFields(said.tool).name)
  const cwd = folderOf(said, harness, env)
  const files = filesNamed(said, input, tool).map(file => resolveIn(cwd, file))
  const [named] = files
  const kind = mapped === 'tool' && named && EDIT_TOOLS.has(tool) ? 'edit' : mapped
  const ofTool = kind === 'tool' || kind === 'edit'
  const transcript = firstText(said.transcript_path, said.transcriptPath)
  return {
    harness,
    kind,
    event,
    session: sessionOf(said) || 'unknown',
    ...given('subagent', harness === 'claude-code' ? firstText(said.agent_id) : ''),
    cwd,
    ...(ofTool && named && { file: named }),
    ...(ofTool && files.length > 1 && { files }),
    ...(ofTool && tool && { tool: tool.slice(0, 80) }),
    ...given('model', modelOf(said)),
    ...given('note', kind === 'notify' ? oneLine(firstText(said.notification_type, said.message), 80) : ''),
    ...given('step', ofTool ? oneLine(input.description, 160) : ''),
    ...planOf(tool, input),
    ...given('transcript', posix.isAbsolute(transcript) || win32.isAbsolute(transcript) ? transcript : ''),
  }
}

/** All files that an event names. */
export function filesOf({ file, files }: Pick<HookEvent, 'file' | 'files'>): string[] {
  return files ?? (file ? [file] : [])
}

function readPayload(payload: unknown): Members | undefined {
  if (typeof payload !== 'string') return asFields(payload)
  if (!payload) return {}
  try {
    return asFields(JSON.parse(payload))
  } catch {
    return undefined
  }
}

function toolInput(said: Members): Members {
  const call = asFields(said.toolCall)
  const given =
    said.tool_input ?? said.toolInput ?? said.toolArgs ?? said.tool_args ?? call.args ?? said.args ?? said.input
  // Copilot sends a patch as it is, without a name.
  const input = typeof given === 'string' ? { patch: given } : asFields(given)
  return Object.fromEntries(Object.entries(input).map(([name, value]) => [name, decoded(value)]))
}

/** Some agents send each member once more as JSON. */
function decoded(value: unknown): unknown {
  if (typeof value !== 'string' || !value.startsWith('"')) return value
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

function filesNamed(said: Members, input: Members, tool: string): string[] {
  const named = firstText(
    input.file_path,
    input.notebook_path,
    input.path,
    input.filePath,
    input.TargetFile,
    input.file,
    said.file_path,
    said.filePath,
    said.file,
  )
  if (named) return [named]
  const patch = EDIT_TOOLS.has(tool) ? firstText(input.command, input.input, input.patch) : ''
  const patched = [...patch.matchAll(PATCHED_FILE)].map(([, file = '']) => file.trim())
  return [...new Set(patched)].filter(file => file !== '')
}

function sessionOf(said: Members): string {
  return firstText(
    said.session_id,
    said.sessionId,
    said.conversation_id,
    said.conversationId,
    said.thread_id,
    said['thread-id'],
    said.task_id,
    said.taskId,
  )
}

function folderOf(said: Members, harness: string, env: Environment): string {
  const roots = Array.isArray(said.workspace_roots) ? said.workspace_roots : said.workspacePaths
  const named = firstText(
    said.cwd,
    said.working_dir,
    said.working_directory,
    said.project_path,
    said.workspace,
    Array.isArray(roots) ? roots[0] : undefined,
    harness === 'devin' ? env.DEVIN_PROJECT_DIR : undefined,
  )
  return named || process.cwd()
}

function modelOf(said: Members): string {
  const record = asFields(said.model)
  const name = firstText(
    said.to_model,
    said.model,
    record.slug,
    record.id,
    record.name,
    said.model_id,
    said.modelName,
    asFields(said.llm_request).model,
    asFields(said.extra).model,
  )
  return MODEL.test(name) ? name : ''
}

function planOf(tool: string, input: Members): Pick<HookEvent, 'plan'> {
  if (!['TodoWrite', 'todo_write'].includes(tool) || !Array.isArray(input.todos) || !input.todos.length) return {}
  const items = input.todos.map(asFields)
  const current = items.find(item => item.status === 'in_progress')
  const now = oneLine(firstText(current?.activeForm, current?.content), 120)
  return { plan: { now, done: items.filter(item => item.status === 'completed').length, total: items.length } }
}

/** The file as an absolute path of the system that the agent runs on, which need not be this one. */
function resolveIn(folder: string, file: string): string {
  const drive = /^[A-Za-z]:[\\/]/
  const { resolve } = drive.test(folder) || drive.test(file) || folder.startsWith('\\\\') ? win32 : posix
  return resolve(folder, file)
}

function firstText(...values: unknown[]): string {
  return values.find((value): value is string => typeof value === 'string' && value !== '') ?? ''
}

function oneLine(value: unknown, most: number): string {
  return typeof value === 'string' ? value.replace(/\s+/g, ' ').trim().slice(0, most) : ''
}

function given<Name extends string>(name: Name, value: string): { [name in Name]?: string } {
  return (value ? { [name]: value } : {}) as { [name in Name]?: string }
}

/** What has arrived on standard input when it ends, or when the time is up: some agents never close it. */
export function readStdin(limitMs = 2000): Promise<string> {
  const input = process.stdin
  if (input.isTTY) return Promise.resolve('')
  return new Promise(resolve => {
    const chunks: Buffer[] = []
    const done = () => {
      clearTimeout(timer)
      input.removeListener('data', take)
      // An open pipe would keep this process alive.
      input.pause()
      input.destroy()
      resolve(Buffer.concat(chunks).toString('utf8'))
    }
    const take = (chunk: Buffer | string) => chunks.push(Buffer.from(chunk))
    const timer = setTimeout(done, limitMs)
    input.on('data', take)
    input.once('end', done)
    input.on('error', done)
  })
}
