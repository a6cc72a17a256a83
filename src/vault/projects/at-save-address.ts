/** A media file at a save above this size is streamed from the vault rather than fetched. */
export const STREAM_AT_BYTES = 64 * 1024 ** 2
export const STREAMED_MEDIA = /\.(?:mp4|m4v|mov|mkv|webm|avi|wmv|mpg|mpeg|ts|m2ts|mxf|mp3|m4a|aac|wav|flac|ogg|opus)$/i

export type AtSave = { projectPath: string; rel: string; revision: string }

/** The address that stands for a file at a save. Nothing is stored there. */
export function atSavePath(_folder: string, _save: string, _rel: string): string {
  throw new Error('not built')
}

/** What such an address stands for; null for any other path. */
export function atSaveOf(_path: string): AtSave | null {
  throw new Error('not built')
}
