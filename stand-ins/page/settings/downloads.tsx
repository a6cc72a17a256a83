/*
 * Lets the person choose above which size Velloran asks before a download, and reads the limit
 * again after each change.
 */
import { velloran } from '../bridge.ts'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal, Unread } from '../parts/notes.tsx'
import { action } from '../state/button-action.ts'
import { Option } from './option.tsx'

const GB = 2 ** 30
const LIMITS = [1, 5, 10, 50, 100]

/** From which size on Velloran asks before it downloads. */
export function Downloads() {
  const { answer, failed, again } = useAnswer(() => velloran.vaultDownloadLimit(), [])
  // No limit becomes 0, the value of "never ask". Others are rounded to a tenth: 1610612736 bytes
  // are 1.5.
  const chosen = answer?.limit == null ? 0 : Math.round((answer.limit / GB) * 10) / 10
  // A limit outside the usual ones, such as 2.5, gets its own option between 1 and 5. The 0 is
  // dropped, as it has one below.
  const limits = [...new Set([...LIMITS, chosen])].filter(Boolean).sort((a, b) => a - b)
  return (
    <section>
      <h2>Downloads</h2>
      {failed && <Unread why={failed} again={again} />}
      <Option title="Ask before a download of more than">
        <select
          aria-label="Ask before a download of more than"
          value={`${chosen}`}
          disabled={!answer}
          onChange={event => setLimit(Number(event.currentTarget.value)).then(again)}
        >
          {limits.map(limit => (
            <option key={limit} value={`${limit}`}>
              {limit} GB
            </option>
          ))}
          <option value="0">never ask</option>
        </select>
      </Option>
      <Refusal of={setLimit} />
    </section>
  )
}

/**
 * Turns 0 back into no limit, and 10 into 10737418240 bytes.
 */
const setLimit = action((gigabytes: number) =>
  velloran.vaultSetDownloadLimit(gigabytes === 0 ? undefined : gigabytes * GB),
)
