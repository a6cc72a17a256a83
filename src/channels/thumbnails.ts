import { asGiven, texts, whole } from './marks.ts'
import { request } from './table.ts'

/** What the page can ask about small pictures of files. */
export const thumbnailsChannels = {
  getFileIcon: request('velloran:get-file-icon', [asGiven]),
  getThumbnail: request('velloran:get-thumbnail', [asGiven, whole(32, 1536, 192)]),
  getShellThumbnail: request('velloran:get-shell-thumbnail', [asGiven, whole(64, 512, 192)]),
  getAnimatedThumbnail: request('velloran:get-animated-thumbnail', [asGiven, whole(32, 512, 192)]),
  getMicroThumbs: request('velloran:get-micro-thumbs', [texts]),
  putMicroThumb: request('velloran:put-micro-thumb', [asGiven, asGiven, asGiven, asGiven]),
  getRenderedThumbnail: request('velloran:get-rendered-thumbnail', [asGiven, asGiven, asGiven]),
  putRenderedThumbnail: request('velloran:put-rendered-thumbnail', [asGiven, asGiven, asGiven, asGiven]),
}
