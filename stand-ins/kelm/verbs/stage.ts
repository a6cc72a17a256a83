import { atomically } from '../../store/database.ts'
import { contentRules } from '../content-rules.ts'
import { linkedEdits } from '../linked-edits.ts'
import { namedPaths } from '../named-paths.ts'
import { tellUnsavable } from '../output/tell-unsavable.ts'
import type { Run } from '../run.ts'
import { stagePaths } from '../stage-paths.ts'
import { changedPaths, noteChanged, stageSummary } from '../staged.ts'
import { changeCopy } from '../with-copy.ts'

/** Notes paths that are known to have changed; the next `stage .` looks at these alone. */
export async function dirty(run: Run): Promise<void> {
  await changeCopy(run, copy => {
    const paths = namedPaths(run, copy)
    atomically(copy.store, () => {
      for (const path of paths) noteChanged(copy, path)
    })
  })
}

/** Takes what the folder holds now at these paths into the next save. */
export async function stage({ call, ...run }: Run): Promise<void> {
  await changeCopy({ call, ...run }, copy => {
    const named = namedPaths({ call, ...run }, copy)
    const whole = named.includes('')
    const known = whole && !call.flags.has('--scan') ? changedPaths(copy) : []
    const paths = known.length > 0 ? known : whole ? [''] : named
    const unsavable = stagePaths(copy, paths, !whole, run.out.progress)
    tellUnsavable(run.out, whole ? [...unsavable, ...linkedEdits(copy, contentRules(copy))] : unsavable)
    run.out.line(stageSummary(copy))
  })
}
