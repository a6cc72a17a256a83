import type { Command } from 'commander'
import { type Refused, refused } from '../../src/base/refused.ts'
import type { McpChosen } from '../../src/vault/agents/mcp-entries.ts'
import { chooseMcp, mcpStates, setMcpAutoConnect } from '../../src/vault/index.ts'
import type { ClientState } from '../../src/wexlar-mcp/index.ts'
import { answer, type Lines, refuse, refuseCall, shown } from '../answer.ts'

export function mcp(command: Command): void {
  command
    .usage('[status|add|remove|auto] [agent...] [options]')
    .argument('[action]', '', 'status')
    .argument('[agents...]')
    .addHelpText(
      'after',
      `
An AI agent that has Velloran's MCP server can save, search and share by itself. The server then stands in that agent's
own settings.

Examples:
  quarn mcp add codex cursor
  quarn mcp remove              take it from every agent that has it
  quarn mcp auto off            connect no agent unasked when Velloran starts`,
    )
    .action((action: string, agents: string[]) => {
      if (action === 'status') return answer(mcpStates(), statusLines)
      if (action === 'auto') return auto(agents[0])
      if (action !== 'add' && action !== 'remove')
        return refuseCall(`status, add, remove or auto? Not ${shown(action)}`)
      if (action === 'remove' && agents.length === 0) removeAll()
      else choose(action, agents)
    })
}

function removeAll(): void {
  const having = mcpStates().clients.filter(({ ours }) => ours)
  const ids = having.map(({ id }) => id)
  answer(chosen('remove', ids), () => 'no agent has Velloran')
}

function choose(action: 'add' | 'remove', agents: string[]): void {
  const { clients, fault: serverFault } = mcpStates()
  const fault = agentFault(agents, clients) ?? (action === 'add' ? serverFault : undefined)
  const named = ({ id }: ClientState) => agents.includes(id)
  if (fault) refuse(fault)
  else answer(chosen(action, agents), ({ clients }) => statusLines({ clients: clients.filter(named) }))
}

function agentFault(agents: string[], clients: ClientState[]): string | undefined {
  const known = clients.map(({ id }) => id)
  const unknown = agents.find(id => !known.includes(id))
  if (agents.length > 0 && unknown === undefined) return undefined
  const what = unknown === undefined ? 'which agent?' : `${shown(unknown)} is no agent on this computer:`
  return `${what} there ${known.length === 1 ? 'is' : 'are'} ${known.join(', ') || 'none'}`
}

function chosen(action: 'add' | 'remove', agents: string[]): McpChosen | (Refused & Omit<McpChosen, 'ok'>) {
  const done = chooseMcp({ [action]: agents })
  const errors = [...done.added, ...done.removed].flatMap(({ error }) => error ?? [])
  return errors.length > 0 ? { ...done, ...refused(errors.join('\n')) } : done
}

function auto(word: string | undefined): void {
  if (word === 'on') answer(setMcpAutoConnect(true), () => 'new agents are connected when Velloran starts')
  else if (word === 'off') answer(setMcpAutoConnect(false), () => 'no agent is connected unasked any more')
  else refuseCall('on or off?')
}

type Listed = { clients: ClientState[]; auto?: boolean; fault?: string }

function statusLines({ clients, auto, fault }: Listed): Lines {
  const width = Math.max(...clients.map(({ name }) => name.length))
  return [
    ...clients.map(client => `${client.name.padEnd(width)}  ${stateOf(client, fault)}`),
    clients.length === 0 ? 'none of the AI agents that take MCP servers is on this computer' : undefined,
    auto && !fault ? 'new agents are connected when Velloran starts: `quarn mcp auto off` ends that' : undefined,
    fault,
  ]
}

function stateOf({ id, present, ours, state, unreadable }: ClientState, fault?: string): string {
  if (unreadable) return 'has settings that Velloran cannot read, with comments perhaps: look there yourself'
  if (present) return ours ? 'has Velloran' : 'has an entry of your own under that name'
  if (state === 'declined' || state === 'removed') return 'is to go without it'
  return fault ? 'does not have it' : `does not have it: quarn mcp add ${id}`
}
