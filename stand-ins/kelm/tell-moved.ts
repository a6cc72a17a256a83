import type { Output } from './output.ts'
import { sizeWords } from './size-words.ts'
import type { Moved } from './write-files.ts'

/** Says how far a run is with the working files. Callers end a run that is silent for long. */
export function tellMoved(out: Output): (moved: Moved) => void {
  return ({ path, files, deleted, bytes, all }) => {
    const coming = all.filter(file => file.hash !== undefined)
    const total = coming.reduce((sum, file) => sum + file.size, 0)
    out.record('revisionSyncFile', { path })
    out.record('revisionSyncProgress', {
      fileUpdate: files,
      fileDelete: deleted,
      fileAutomerge: 0,
      fileUpdateTotal: coming.length,
      fileDeleteTotal: all.length - coming.length,
      bytesUpdate: bytes,
      bytesUpdateTotal: total,
    })
    const gone = all.length > coming.length ? `, ${deleted}/${all.length - coming.length} deleted` : ''
    out.progress(`Syncing ${files}/${coming.length} files, ${sizeWords(bytes)}/${sizeWords(total)}${gone}`)
    out.flush()
  }
}
