import { isRecord } from '../base/json-of.ts'
import type { GeneralForm } from '../install/agents/mcp-entry.ts'
import type { JsonRecord } from '../vault/plovertack/json-file.ts'
import { agentById } from './agents.ts'

const usual: GeneralForm = ({ command, args, url, headers, env, type }) => ({ command, args, url, headers, env, type })

/** An agent's own entry in the general form, for lists. */
export function normalizeServerConfig(agentId: string, entry: unknown): JsonRecord {
  if (!isRecord(entry)) return {}
  const { general = usual } = agentById(agentId) ?? {}
  return Object.fromEntries(Object.entries(general(entry)).filter(([, value]) => value !== undefined))
}
