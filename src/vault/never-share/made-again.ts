import { IGNORE_PRESETS } from '../rules/never-share-presets.ts'
import { ignoreTest, type PathTest } from '../rules/never-share-rules.ts'
import { KELM_OWN } from '../rules/own-folders.ts'
import { SECRET_AND_VCS } from '../rules/secret-files.ts'
import { neverShareLines } from './never-share-list.ts'

/** What the programs of each preset leave behind; the secrets that each begins with are no such thing. */
const LEFT_BEHIND = IGNORE_PRESETS.map(({ patterns }) =>
  patterns.filter(rule => !SECRET_AND_VCS.includes(rule)).map(withoutSlashes),
)

/** Lines that a person also types for work of their own: only beside the rest of their preset they are a program's. */
const MAYBE_OWN = new Set(['*.bak', 'backup', '*-backups', 'OldVersions', 'Recordings'])

/**
 * Whether a path of a project is kept out of saves as something that programs make again, such as build output. What a
 * person listed themself exists nowhere else.
 */
export function madeAgainTest(root: string): PathTest {
  const lines = neverShareLines(root) ?? []
  const listed = new Set(lines.map(withoutSlashes))
  const madeAgain = new Set(
    LEFT_BEHIND.flatMap(rules =>
      rules.every(rule => listed.has(rule)) ? rules : rules.filter(rule => !MAYBE_OWN.has(rule)),
    ),
  )
  return ignoreTest([...KELM_OWN, ...lines.filter(rule => madeAgain.has(withoutSlashes(rule)))])
}

function withoutSlashes(rule: string): string {
  return rule.replace(/^\/|\/$/g, '')
}
