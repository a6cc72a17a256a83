/*
 * Gathers clashes, changed files, unsavable files and those that differ on a line tried apart into
 * one list of rows, with notes, refusals and the save form around it. The signals go through
 * rowsOf into rows, the rows give the paths, and the paths are published in order and decide which
 * row is the door. An unknown list of changes and an empty one are kept apart throughout: the
 * first shows ghosts or the import, the second the latest saves or the files still in the cloud.
 */
import { useEffect, useMemo } from 'preact/hooks'
import type { ChangedFile } from '../../bridge.ts'
import { count } from '../../counts-and-sizes.ts'
import { apart, isApart, line } from '../../state/apart.ts'
import { bringFolderBack } from '../../state/bring-back.ts'
import { changed, clashes, unknown, unsavable } from '../../state/changes.ts'
import { versionsTold } from '../../state/clash.ts'
import { get, send, toGet } from '../../state/get-and-send.ts'
import { doorTo, file, order } from '../../state/place.ts'
import { current } from '../../state/projects.ts'
import { message } from '../../state/saving.ts'
import { latest } from '../../state/time-line.ts'
import { CannotSave, isInTrouble } from '../cannot-save.tsx'
import { CloudNote } from '../cloud-note.tsx'
import { JustDone } from '../just-done.tsx'
import { Rows } from '../long-list.tsx'
import { Empty, Ghosts } from '../nothing-to-list.tsx'
import { Refusal } from '../refusal.tsx'
import { SendingProgress } from '../sending-progress.tsx'
import { useSteady } from '../steady.ts'
import { IN_NO_SAVE, keyOf, ListRow, open, pathIn, rowsOf } from './change-or-clash-row.tsx'
import { LatestSaves } from './latest-saves.tsx'
import { SaveForm } from './save-form.tsx'
import { StillInCloud } from './still-in-cloud.tsx'
import { WaitingMerge } from './waiting-merge.tsx'
import { Lines, WaysToMain } from './ways-to-main-line.tsx'

const LIST = 'Changed files'

/** What is not saved yet, and the files in two versions. */
export function ChangesAndClashes() {
  const differing = apart.value?.files ?? []
  const { inPlace, round } = useSteady(LIST, ({ rel }: ChangedFile) => rel)
  // The list names apart.value and not differing, because the fallback [] is a new array at each
  // render and would build the rows anew each time. open.value and round are no arguments of
  // rowsOf, yet a change in either has to give new rows.
  const rows = useMemo(
    () => rowsOf(clashes.value, changed.value ?? [], unsavable.value, differing, inPlace),
    [clashes.value, changed.value, unsavable.value, apart.value, open.value, round],
  )
  // Rows without a path drop out here, so a place in paths can differ from the place of its row.
  // The shown row is therefore looked up in rows.
  const paths = useMemo(() => rows.flatMap(row => pathIn(row) ?? []), [rows])
  // The signal is written after the render, not during it, and once for each new paths, which the
  // memo keeps the same until the rows change.
  useEffect(() => {
    order.value = paths
  }, [paths])

  const door = useMemo(() => doorTo(paths), [paths, file.value])
  const many = changed.value?.length
  // The comparison with 0 matters: while the changes are unknown, many is undefined, and nothing
  // may be called saved yet. Rows can exist with 0 changes, from clashes, unsavable files or a
  // line apart.
  const isEmpty = many === 0 && rows.length === 0 && !isInTrouble()
  return (
    <section class="list" aria-label="Changes">
      <div class="head">
        <h2 class="grow">
          {isEmpty && !toGet.value && latest.value?.length !== 0 ? 'Everything is saved.' : headOfChanges()}
        </h2>
        <small>
          {rows.length > 0 && count(clashes.value.length || many || unsavable.value.length || differing.length, 'file')}
        </small>
      </div>
      <Lines />
      <WaitingMerge />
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
      {/* Above the list, they would push it away from under the mouse. */}
      {!isInTrouble() && <CloudNote />}
      <JustDone />
      <Refusal of={get} />
      <Refusal of={send} />
      <Refusal of={bringFolderBack} />
      <SendingProgress />
      {/* Somebody who is used to Save in its place would press what stands there. */}
      {many || (many === 0 && message.value !== '') ? <SaveForm /> : isApart.value && <WaysToMain />}
    </section>
  )
}

/**
 * The order of these cases is that of the count beside the heading, so both speak of the same
 * files. With 2 clashes and 5 changes it tells of the clashes and counts 2 files; with no clash, 3
 * changes and 1 unsavable file it says "Not saved yet" and counts 3.
 */
function headOfChanges(): string {
  if (clashes.value.length > 0) return `In ${versionsTold(clashes.value)}`
  if (changed.value?.length) return 'Not saved yet'
  if (unsavable.value.length > 0) return IN_NO_SAVE
  return isApart.value ? line.value : 'Changes'
}

function Importing() {
  return (
    <Empty title="Taking in its files.">
      <p role="status">This is the first save. You can go on working in the folder.</p>
    </Empty>
  )
}
