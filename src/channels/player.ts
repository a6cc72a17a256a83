import { asGiven } from './marks.ts'
import { person, reply, request, send } from './table.ts'

/** What the page can ask about the film player. */
export const playerChannels = {
  rect: send('mpv:rect', [person, asGiven, asGiven]),
  command: send('mpv:command', [person, asGiven, asGiven]),
  close: send('mpv:close', [person, asGiven]),
  available: request('mpv:available', []),
  open: request('mpv:open', [person, asGiven, asGiven, asGiven]),
  get: request('mpv:get', [person, asGiven, asGiven]),
  onEvent: reply<unknown[]>('mpv:event'),
}
