/*
 * Puts together the screen for what is not saved yet: a list on the left, the chosen file or an
 * overview on the stage, and the line of time below. What it shows is read from shared signals, so
 * the screen follows when changes, clashes or the chosen save do. `ChangesAndClashes` turns them
 * into rows and hands the order of these back through `order`. The headline, the count and the
 * form at the foot each choose by their own order of cases, which have to agree when one is
 * changed.
 */
import { useEffect, useMemo } from 'preact/hooks'
import type { ChangedFile } from '../bridge.ts'
import { count, size } from '../counts-and-sizes.ts'
import { apart, isApart, Lines, line, WaysToMain } from '../parts/apart.tsx'
import {
  CannotSave,
  IN_NO_SAVE,
  isInTrouble,
  OlderHistory,
  OnOlderSave,
  SwitchedOff,
  WaitingMerge,
} from '../parts/cannot-save.tsx'
import { keyOf, ListRow, open, orderOf, pathIn, rowsOf } from '../parts/change-rows.tsx'
import { ChosenFile } from '../parts/chosen-file.tsx'
import { KeepBothOfAll } from '../parts/clash.tsx'
import { amount, Bar, CloudNote, DeletedLines, HowItWent, SendingProgress } from '../parts/get-and-send.tsx'
import { Rows, useSteady } from '../parts/list.tsx'
import { Ghosts } from '../parts/loading.tsx'
import { Empty, Refusal } from '../parts/notes.tsx'
import { Overview } from '../parts/overview.tsx'
import { LatestSaves, SaveList } from '../parts/saves.tsx'
import { SaveForm } from '../parts/saving.tsx'
import { TalkPanel } from '../parts/talk-panel.tsx'
import { TimeLine } from '../parts/time-line.tsx'
import { bringFolderBack } from '../state/bring-back.ts'
import { changed, clashes, mergeWaits, older, unknown, unsavable } from '../state/changes.ts'
import { openClash, versionsTold } from '../state/clash.ts'
import { getFiles, toGet } from '../state/get-and-send.ts'
import { doorTo, file, order } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { message } from '../state/saving.ts'
import { isTalkOpen } from '../state/talk.ts'
import { latest, shown } from '../state/time-line.ts'

/** A line of time that ends in Now: on the left what changed where one stands, on the stage the chosen file. */
export function Changes() {
  // No path means that no file is chosen, and the overview takes the stage. A chosen save puts its
  // own list in place of the changes, and an open clash hides the line of time.
  const path = file.value
  return (
    <>
      <main class={path === undefined ? 'work' : 'work deep'}>
        {shown.value ? <SaveList save={shown.value} /> : <ChangesAndClashes />}
        {path === undefined ? <Overview /> : <ChosenFile path={path} />}
        {isTalkOpen.value && <TalkPanel path={path} />}
      </main>
      {!openClash.value && <TimeLine />}
    </>
  )
}

const LIST = 'Changed files'

