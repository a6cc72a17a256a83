import { useEffect, useMemo } from 'preact/hooks'
import type { Save } from '../bridge.ts'
import { clock, longDay, when } from '../dates.ts'
import { Icon } from '../icons/icon.tsx'
import { formerly } from '../paths.ts'
import { capital, listed, makerOf } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { titleOf } from '../reword-saves.ts'
import { bringAllBack } from '../state/bring-back.ts'
import { changed, filesOf, versionsOf } from '../state/changes.ts'
import { doorTo, file, order } from '../state/place.ts'
import { incomplete, latest, newest, saveCalled, timeOf, toSave } from '../state/time-line.ts'
import { FileRow, whatOf } from './file-row.tsx'
import { HowItWent } from './get-and-send.tsx'
import { Rows } from './list.tsx'
import { Ghosts, useAnswer } from './loading.tsx'
import { Empty, Refusal, Unread } from './notes.tsx'

/** The files that one save changed. */
export function SaveList({ save }: { save: Save }) {
  const { answer, failed, slow, again } = useAnswer(() => filesOf(save), [save.signature])
  const paths = useMemo(() => (answer ?? []).map(({ path }) => path), [answer])
  useEffect(() => {
    order.value = paths
  }, [paths])
  const door = useMemo(() => doorTo(paths), [paths, file.value])
  const [title, name] = [titleOf(save), capital(saveCalled(save))]
  /** Whether all is so now. */
  const isHere = save.signature === newest.value?.signature && changed.value?.length === 0
  return (
    <section class="list" aria-label={name}>
      <div class="head tall">
        <h2 title={save.message} dir="auto">
          {title || name}
        </h2>
        <small>
          {title && `${name}, `}
          {makerOf(save)}, {longDay(timeOf(save))}, {clock(timeOf(save))}
        </small>
        {!!save.tags?.length && <small>Tagged {listed(save.tags.map(({ tag }) => tag))}</small>}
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
      <HowItWent />
      {!isHere && (
        <div class="save">
          <Refusal of={bringAllBack} />
          <button
            type="button"
            title={`The whole project, as it was in ${saveCalled(save)}`}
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

/** What was saved last and by whom, while nothing waits to be saved. */
export function LatestSaves() {
  if (latest.value?.length === 0 && incomplete.value) return <Empty title={sentence(incomplete.value)} />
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
              {titleOf(save) || capital(saveCalled(save))}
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
