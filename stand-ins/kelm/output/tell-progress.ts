import type { Moved } from '../disk/write-files.ts'
import type { Output } from './output.ts'
import { sizeWords } from './size-words.ts'

/** Says how far a run is with the working files. Callers end a run that is silent for long. */
export function tellProgress(out: Output): (moved: Moved) => void {
  return ({ path, files, deleted, bytes, all }) => {
    out.record('revisionSyncFile', { path })
    out.record('revisionSyncProgress', {
      fileUpdate: files,
      fileDelete: deleted,
      fileAutomerge: 0,
      fileUpdateTotal: all.files,
      fileDeleteTotal: all.deleted,
      bytesUpdate: bytes,
      bytesUpdateTotal: all.bytes,
    })
    const gone = all.deleted > 0 ? `, ${deleted}/${all.deleted} deleted` : ''
    out.progress(`Syncing ${files}/${all.files} files, ${sizeWords(bytes)}/${sizeWords(all.bytes)}${gone}`)
    out.flush()
  }
}
