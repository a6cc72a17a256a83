/*
 * Draws the saved versions of the chosen file as a strip of buttons and lets clicks pick the two
 * to compare. Marks are read from compared, while clicks write only to pair. The signature of a
 * save identifies it in both, and undefined stands for Now.
 */
import { dayOrClock } from '../dates.ts'
import { makerOf } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { changed, nowTold } from '../state/changes.ts'
import { changes, compared, pair, pastUnknown } from '../state/file-versions.ts'
import { file } from '../state/place.ts'
import { timeOf } from '../state/time-line.ts'
import { Thumbnail } from './thumbnail.tsx'

/** The versions of one file, newest first. A click puts one beside Now; with Shift, it takes the later place. */
export function FileVersions() {
  // Needs a chosen file: the non-null assertion only quiets the type checker.
  const path = file.value!
  const { earlier, later } = compared.value
  if (pastUnknown.value) return <p class="soft">{sentence(pastUnknown.value)}</p>

  // The later side is tested first, so a version that is both sides gets now-at. With no later
  // one, undefined matches undefined and Now is marked.
  const hue = (signature: string | undefined) => {
    if (signature === later?.signature) return 'now-at'
    return signature === earlier?.signature ? 'then-at' : ''
  }
  // Setting later keeps the earlier choice. A plain click on a save replaces the whole pair, which
  // drops later and so compares with Now again.
  const take = (signature: string | undefined, asLater: boolean) => {
    if (asLater || signature === undefined) pair.value = { ...pair.value, ...{ later: signature } }
    else pair.value = { earlier: signature }
  }
  return (
    <ol class="strip" aria-label="Versions of this file, newest first">
      <li>
        <button
          type="button"
          class={hue(undefined)}
          aria-pressed={later === undefined}
          title={nowTold(path)}
          onClick={() => take(undefined, true)}
        >
          <Thumbnail of={{ path }} stamp={changed.value} />
          <span>Now</span>
        </button>
      </li>
      {changes.value?.map(({ signature, version, change, path: itsPath, date, ...made }) => (
        <li key={signature}>
          <button
            type="button"
            class={hue(signature)}
            aria-pressed={hue(signature) !== ''}
            title={`save ${version}, ${makerOf(made)}`}
            disabled={change.startsWith('D')}
            onClick={event => take(signature, event.shiftKey)}
          >
            <Thumbnail of={{ path: itsPath, save: signature }} />
            <span>{dayOrClock(timeOf({ date }))}</span>
          </button>
        </li>
      ))}
    </ol>
  )
}
