import type { Save } from '../../bridge.ts'
import { when } from '../../dates.ts'
import { makerOf } from '../../people-names.ts'
import { titleOf } from '../../save-title.ts'
import { latest, timeOf, toSave } from '../../state/time-line.ts'
import { Rows } from '../long-list.tsx'
import { Empty } from '../nothing-to-list.tsx'

/** What was saved last and by whom, while nothing waits to be saved. */
export function LatestSaves() {
  if (latest.value?.length === 0) {
    return (
      <Empty title="There is nothing to save yet.">
        <p>Put files into the folder, and they show up here.</p>
      </Empty>
    )
  }
  return (
    <Rows label="Latest saves" items={latest.value ?? []} height={46}>
      {(save, place) => (
        <li class="file" key={save.signature}>
          {/* The arrow keys go through all of them. */}
          <button type="button" class="name" tabIndex={place === 0 ? 0 : -1} onClick={() => toSave(save)}>
            <b class="cut" dir="auto">
              {titleOf(save) || numbered(save)}
            </b>
            <small class="cut">
              {makerOf(save)}, {when(timeOf(save))}
            </small>
          </button>
        </li>
      )}
    </Rows>
  )
}

/** Two people may each have made a save 5 before theirs came together. */
function numbered(save: Save): string {
  const isTwice = latest.value?.some(other => other !== save && other.version === save.version && !titleOf(other))
  return isTwice ? `${makerOf(save)}'s save ${save.version}` : `Save ${save.version}`
}
