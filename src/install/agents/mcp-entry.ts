type Members = Record<string, unknown>

/** An MCP server that the agent starts, or one that it calls. */
export type McpEntry = CommandEntry | RemoteEntry
type CommandEntry = { command: string; args?: string[]; env?: Record<string, string> }
type RemoteEntry = { url: string; type?: string; headers?: Record<string, string> }

/** Reshapes an entry for one agent, whose project files may want it otherwise. */
export type EntryForm = (name: string, entry: McpEntry, inProject?: boolean) => Members

/** Reads an agent's own entry in the general form, for lists. */
export type GeneralForm = (entry: Members) => Members

export function isRemote(entry: McpEntry): entry is RemoteEntry {
  return 'url' in entry && !!entry.url
}

export function filled(name: string, values: Record<string, string> | undefined): Members {
  return values && Object.keys(values).length ? { [name]: values } : {}
}
