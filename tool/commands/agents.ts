import type { Command } from 'commander'
import { localTime } from '../../src/base/times.ts'
import type { NamedSession } from '../../src/vault/agents/agents-at-work.ts'
import { agentLabel, agentRun, agentSay, agentSessions } from '../../src/vault/index.ts'
import { hasEndedQuietly, isHeard } from '../../src/vault/service/agent-sessions.ts'
import type { AgentRun } from '../../src/vault/service/what-agent-did.ts'
import { answer, count, refuseCall, rows, shown } from '../answer.ts'

export function agents(command: Command): void {
  command
    .usage('[agent session|say start|say tool|say end] [options]')
    .argument('[agent]')
    .argument('[session]')
    .addHelpText(
      'after',
      `
Examples:
  quarn agents
  quarn agents claude-code 0f3c…   what that session did lately
  quarn agents say start           an MCP server begins to serve an agent's session`,
    )
    .action(async (client?: string, session?: string) => {
      if (client === undefined) {
        return answer(await agentSessions(), ({ running, sessions }) => {
          if (!running) return 'nobody listens for agents: `quarn service start`'
          return sessions.length > 0 ? sessions.flatMap(sessionLines) : 'no AI agent is at work'
        })
      }
      if (client === 'say') return say(session)
      if (!session) return refuseCall(`which session of ${shown(client)}? \`quarn agents\` lists them`)
      answer(await agentRun(client, session), run => runLines(run as unknown as AgentRun))
    })
}

/** An agent without hooks is known by its MCP server, which names agent and session in the environment. */
async function say(kind?: string): Promise<void> {
  if (kind !== 'start' && kind !== 'tool' && kind !== 'end') return refuseCall('start, tool or end?')
  answer(await agentSay(kind), () => [])
}

function sessionLines(told: NamedSession): string[] {
  const { client, session, name, number, cwd, files, work, at } = told
  const about = work?.title ?? work?.step
  return [
    `${agentLabel({ name, number })}  ${stateOf(told)}, heard ${localTime(at)}`,
    `  ${shown(client)} ${shown(session)} in ${shown(cwd)}, ${count(files.length, 'file')} edited`,
    ...(about ? [`  ${shown(about)}`] : []),
  ]
}

/** A session is listed for a day after it was last heard, so that one can still ask what it did. */
function stateOf(session: NamedSession): string {
  const { status, note } = session
  // One that is done may well wait for the next task.
  if (status === 'done' ? !isHeard(session) : hasEndedQuietly(session)) return 'seems gone'
  return status === 'waiting' ? `waits for you${note ? `: ${shown(note)}` : ''}` : status
}

function runLines({ from, calls, model, cwd }: AgentRun): string[] {
  const head = `${count(calls.length, 'step')} since ${localTime(from)}${model && `, with ${shown(model)}`} in ${shown(cwd)}`
  const steps = calls.map(([at, kind, does, file]) => {
    return `  ${localTime(from + at * 1000)}  ${kind}  ${shown(does || file)}`
  })
  return [head, ...rows(steps, 'last')]
}
