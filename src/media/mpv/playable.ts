import { existsSync } from 'node:fs'
import { isOwnStream } from '../streaming/media-server.ts'

const STREAMED = /^http:\/\/127\.0\.0\.1:\d{2,5}\/[0-9a-f]{48}\/s\/[0-9a-f]{32}\/[^/?#]+$/

/** A place on another computer: only to look whether it is there would tell that computer who asks. */
export const isShare = (text: string): boolean => /^[\\/]{2}/.test(text)

export const isOurStream = (text: string): boolean => STREAMED.test(text) && isOwnStream(text)

/** The player opens files of this computer and our own streams, and nothing from the net. */
export function mayPlay(source: string): boolean {
  if (source === '' || source.includes('\0')) return false
  if (isOurStream(source)) return true
  return !/^[a-z][a-z\d+.-]*:\/\//i.test(source) && !isShare(source) && existsSync(source)
}
