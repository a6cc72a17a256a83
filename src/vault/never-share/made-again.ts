import { IGNORE_PRESETS } from '../rules/ignore-presets.ts'
import { ignoreTest, KELM_OWN, type PathTest, SECRET_AND_VCS } from '../rules/never-share-rules.ts'
import { neverShareLines } from './ignore-file.ts'

/** The presets list what programs leave behind, but for the secrets that each of them begins with. */
const MADE_AGAIN = new Set(
  IGNORE_PRESETS.flatMap(({ patterns }) => patterns)
    .filter(rule => !SECRET_AND_VCS.includes(rule))
    .map(withoutSlashes),
)

/**
 * Whether a path of a project is kept out of saves as something that programs make again, such as build output. What a
 * person listed themself exists nowhere else.
 */
export function madeAgainTest(root: string): PathTest {
  const listed = (neverShareLines(root) ?? []).filter(rule => MADE_AGAIN.has(withoutSlashes(rule)))
  return ignoreTest([...KELM_OWN, ...listed])
}

function withoutSlashes(rule: string): string {
  return rule.replace(/^\/|\/$/g, '')
}
