import { withClashMarks } from './copy/clashes/clash-marks.ts'
import { joinFromAbove } from './engine/from-above.ts'
import { setEngineDefaults } from './engine/invocation.ts'
import { joinStopVault } from './engine/stopping.ts'
import { traceHttp } from './engine/trace.ts'
import { needNeverShare } from './history/never-share-of-save.ts'
import { addRowLayer } from './history/row-layers.ts'
import { endProbes } from './projects/wait-for-cloud.ts'
import { withSaveTags } from './tags/tags-in-history.ts'

/** Makes the vault ready in a process that only reads copies: enough for that, and a tenth of the code. */
export function startReading(): void {
  setEngineDefaults()
  joinFromAbove({ needNeverShare })
  addRowLayer('clashes', withClashMarks)
  addRowLayer('tags', withSaveTags)
  joinStopVault('looks for the vault', endProbes)
  traceHttp()
}
