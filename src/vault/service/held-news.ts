import { isRecent } from '../../base/recent.ts'
import { HOOK_TEXT_CAP } from '../agents/agent-event.ts'

const HELD_MS = 30 * 60_000
const HELD_MOST = 2000

/** Texts for agents that could not take them yet, until their next event that can. */
export type HeldContext = {
  hold(sessionKey: string, text: string): void
  /** The session's text, which is then held no longer. */
  take(sessionKey: string): string
  drop(sessionKey: string): void
}

export function heldContext(): HeldContext {
  const held = new Map<string, { text: string; at: number }>()
  const take = (key: string) => {
    const kept = held.get(key)
    held.delete(key)
    return kept && isRecent(kept.at, HELD_MS) ? kept.text : ''
  }
  return {
    take,
    hold(key, text) {
      if (text.trim() === '') return
      held.set(key, { text: lastLines(joined(take(key), text)), at: Date.now() })
      if (held.size > HELD_MOST) held.delete(held.keys().next().value!)
    },
    drop: key => void held.delete(key),
  }
}

/** As many as an answer takes. A line cut in two would begin with somebody else's words, which could pass for ours. */
function lastLines(text: string): string {
  if (text.length <= HOOK_TEXT_CAP) return text
  const from = text.indexOf('\n', text.length - HOOK_TEXT_CAP - 1)
  return text.slice(from + 1)
}

export function joined(...texts: (string | undefined)[]): string {
  return texts
    .map(text => text?.trim())
    .filter(Boolean)
    .join('\n\n')
}
