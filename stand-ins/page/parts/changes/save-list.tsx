/*
 * Lists what one save changed and offers to bring the whole project back to it. The files are
 * asked for by the save's signature; their paths then become the shared order and choose the door,
 * as in the list of unsaved changes. Until the answer comes there is an empty box, then ghosts if
 * it is slow, or the reason if it failed. The button at the foot is left out when the save is the
 * newest and nothing has changed since.
 */
import { useEffect, useMemo } from 'preact/hooks'
import type { Save } from '../../bridge.ts'
import { clock, longDay } from '../../dates.ts'
import { formerly } from '../../paths.ts'
import { makerOf } from '../../people-names.ts'
import { titleOf } from '../../save-title.ts'
import { useAnswer } from '../../state/answer.ts'
import { bringAllBack } from '../../state/bring-back.ts'
import { changed, filesOf, versionsOf } from '../../state/changes.ts'
import { doorTo, file, order } from '../../state/place.ts'
import { newest, timeOf } from '../../state/time-line.ts'
import { Icon } from '../icon.tsx'
import { Rows } from '../long-list.tsx'
import { Empty, Ghosts } from '../nothing-to-list.tsx'
import { Refusal, Unread } from '../refusal.tsx'
import { FileRow, whatOf } from './file-row.tsx'

/** The files that one save changed. */
export function SaveList({ save }: { save: Save }) {
  // Keyed by the signature, so another save asks anew, while a new object for the same save does
  // not.
  const { answer, failed, slow, again } = useAnswer(() => filesOf(save), [save.signature])
  // Empty until the answer is there, so order holds no paths of the save shown before. The memo
  // keeps one array for each answer, and without it the effect below would run at each render.
  const paths = useMemo(() => (answer ?? []).map(({ path }) => path), [answer])
  useEffect(() => {
    order.value = paths
  }, [paths])
  // file.value is no argument of doorTo, but the door has to be found again when another file is
  // chosen.
  const door = useMemo(() => doorTo(paths), [paths, file.value])
  // May be empty. Then the heading becomes "Save 5", for example, and the small line leaves the
  // number out so that it is not told twice.
  const title = titleOf(save)
  /** Whether all is so now. */
  const isHere = save.signature === newest.value?.signature && changed.value?.length === 0
  return (
    <section class="list" aria-label={`Save ${save.version}`}>
      <div class="head tall">
        <h2 title={save.message} dir="auto">
          {title || `Save ${save.version}`}
        </h2>
        <small>
          {title && `Save ${save.version}, `}
          {makerOf(save)}, {longDay(timeOf(save))}, {clock(timeOf(save))}
        </small>
      </div>
      {failed && <Unread why={failed} again={again} />}
      {!answer && !failed && (slow ? <Ghosts /> : <div class="scroll" />)}
      {answer?.length === 0 && <Empty title="No file of yours changed in this save." />}
      {answer && answer.length > 0 && (
        <Rows
          label="Files of this save"
          items={answer}
          height={46}
          shown={answer.findIndex(({ path }) => path === file.value)}
        >
          {change => {
            // Either side can be missing. The picture takes the later one, then the earlier one,
            // and at last the bare path.
            const { earlier, later } = versionsOf(change, save)
            const what = whatOf(change.change) ?? ''
            return (
              <FileRow
                key={change.path}
                path={change.path}
                thumb={later ?? earlier ?? { path: change.path }}
                about={formerly(change.path, change.from)}
                what={what}
                isDoor={door === change.path}
              />
            )
          }}
        </Rows>
      )}
      {!isHere && (
        <div class="save">
          <Refusal of={bringAllBack} />
          <button
            type="button"
            title={`The whole project, as it was in save ${save.version}`}
            onClick={() => bringAllBack(save)}
            disabled={bringAllBack.busy.value}
          >
            <Icon name="bring back" />
            {bringAllBack.busy.value ? 'Bringing it back' : 'Bring all of it back'}
          </button>
        </div>
      )}
    </section>
  )
}
