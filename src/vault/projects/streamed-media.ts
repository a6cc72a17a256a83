import { join, resolve } from 'node:path'
import { isHash } from '../../base/ids.ts'
import { DOT } from '../engine/vault-paths.ts'
import { copyOfPath } from './project-of-path.ts'

/** A media file at a save above this size is streamed from the vault rather than fetched. */
export const STREAM_AT_BYTES = 64 * 1024 ** 2
export const STREAMED_MEDIA = /\.(?:mp4|m4v|mov|mkv|webm|avi|wmv|mpg|mpeg|ts|m2ts|mxf|mp3|m4a|aac|wav|flac|ogg|opus)$/i

type AtSave = { projectPath: string; rel: string; revision: string }

/** The address that stands for a file at a save. Nothing is stored there. */
export function atSavePath(root: string, save: string, rel: string): string {
  return join(resolve(root), DOT, 'at', save.toLowerCase(), ...rel.split(/[\\/]/))
}

/** What such an address stands for; null for any other path. */
export function atSaveOf(path: string): AtSave | null {
  // Looked at before the path is resolved, which would take the ".." parts away.
  const parts = path.split(/[\\/]/)
  const place = parts.includes('..') || parts.includes('.') ? null : copyOfPath(path)
  const [dot, at, revision, ...rel] = (place?.rel ?? '').split('/')
  if (!place || dot !== DOT || at !== 'at' || !isHash(revision) || rel.length === 0) return null
  return { projectPath: place.projectPath, rel: rel.join('/'), revision }
}
