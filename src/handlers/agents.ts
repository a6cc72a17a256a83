/*
 * Answers the page's requests about agents, their hooks and their MCP connections. Most calls pass
 * straight to the vault; the others reshape its answers, for example by turning `auto` into
 * `autoConnect` or by adding why a client is silent.
 */
import type { agentsChannels } from '../channels/agents.ts'
import type { HandlersOf } from '../channels/table.ts'
import { whySilent } from '../vault/agents/why-silent.ts'
import {
  agentRun,
  agentSessions,
  chooseMcp,
  hooksInfo,
  hooksSwitch,
  mcpStates,
  onAgentsChanged,
  setMcpAutoConnect,
  takeMcpConnectedNow,
} from '../vault/index.ts'

/** `cliScript` is the script of the command-line tool that hooks run where the tool itself is not installed. */
export const agentsHandlers = (cliScript: string | null, openConnector: (theme: unknown) => unknown) =>
  ({
    agentRun,
    agentsList: agentSessions,
    hooksStatus: () => {
      const { clients, ...info } = hooksInfo()
      // While hooks are off silence needs no explanation, so `whySilent` is not consulted.
      return { ...info, clients: clients.map(row => ({ ...row, silent: info.off ? undefined : whySilent(row) })) }
    },
    hooksSwitch: on => hooksSwitch(on, cliScript),
    mcpClients: () => {
      const { ok, clients, auto, fault } = mcpStates()
      // Taking the list also empties it, so each new connection is told to one caller, once. It
      // holds ids, which the next line turns into names, as 'cursor' into 'Cursor'.
      const now = takeMcpConnectedNow()
      const connectedNow = clients.filter(({ id }) => now.includes(id)).map(({ name }) => name)
      return { ok, clients, connectedNow, autoConnect: auto, ...(fault && { fault }) }
    },
    mcpAutoConnect: on => {
      const { ok, auto } = setMcpAutoConnect(on)
      return { ok, autoConnect: auto }
    },
    mcpChoose: chooseMcp,
    openConnector: ({ theme }) => openConnector(theme),
    onAgentsChanged,
  }) satisfies HandlersOf<typeof agentsChannels>
