import { bounded, type Mark, number, text, texts } from './marks.ts'
import { changes, looks } from './table.ts'

/** The side that the page drew a picture for; nothing for what is no such size. */
const drawnSize: Mark<number | undefined> = sent => {
  const size = Math.floor(Number(sent))
  return size >= 1 && size <= 4096 ? size : undefined
}
/** Which of the page's own pictures it is: the word becomes part of a file's name. */
const variant: Mark<string | undefined> = sent =>
  typeof sent === 'string' && /^[\w.@=-]{1,40}$/.test(sent) ? sent : undefined
const picture =
  (head: string, longest: number): Mark<string | undefined> =>
  sent =>
    typeof sent === 'string' && sent.startsWith(head) && sent.length <= longest ? sent : undefined

/** What the page can ask about small pictures of files. */
export const thumbnailsChannels = {
  getFileIcon: looks('velloran:get-file-icon', [text]),
  getThumbnail: looks('velloran:get-thumbnail', [text, bounded(32, 1536, 192)]),
  getShellThumbnail: looks('velloran:get-shell-thumbnail', [text, bounded(64, 512, 192)]),
  getAnimatedThumbnail: looks('velloran:get-animated-thumbnail', [text, bounded(32, 512, 192)]),
  getMicroThumbs: looks('velloran:get-micro-thumbs', [texts]),
  putMicroThumb: changes('velloran:put-micro-thumb', [text, picture('data:image/', 12_000), number, number]),
  getRenderedThumbnail: looks('velloran:get-rendered-thumbnail', [text, drawnSize, variant]),
  putRenderedThumbnail: changes('velloran:put-rendered-thumbnail', [
    text,
    drawnSize,
    variant,
    picture('data:image/webp;base64,', 4 * 2 ** 20),
  ]),
}