/** What is not saved yet, and the files in two versions. */
function ChangesAndClashes() {
  // With no line apart, this is a new empty array at each rendering. That is why the rows below
  // depend on `apart.value` and not on `differing`, which would have them built again each time.
  const differing = apart.value?.files ?? []
  const { inPlace, round } = useSteady(LIST, ({ rel }: ChangedFile) => rel)
  // `open.value` and `round` are listed though the call is not given them: a change in either has
  // to build the rows anew.
  const rows = useMemo(
    () => rowsOf(clashes.value, changed.value ?? [], unsavable.value, differing, inPlace),
    [clashes.value, changed.value, unsavable.value, apart.value, open.value, round],
  )
  // Rows without a path fall out here, as `flatMap` flattens the empty array to nothing.
  const paths = useMemo(() => rows.flatMap(row => pathIn(row) ?? []), [rows])
  // `order` is shared state that the files screen writes, too. It is set after rendering, again
  // whenever the rows or the chosen file change.
  useEffect(() => {
    order.value = orderOf(rows, file.value)
  }, [rows, file.value])

  const door = useMemo(() => doorTo(paths), [paths, file.value])
  // Undefined is not the same as 0: as long as the changes are unknown, placeholders or the
  // progress of the first save stand here, and nothing may claim that the folder is unchanged.
  const many = changed.value?.length
  // No changes are not enough, since clashes, files that cannot be saved and those that differ on
  // a line apart make rows as well.
  const isEmpty = many === 0 && rows.length === 0 && !isInTrouble()
  // The count takes the first number that is not 0: with 2 clashes and 5 changes it says 2 files,
  // as the headline then speaks of the clashes. For `shown`, the check for undefined keeps a row
  // without a path from passing as the chosen one when no file is chosen. At the foot, a message
  // already typed keeps the form in place even when the last change is gone, and a waiting merge
  // leaves that place empty.
  return (
    <section class="list" aria-label="Changes">
      <div class="head">
        <h2 class="grow">
          {isEmpty && !toGet.value && !older.value && latest.value?.length !== 0
            ? 'Everything is saved.'
            : headOfChanges()}
        </h2>
        <small>
          {rows.length > 0 && count(clashes.value.length || many || unsavable.value.length || differing.length, 'file')}
        </small>
      </div>
      <Lines />
      <WaitingMerge />
      <OnOlderSave />
      <OlderHistory />
      {isInTrouble() && <CannotSave />}
      {many === undefined && !unknown.value && (current.value?.status === 'importing' ? <Importing /> : <Ghosts />)}
      {isEmpty && (toGet.value ? <StillInCloud /> : <LatestSaves />)}
      {rows.length > 0 && (
        <Rows
          label={LIST}
          items={rows}
          height={46}
          shown={rows.findIndex(row => pathIn(row) === file.value && file.value !== undefined)}
        >
          {row => <ListRow key={keyOf(row)} row={row} door={door} />}
        </Rows>
      )}
      <SwitchedOff />
      {/* Above the list, they would push it away from under the mouse. */}
      {!isInTrouble() && <CloudNote />}
      <DeletedLines />
      <HowItWent />
      <Refusal of={bringFolderBack} />
      <SendingProgress />
      <KeepBothOfAll />
      {/* Somebody who is used to Save in its place would press what stands there. */}
      {many || (many === 0 && message.value !== '')
        ? !mergeWaits.value && <SaveForm />
        : isApart.value && <WaysToMain />}
    </section>
  )
}

/**
 * The first case that holds gives the headline, so clashes come before a waiting merge, and both
 * before plain changes.
 */
function headOfChanges(): string {
  if (clashes.value.length > 0) return `In ${versionsTold(clashes.value)}`
  if (mergeWaits.value) return 'Waits for you to choose'
  if (changed.value?.length) return 'Not saved yet'
  if (unsavable.value.length > 0) return IN_NO_SAVE
  if (older.value) return 'On an earlier save'
  return isApart.value ? line.value : 'Changes'
}

function Importing() {
  // Before any progress is told, `done` is undefined and the total 0.
  const { done, total = 0 } = current.value?.soFar ?? {}
  return (
    <Empty title="Taking in its files.">
      <p role="status">This is the first save. You can go on working in the folder.</p>
      <Bar done={done} all={total} label="The first save" />
      <small>{amount(done, total)}</small>
    </Empty>
  )
}

/** In place of the list while none of the project's files is here. */
function StillInCloud() {
  // An empty weight leaves the comma off the button as well.
  const weight = size(toGet.value?.bytes ?? undefined)
  const { done, total = 0 } = current.value?.soFar ?? {}
  return (
    <Empty title="Its files are still in the cloud.">
      <Refusal of={getFiles} />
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
      {getFiles.busy.value && (
        <>
          <Bar done={done} all={total} label="On their way" />
          <small>{amount(done, total)}</small>
        </>
      )}
    </Empty>
  )
}
