/*
 * Offers to get the project's files, with their size where it is known. A refusal with over_limit
 * swaps the main button for one inside the refusal, which calls getFiles again with true to go
 * ahead in spite of the limit.
 */
import { size } from '../../counts-and-sizes.ts'
import { getFiles, toGet } from '../../state/get-and-send.ts'
import { Empty } from '../nothing-to-list.tsx'
import { Refusal } from '../refusal.tsx'

/** In place of the list while none of the project's files is here. */
export function StillInCloud() {
  // The bytes may be null, which becomes undefined for size. An empty result leaves the button
  // without a size.
  const weight = size(toGet.value?.bytes ?? undefined)
  const isHeavy = getFiles.refused.value?.code === 'over_limit'
  return (
    <Empty title="Its files are still in the cloud.">
      <Refusal of={getFiles}>
        {isHeavy && (
          <button type="button" onClick={() => getFiles(true)}>
            Get them all the same
          </button>
        )}
      </Refusal>
      {!isHeavy && (
        <button
          type="button"
          class="main"
          disabled={getFiles.busy.value}
          aria-busy={getFiles.busy.value}
          onClick={() => getFiles()}
        >
          {getFiles.busy.value ? 'Getting them' : 'Get them here'}
          {weight && `, ${weight}`}
        </button>
      )}
      {getFiles.busy.value && <progress aria-label="On their way" />}
    </Empty>
  )
}
