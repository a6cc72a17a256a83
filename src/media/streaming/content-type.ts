import { extname } from 'node:path'

const MEDIA_MIME: Record<string, string> = {
  '.gif': 'image/gif',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.avif': 'image/avif',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.m4v': 'video/x-m4v',
  '.mkv': 'video/x-matroska',
  '.pdf': 'application/pdf',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
  '.flac': 'audio/flac',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.mov': 'video/quicktime',
}

/** A drawing opened by itself may run scripts, which would find the word that opens every file in their own address. */
export const typeHeaders = (type: string): Record<string, string> => ({
  'Content-Type': type,
  ...(type === 'image/svg+xml' && { 'Content-Security-Policy': 'sandbox' }),
})

export const contentType = (path: string): string =>
  MEDIA_MIME[extname(path).toLowerCase()] ?? 'application/octet-stream'
