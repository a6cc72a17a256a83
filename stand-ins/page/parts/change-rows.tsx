/*
 * Turns the changes of a project into the rows of a list and draws them. `byFolder` gathers equal
 * changes, `rowsOf` puts all kinds of rows in order, and `ListRow` picks the drawing by the key
 * that a row has. `orderOf` takes the same rows and gives the paths for the arrow keys, so both
 * follow one order. Which large groups are unfolded is kept in `open`: `rowsOf` reads it, and
 * `turn` and `showGone` replace it.
 */
import { signal } from '@preact/signals'
import type { ChangedFile, Clash } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { Icon } from '../icons/icon.tsx'
import { folderOf, formerly } from '../paths.ts'
import { bringFolderBack } from '../state/bring-back.ts'
import { type Change, changed, type InNoSave, leftOut, mergeWaits, tick, versionsOf } from '../state/changes.ts'
import { choicesOf, peopleIn, versionsTold } from '../state/clash.ts'
import { choose } from '../state/place.ts'
import { newest } from '../state/time-line.ts'
import { apart } from './apart.tsx'
import { IN_NO_SAVE, whyInNone } from './cannot-save.tsx'
import { FileRow, whatOf } from './file-row.tsx'
import { whoElseIsOn } from './talk-panel.tsx'

/**
 * The kinds have no common tag: each is known by a key that no other has. A new kind needs a
 * branch in `pathIn` and in `ListRow`, which takes whatever is left for a `file`.
 */
type Row =
  | { part: string }
  | { clash: Clash }
  | { file: ChangedFile }
  /** A saved file that differs from the main line. */
  | { apart: Change }
  | { unsavable: InNoSave }
  /** Very many files of a folder with the same change. */
  | { group: Group; isOpen: boolean }

/** The folders whose many equal changes are listed one by one. */
export const open = signal<ReadonlySet<string>>(new Set())

/**
 * The change belongs to the key because one folder can have several groups, such as “old” with
 * files gone and files changed.
 */
const keyOfGroup = ({ folder, change }: Group) => `${folder}\n${change}`

/** The files in two versions, and the changed ones; very many of a folder come as one row. Then what is saved, and apart. */
export function rowsOf(
  inTwo: Clash[],
  files: ChangedFile[],
  unsavable: InNoSave[],
  differing: Change[],
  inPlace: (files: ChangedFile[]) => ChangedFile[],
): Row[] {
  const groups = byFolder(files)
  const rows: Row[] = inTwo.map(clash => ({ clash }))
  // A heading is added only below other rows, so a list of one kind goes without.
  if (rows.length > 0 && files.length > 0) rows.push({ part: 'Not saved yet' })
  // Files of a large group are kept out of the single rows, whether the group is open or closed.
  const folded = new Set<ChangedFile>()
  for (const group of groups.filter(({ isLarge }) => isLarge)) {
    for (const file of group.files) folded.add(file)
    const isOpen = open.value.has(keyOfGroup(group))
    rows.push({ group, isOpen }, ...(isOpen ? group.files.map(file => ({ file })) : []))
  }
  rows.push(...inPlace(files.filter(file => !folded.has(file))).map(file => ({ file })))
  if (rows.length > 0 && unsavable.length > 0) rows.push({ part: IN_NO_SAVE })
  rows.push(...unsavable.map(one => ({ unsavable: one })))
  // A path that waits to be saved, or is in two versions, already has its row above and isn’t
  // listed again as differing.
  const waiting = new Set([...files.map(({ rel }) => rel), ...inTwo.map(({ path }) => path)])
  const saved = differing.filter(({ path }) => !waiting.has(path))
  if (rows.length > 0 && saved.length > 0) rows.push({ part: 'Differs from the main line' })
  rows.push(...saved.map(apart => ({ apart })))
  return rows
}

type Group = { folder: string; change: string; files: ChangedFile[]; isLarge: boolean }

/** More equal changes than this are one row. Of files that are gone there is less to see. */
const MOST = 100
const MOST_GONE = 20

