import type { HookKind } from './agent.ts'

/** What our plugin for OpenCode and its kin tells of. */
export const PLUGIN_EVENTS: Record<string, HookKind> = {
  'session.created': 'start',
  'chat.system': 'prompt',
  'tool.execute.after': 'tool',
  'file.edited': 'edit',
  'session.idle': 'stop',
  'session.deleted': 'end',
}
