import { useEffect, useMemo } from 'preact/hooks'
import { type Save, velloran } from '../bridge.ts'
import { formerly } from '../paths.ts'
import { action } from '../state/action.ts'
import { useAnswer } from '../state/answer.ts'
import { refreshChanges } from '../state/changes.ts'
import { doorTo, order } from '../state/order.ts'
import { file, project } from '../state/place.ts'
import { filesOf, versionsOf } from '../state/sides.ts'
import { refreshTime, timeOf, titleOf, toNow } from '../state/time.ts'
import { tell } from '../state/told.ts'
import { clock, count, longDay, nameIn } from '../words.ts'
import { FileRow, whatOf } from './file-row.tsx'
import { Icon } from './icon.tsx'
import { Empty, Ghosts, Refusal, Unread } from './note.tsx'
import { Rows } from './rows.tsx'

/** The files that one save changed. */
export function SaveList({ save }: { save: Save }) {
  const { answer, failed, slow, again } = useAnswer(() => filesOf(save), [save.signature])
  const paths = useMemo(() => (answer ?? []).map(({ path }) => path), [answer])
  useEffect(() => {
    order.value = paths
  }, [paths])
  const door = useMemo(() => doorTo(paths), [paths, file.value])
  const title = titleOf(save)
  return (
    <section class="list" aria-label={`Save ${save.version}`}>
      <div class="head tall">
        <h2 title={save.message}>{title || `Save ${save.version}`}</h2>
        <small>
          {title && `Save ${save.version}, `}
          {nameIn(save.author)}, {longDay(timeOf(save))}, {clock(timeOf(save))}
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
      <div class="save">
        <Refusal of={bringAllBack} />
        <button type="button" onClick={() => bringAllBack(save)} disabled={bringAllBack.busy.value}>
          <Icon name="bring back" />
          {bringAllBack.busy.value ? 'Bringing it back' : 'Bring all of it back'}
        </button>
      </div>
    </section>
  )
}

const bringAllBack = action(async (save: Save) => {
  // What is not saved yet would stay as it is, and be in no save.
  const words = `What was here before save ${save.version} came back`
  const { saved } = await velloran.vaultSaveNow(project.peek()!, words, { all: true, yes: true })
  if (!saved.ok) return saved
  const answer = await velloran.vaultRestoreAsSave(project.peek()!, save.signature)
  if (answer.ok) {
    tell(`Everything is as it was in save ${save.version}: ${count(answer.files.length, 'file')} changed.`)
    toNow()
    await Promise.all([refreshChanges(), refreshTime()])
  }
  return answer
})
