export type StreamKey = { ok: true; key: string } | { ok: false; error: string }

export type SignedUrl = { ok: true; url: string; expires: number } | { ok: false; error: string; refused?: true }

export type SavedEntry = { name: string; rel: string; path: string; isDir: boolean; size: number; here: boolean }

export type SavedFolder = { ok: true; entries: SavedEntry[] } | { ok: false; entries: []; error: string }

/** Whether a file at a save is streamed from the vault in place of being fetched whole. */
export function fileAtStreams(_folder: string, _path: string, _save: string): Promise<boolean> {
  throw new Error('not built yet')
}

/** Names a file of a published save for the media streams. */
export function streamKey(_folder: string, _path: string, _save?: string): Promise<StreamKey> {
  throw new Error('not built yet')
}

/** The short-lived address from which a file of a published save is read. */
export function signedFileUrl(_folder: string, _path: string, _save?: string): Promise<SignedUrl> {
  throw new Error('not built yet')
}

/** A folder of the copy's current save as the vault holds it, telling what is on disk. */
export function saveFolder(_folder: string, _path: string): Promise<SavedFolder> {
  throw new Error('not built yet')
}
