import { filledText, list, type Mark, project, text } from './marks.ts'
import { looks } from './table.ts'

/** The names of files that a list shows: more of them than anybody sees at once are left out. */
const shownFiles: Mark<string[]> = sent =>
  list(sent)
    .slice(0, 2000)
    .filter(file => typeof file === 'string')

/** What the page can ask about films, sound and links. */
export const mediaChannels = {
  mediaUrl: looks('velloran:media-url', [filledText]),
  streamUrl: looks('velloran:stream-url', [filledText, filledText]),
  streamHeld: looks('velloran:stream-held', [project, shownFiles]),
  linkPreview: looks('link:preview', [text]),
}
