import type { GeneralForm } from '../install/agents/mcp-entry.ts'
import { isObj, type JsonRecord } from '../vault/plovertack/json-file.ts'
import { agentById } from './agents.ts'

const usual: GeneralForm = ({ command, args, url, headers, env, type }) => ({ command, args, url, headers, env, type })

/** An agent's own entry in the general form, for lists. */
export function normalizeServerConfig(agentId: string, entry: unknown): JsonRecord {
  if (!isObj(entry)) return {}
  const { general = usual } = agentById(agentId) ?? {}
  return Object.fromEntries(Object.entries(general(entry)).filter(([, value]) => value !== undefined))
}
