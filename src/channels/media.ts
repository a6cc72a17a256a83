import { asGiven, project, text } from './marks.ts'
import { request } from './table.ts'

/** What the page can ask about films, sound and links. */
export const mediaChannels = {
  mediaUrl: request('velloran:media-url', [asGiven]),
  streamUrl: request('velloran:stream-url', [asGiven, asGiven]),
  streamHeld: request('velloran:stream-held', [project, asGiven]),
  linkPreview: request('link:preview', [text]),
}
