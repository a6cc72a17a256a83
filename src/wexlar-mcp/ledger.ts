import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '../base/json-of.ts'
import type { ConfigFormat } from '../install/agents/agent.ts'
import { applicationData, defaultContext, type HarnessContext } from '../install/agents/agent.ts'
import { identity } from '../install/install-identity.ts'
import { readText, writeAtomic } from '../vault/plovertack/agent-file.ts'
import { renameOver } from './rename-over.ts'

/** What became of our entry in an agent's file, by us or by the person's choice. */
export type ClientRow = {
  state: 'added' | 'removed' | 'declined'
  at: number
  /** As it stood in the file after we wrote or adopted it. */
  entry?: unknown
  command?: string
}

type Ledger = { version: 1; autoConnect?: boolean; clients: Record<string, ClientRow> }

export function ledgerPath(context: HarnessContext = defaultContext()): string {
  return context.env.VELLORAN_MCP_LEDGER || join(applicationData(context), identity().appData, 'mcp-clients.json')
}

function ledgerKey(agentId: string): string {
  return agentId === 'continue' ? 'continue_dev' : agentId.replaceAll('-', '_')
}

/** Whether agents are connected by themselves when the application starts. */
export function autoConnectOn(context?: HarnessContext): boolean {
  return readLedger(context).autoConnect !== false
}

export function setAutoConnect(on: boolean, context?: HarnessContext): void {
  writeLedger({ ...readLedger(context), autoConnect: on }, context)
}

export function clientRow(agentId: string, context?: HarnessContext): ClientRow | undefined {
  return readLedger(context).clients[ledgerKey(agentId)]
}

export function setClient(
  agentId: string,
  state: ClientRow['state'],
  written?: { entry: unknown },
  context?: HarnessContext,
): void {
  const ledger = readLedger(context)
  const key = ledgerKey(agentId)
  const row: ClientRow = { ...ledger.clients[key], state, at: Date.now() }
  if (written) {
    row.entry = written.entry
    row.command = commandOf(written.entry) ?? undefined
  }
  writeLedger({ ...ledger, clients: { ...ledger.clients, [key]: row } }, context)
}

/** As if neither we nor the person had ever decided on this agent. */
export function forgetClient(agentId: string, context?: HarnessContext): void {
  const ledger = readLedger(context)
  const { [ledgerKey(agentId)]: row, ...clients } = ledger.clients
  if (row) writeLedger({ ...ledger, clients }, context)
}

/** The program that an entry starts, in whichever way the agent writes it. */
export function commandOf(entry: unknown): string | null {
  if (!isRecord(entry)) return null
  const command = entry.command ?? entry.cmd
  const named = Array.isArray(command) ? command[0] : isRecord(command) ? command.path : command
  return typeof named === 'string' ? named : null
}

/** Whether we wrote an entry. One that the person has changed since is the person's own. */
export function isOurs(entry: unknown, row: ClientRow | undefined, format: ConfigFormat): boolean {
  if (format === 'json' && row?.entry !== undefined) return isDeepStrictEqual(entry, row.entry)
  const command = commandOf(entry)
  if (format !== 'json' && row?.command !== undefined) return command === row.command
  return /^velloran-mcp(\.exe)?$/i.test(command?.replaceAll('\\', '/').split('/').at(-1) ?? '')
}

function readLedger(context?: HarnessContext): Ledger {
  const file = ledgerPath(context)
  const text = readText(file)
  if (text === undefined) return { version: 1, clients: {} }
  try {
    const ledger: unknown = JSON.parse(text)
    if (isRecord(ledger) && isRecord(ledger.clients)) return ledger as Ledger
  } catch {}
  try {
    renameSync(file, `${file}.unreadable-${Date.now()}`)
  } catch {}
  return { version: 1, clients: {} }
}

function writeLedger(ledger: Ledger, context?: HarnessContext): void {
  // Entries of other people's files may hold secrets, and numbers that JSON has no word for.
  const plain = (_key: string, value: unknown) => (typeof value === 'bigint' ? Number(value) : value)
  writeAtomic(ledgerPath(context), JSON.stringify(ledger, plain, 2), {
    ownerOnly: true,
    temporaryEnd: `.${process.pid}-${Date.now()}.tmp`,
    rename: renameOver,
  })
}
