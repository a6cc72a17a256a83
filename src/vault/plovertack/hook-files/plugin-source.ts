import { type HookTarget, markOf } from '../harness.ts'
import { DEFAULT_TIMEOUT } from '../hook-time-limits.ts'

/**
 * The text of a plugin that OpenCode and Kilo Code load. It runs the hook command at the agent's events, with the event
 * as JSON on its input, and hands back what the command prints.
 */
export function pluginSource(harness: string, target: HookTarget): string {
  const { start = DEFAULT_TIMEOUT.start, other = DEFAULT_TIMEOUT.other } = target.timeout ?? {}
  return `// ${markOf(target)}: written by PloverTack. Removing this file removes the hook.
// Runs ${JSON.stringify(target.command.join(' '))} on this harness's session and tool events, the event as JSON on stdin.
import { spawn } from 'node:child_process'

const COMMAND = ${JSON.stringify(target.command)}
const HARNESS = ${JSON.stringify(harness)}
const MARK = ${JSON.stringify(markOf(target))}
const TIMEOUT_MS = ${Math.round(other * 1000)}
const START_TIMEOUT_MS = ${Math.round(start * 1000)}
${PROGRAM}`
}

const PROGRAM = String.raw`
function start(event) {
  const words = [...COMMAND, HARNESS, event, MARK]
  const options = { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true }
  if (/\.(js|cjs|mjs)$/i.test(words[0])) {
    // The agent's own program runs a script only when it is told to.
    return spawn(process.execPath, words, { ...options, env: { ...process.env, BUN_BE_BUN: '1' } })
  }
  if (process.platform !== 'win32' || /\.(exe|com)$/i.test(words[0])) return spawn(words[0], words.slice(1), options)
  const line = words.map(word => (/^[A-Za-z0-9_.:\\/=@+-]+$/.test(word) ? word : '"' + word.replaceAll('"', '') + '"'))
  return spawn(process.env.ComSpec || 'cmd.exe', ['/d', '/s', '/c', '"' + line.join(' ') + '"'], {
    ...options,
    windowsVerbatimArguments: true,
  })
}

function ask(event, payload, limit = TIMEOUT_MS) {
  return new Promise(resolve => {
    try {
      const child = start(event)
      const chunks = []
      const timer = setTimeout(() => {
        resolve('')
        child.kill()
      }, limit)
      const end = text => {
        clearTimeout(timer)
        resolve(text)
      }
      child.stdout.on('data', chunk => chunks.push(chunk))
      child.on('error', () => end(''))
      child.on('close', () => end(Buffer.concat(chunks).toString('utf8').trim()))
      child.stdin.on('error', () => {})
      child.stdin.end(JSON.stringify({ hook_event_name: event, ...payload }))
    } catch {
      resolve('')
    }
  })
}

export const PloverTack = async ({ directory: cwd }) => {
  const models = new Map()
  // What was told since the person's last message: the agent forgets it with each call of its model.
  const told = new Map()

  const quietly = handler => async (input, output) => {
    try {
      await handler(input ?? {}, output ?? {})
    } catch {}
  }

  return {
    'chat.message': quietly((input, output) => {
      const model = input.model?.modelID ?? output.message?.model?.modelID
      if (model) models.set(input.sessionID, model)
      told.delete(input.sessionID)
    }),

    'experimental.chat.system.transform': quietly(async (input, output) => {
      // The model that names the session is asked first, and would take the news with it.
      if (/^\s*You are a title generator/.test(output.system?.[0] ?? '')) return
      const session = input.sessionID ?? ''
      const model = models.get(session) ?? input.model?.id
      const answer = await ask('chat.system', { session_id: session, cwd, model })
      const texts = told.get(session) ?? []
      if (answer && !texts.includes(answer)) texts.push(answer)
      told.set(session, texts)
      output.system.push(...texts)
    }),

    'tool.execute.after': quietly(async (input, output) => {
      const args = input.args ?? {}
      const file = args.filePath ?? args.path ?? args.file
      // Some models edit by a patch, which names its files itself.
      const named = file ? { file_path: file } : args.patchText ? { patch: args.patchText } : {}
      const answer = await ask('tool.execute.after', {
        session_id: input.sessionID,
        cwd,
        tool_name: input.tool,
        tool_input: named,
        model: models.get(input.sessionID),
      })
      if (answer && typeof output.output === 'string') output.output += '\n\n' + answer
    }),

    event: quietly(async ({ event }) => {
      const properties = event?.properties ?? {}
      const session = properties.sessionID ?? properties.info?.id
      // An edit is told without its session, and once more with it as the tool's.
      if (!session) return
      const payload = { session_id: session, cwd }
      if (event.type === 'session.created') await ask(event.type, payload, START_TIMEOUT_MS)
      if (event.type === 'file.edited') await ask(event.type, { ...payload, file_path: properties.file })
      if (event.type === 'session.idle' || event.type === 'session.deleted') await ask(event.type, payload)
      if (event.type === 'session.deleted') {
        models.delete(session)
        told.delete(session)
      }
    }),
  }
}
`
