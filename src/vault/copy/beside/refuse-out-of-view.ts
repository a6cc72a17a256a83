import { Refusal } from '../../../base/refused.ts'
import { shellWord } from '../../../base/shell-word.ts'
import { viewVerdict } from '../../history/view-rules-file.ts'

/** Where a partial copy keeps nothing, the save that settles a clash would leave out what the person chose. */
export function refuseOutOfView(root: string, places: readonly string[]): void {
  const outside = places.find(place => !viewVerdict(root, place).inView)
  if (outside === undefined) return
  const add = `quarn sparse-checkout add ${shellWord(outside)}`
  throw new Refusal(
    `${outside} is outside what this copy keeps: take it in first (\`${add}\`), then settle`,
    'out_of_view',
  )
}
