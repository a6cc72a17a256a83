import { readlinkSync, realpathSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { LONGEST_PATH } from './file-names.ts'

/** What is asked of the disk; both throw where nothing is. */
export type Links = {
  /** With links followed, and on Windows with short names written out. */
  real(path: string): string
  /** Where a link leads. */
  target(path: string): string
}

const DISK: Links = { real: realpathSync.native, target: path => readlinkSync(path) }
const LINKS_MOST = 40

/**
 * Where a path really leads: the part of it that exists by its real place, what does not exist yet below that. A link to
 * a place that does not exist yet counts for that place.
 */
export function realOf(path: string, links: Links = DISK, platform: NodeJS.Platform = process.platform): string {
  const { resolve, dirname, basename, join } = platform === 'win32' ? win32 : posix
  const find = (place: string, followed: number): string => {
    try {
      return links.real(place)
    } catch {}
    const above = dirname(place)
    if (above === place) return place
    const target = targetOf(place, links)
    if (target !== undefined && followed < LINKS_MOST) return find(resolve(above, target), followed + 1)
    return join(find(above, followed), basename(place))
  }
  const whole = resolve(path)
  if (whole.length > LONGEST_PATH) return whole
  // Windows passes over dots and blanks at the end of names.
  if (platform === 'win32') return find(whole.replace(/(?<=[^\\. ])[. ]+(?=\\|$)/g, ''), 0)
  const real = find(whole, 0)
  // macOS has a second name for all that is not its own, which is no link.
  return platform === 'darwin' ? real.replace(/^\/System\/Volumes\/Data(?=\/)/i, '') : real
}

function targetOf(place: string, links: Links): string | undefined {
  try {
    return links.target(place)
  } catch {
    return undefined
  }
}