/** Files with the same change by their folder; very many by the one that holds all of them, with the folders in it. */
export function byFolder(files: readonly ChangedFile[]): Group[] {
  // Counting is a pass of its own, because a file’s group depends on the totals of the folders
  // around it. “a/b/c.txt” adds one to “a” and one to “a/b”, under its kind of change.
  const counts = new Map<string, number>()
  const countIn = (folder: string, change: string) => counts.get(`${folder}\n${change}`) ?? 0
  for (const { rel, change } of files) {
    for (const folder of foldersAround(rel)) counts.set(`${folder}\n${change}`, countIn(folder, change) + 1)
  }
  const groups = new Map<string, Group>()
  for (const file of files) {
    const { rel, change } = file
    const most = change === 'D' ? MOST_GONE : MOST
    const around = foldersAround(rel)
    // Folders come outermost first, and their counts can only fall on the way in. This takes the
    // first count above the limit, and `findLast` then goes as deep as the count stays the same.
    // With 120 files, all in “photos/2027/raw”, that is “raw”. With 15 gone from “old/may” and 15
    // from “old/june” it is “old”, as 30 passes the limit and 15 is another count. Where no count
    // passes, the file stays with its own folder.
    const many = around.map(folder => countIn(folder, change)).find(sum => sum > most)
    const folder = around.findLast(one => countIn(one, change) === many) ?? folderOf(rel)
    const group = groups.get(`${folder}\n${change}`) ?? { folder, change, files: [], isLarge: false }
    group.files.push(file)
    // Exactly at the limit is not large yet. Files at the top of the project have no folder that
    // was counted, so for them this line alone decides.
    group.isLarge = group.files.length > most
    groups.set(`${folder}\n${change}`, group)
  }
  return [...groups.values()]
}

/** "a" and "a/b" of "a/b/c.txt" */
function foldersAround(path: string): string[] {
  // A file at the top gives an empty list.
  const names = path.split('/').slice(0, -1)
  return names.map((_, at) => names.slice(0, at + 1).join('/'))
}

export function pathIn(row: Row): string | undefined {
  if ('unsavable' in row) return row.unsavable.path
  if ('clash' in row) return row.clash.path
  if ('apart' in row) return row.apart.path
  return 'file' in row ? row.file.rel : undefined
}

/** The files through which Up and Down go: those of the list, or of the folded folder that has the chosen one or is all there is. */
export function orderOf(rows: Row[], chosen: string | undefined): string[] {
  const paths = rows.flatMap(row => pathIn(row) ?? [])
  // Only closed groups: the files of an open one are rows already and come with `paths`.
  const folded = rows.flatMap(row => ('group' in row && !row.isOpen ? [row.group.files.map(({ rel }) => rel)] : []))
  return folded.find(inside => paths.length === 0 || (chosen !== undefined && inside.includes(chosen))) ?? paths
}

export const keyOf = (row: Row): string | undefined =>
  'group' in row ? keyOfGroup(row.group) : 'part' in row ? row.part : pathIn(row)

export function ListRow({ row, door }: { row: Row; door: string | undefined }) {
  if ('part' in row) return <li class="file part">{row.part}</li>
  if ('group' in row) return <FolderRow {...row} />
  if ('clash' in row) {
    const { path, versions } = row.clash
    // Two are what the head of the list says.
    const what = versions.length > 1 ? versionsTold([row.clash]) : ''
    const who = peopleIn(choicesOf(row.clash))
    return <FileRow path={path} thumb={{ path }} stamp={row.clash} about={who} what={what} isDoor={door === path} />
  }
  if ('unsavable' in row) {
    const { path } = row.unsavable
    return <FileRow path={path} thumb={{ path }} about={whyInNone(row.unsavable)} isDoor={door === path} />
  }
  if ('apart' in row) return <ApartRow change={row.apart} isDoor={door === row.apart.path} />
  const { rel, change, from, runs } = row.file
  const isDoor = door === rel
  // A file that is gone can’t be shown from the folder, so its picture is asked for from the
  // newest save, if there is one.
  const thumb = change === 'D' ? { path: rel, ...(newest.value && { save: newest.value.signature }) } : { path: rel }
  return (
    <FileRow
      path={rel}
      thumb={thumb}
      stamp={changed.value}
      about={whoElseIsOn(rel) ?? formerly(rel, from)}
      what={whatOf(change) ?? runsTold(runs)}
      isDoor={isDoor}
    >
      {!mergeWaits.value && <Tick label={`Save ${rel}`} paths={[rel]} isDoor={isDoor} />}
    </FileRow>
  )
}

