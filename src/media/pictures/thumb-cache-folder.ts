import { join } from 'node:path'
import { velloranPaths } from '../../install/base-data-folder.ts'

/** Holds the thumbnails made so far, the micro previews and the list of pictures that are not read. */
export const thumbCacheFolder = () => join(velloranPaths().dataDir, 'thumbcache')
