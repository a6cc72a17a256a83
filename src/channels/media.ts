import { filledText, list, type Mark, project, text } from './marks.ts'
import { request } from './table.ts'

/** The names of files that a list shows: more of them than anybody sees at once are left out. */
const shownFiles: Mark<string[]> = sent =>
  list(sent)
    .slice(0, 2000)
    .filter(file => typeof file === 'string')

/** What the page can ask about films, sound and links. */
export const mediaChannels = {
  mediaUrl: request('velloran:media-url', [filledText]),
  streamUrl: request('velloran:stream-url', [filledText, filledText]),
  streamHeld: request('velloran:stream-held', [project, shownFiles]),
  linkPreview: request('link:preview', [text]),
}