function ApartRow({ change, isDoor }: { change: Change; isDoor: boolean }) {
  // `apart` is the imported signal here, not the key of the row.
  const { earlier, later } = versionsOf(change, undefined, apart.value?.main.signature)
  const { path, from } = change
  return (
    <FileRow
      path={path}
      thumb={later ?? earlier ?? { path }}
      stamp={changed.value}
      about={formerly(path, from)}
      what={whatOf(change.change) ?? ''}
      isDoor={isDoor}
    />
  )
}

function turn(key: string): void {
  // A new set, since a signal tells its readers only when its value is replaced. `delete` returns
  // false if the key wasn’t there, and just then it is added.
  const next = new Set(open.value)
  if (!next.delete(key)) next.add(key)
  open.value = next
}

function FolderRow({ group, isOpen }: Extract<Row, { group: Group }>) {
  const { folder, change, files } = group
  // One tick stands for all of these, also while the group is folded.
  const paths = files.map(({ rel }) => rel)
  return (
    <li class="file">
      <Tick label={`Save ${folder}`} paths={paths} isDoor />
      <Icon name={isOpen ? 'open folder' : 'folder'} />
      <button type="button" class="name" aria-expanded={isOpen} onClick={() => turn(keyOfGroup(group))}>
        <b class="cut">{folder || 'The project’s own folder'}</b>
        <small class="cut">
          {count(files.length, 'file')}, all {whatOfAll(group)}
        </small>
      </button>
      {change === 'D' && (
        <button
          type="button"
          class="bare"
          aria-label={`Bring ${folder} back`}
          title="Bring it back"
          disabled={bringFolderBack.busy.value}
          aria-busy={bringFolderBack.busy.value}
          onClick={() => bringFolderBack(folder, paths)}
        >
          <Icon name="bring back" />
        </button>
      )}
      <Icon name={isOpen ? 'down' : 'later'} />
    </li>
  )
}

/**
 * The order counts: files that were moved and can’t be run any more are told as moved. `every` is
 * true of an empty list, but `byFolder` makes no group without a file.
 */
export function whatOfAll({ change, files }: Pick<Group, 'change' | 'files'>): string {
  if (files.every(({ from }) => from)) return 'moved or renamed'
  if (files.every(({ runs }) => runs === false)) return runsTold(false)
  return whatOf(change) ?? 'changed'
}

/** Files that were unzipped, or came from another drive, often can't be run any more, and the next save says so to everybody. */
const runsTold = (runs: boolean | undefined) =>
  runs === undefined ? '' : runs ? 'can be run now' : 'can’t be run any more'

function Tick({ label, paths, isDoor }: { label: string; paths: string[]; isDoor: boolean }) {
  // With one of three paths left out, the box is unchecked and shows the state in between; a click
  // then checks it, and `tick` gets all three.
  const out = paths.filter(path => leftOut.value.has(path)).length
  return (
    <input
      type="checkbox"
      aria-label={label}
      tabIndex={isDoor ? 0 : -1}
      checked={out === 0}
      ref={box => {
        // The state in between has no HTML attribute, so it is set on the element. The function is
        // new with each drawing and therefore runs again when the count changes.
        if (box) box.indeterminate = out > 0 && out < paths.length
      }}
      onChange={event => tick(paths, event.currentTarget.checked)}
    />
  )
}

/** Shows the files that are gone. */
export function showGone(): void {
  const gone = byFolder(changed.value ?? []).filter(({ change }) => change === 'D')
  // Unfolded before a file is chosen, so that the chosen one has a row. Keys of small groups do
  // nothing here, as `rowsOf` looks up large ones only.
  open.value = new Set([...open.value, ...gone.map(keyOfGroup)])
  // A large group goes first, as its row stands above the single files. If nothing is gone, the
  // choice stays as it was.
  const first = gone.find(({ isLarge }) => isLarge) ?? gone[0]
  if (first) choose(first.files[0]!.rel)
}
