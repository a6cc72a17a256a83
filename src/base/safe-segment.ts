import { isDeviceName } from './device-name.ts'
import { foundName } from './name-on-any-system.ts'
import { DOTS_AT_END } from './text-ends.ts'

/** Programs that keep versions do what files in such a folder say, also for what lies beside it. */
const VERSION_STORE = /^\.(?:git|svn|hg|quarn|kelm)$/

/** A name made into one folder name that every platform takes, and that people read as it is. */
export function safeSegment(name: string): string {
  const segment = name
    .trim()
    .replace(/[<>:"/\\|?*\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069]+/g, '-')
    .replace(DOTS_AT_END, '')
  return isDeviceName(segment) || VERSION_STORE.test(foundName(segment)) ? `Project ${segment}` : segment || 'Project'
}
