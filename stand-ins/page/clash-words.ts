import type { Clash } from './bridge.ts'
import { count } from './counts-and-sizes.ts'
import { nameOf } from './paths.ts'
import { capital, listed } from './people-names.ts'

/** One version of a file in several, and whose it is; `at` where they made others, too; without `of` they deleted it. */
type Told = { who: string; isMine: boolean; at?: string; of: unknown }

/** "yours", "Ben's", "that of 14:02" */
export const whose = ({ who, isMine, at }: Told): string => (at ? `that of ${at}` : isMine ? 'yours' : `${who}'s`)

/** "You", "Ben", "14:02" */
export const headOf = ({ who, isMine, at }: Told): string => at ?? (isMine ? 'You' : capital(who))

/** "you and Ben" */
export const peopleIn = (choices: Told[]): string =>
  listed(choices.map(({ who, isMine }) => (isMine ? 'you' : who)).reverse())

/** "You and Ben changed it", "You deleted it, Ben changed it" */
export function whatHappened(choices: Told[]): string {
  const [changed, deleted] = [choices.filter(({ of }) => of), choices.filter(({ of }) => !of)]
  const said = [
    ...(deleted.length > 0 ? [`${peopleIn(deleted)} deleted it`] : []),
    ...(changed.length > 0 ? [`${peopleIn(changed)} changed it`] : []),
  ].join(', ')
  return capital(said)
}

/** "two versions", of one file or of several */
export function versionsTold(all: Clash[]): string {
  const most = Math.max(...all.map(({ versions }) => versions.length + 1))
  if (most === 2) return 'two versions'
  return all.length === 1 ? `${most} versions` : 'several versions'
}

/** "plan.txt is in two versions", "3 files are in several versions" */
export const areInVersions = (paths: string[], versions = 'two versions'): string =>
  paths.length === 1 ? `${nameOf(paths[0]!)} is in ${versions}` : `${count(paths.length, 'file')} are in ${versions}`
