import type { HandlersOf } from '../channels/table.ts'
import type { thumbnailsChannels } from '../channels/thumbnails.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { fileIcon } from '../media/pictures/file-icons.ts'
import { keepMicro, microPreviews } from '../media/pictures/micro-previews.ts'
import {
  animatedThumbnail,
  keepRendered,
  renderedThumbnail,
  shellThumbnail,
  stillThumbnail,
} from '../media/pictures/thumbnails.ts'

export const thumbnailsHandlers = ({ shell }: Pick<Desktop, 'shell'>) =>
  ({
    getFileIcon: path => fileIcon(path, shell),
    getThumbnail: stillThumbnail,
    getShellThumbnail: (path, size) => shellThumbnail(path, size, shell),
    getAnimatedThumbnail: animatedThumbnail,
    getMicroThumbs: microPreviews,
    putMicroThumb: async (path, picture, width, height) => !!picture && keepMicro(path, picture, width, height),
    getRenderedThumbnail: async (path, size, variant) =>
      size && variant ? renderedThumbnail(path, size, variant) : null,
    putRenderedThumbnail: async (path, size, variant, picture) =>
      !!size && !!variant && !!picture && keepRendered(path, size, variant, picture),
  }) satisfies HandlersOf<typeof thumbnailsChannels>
