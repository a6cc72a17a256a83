/*
 * Draws the list of unsaved changes and of files in two versions, with checkboxes for the next
 * save and the form that makes it. The state signals are turned into one flat array of rows by
 * rowsOf, which Rows draws through ListRow. The paths of those rows are also written to order, so
 * that it follows what the list shows. Which folders are unfolded is held in a signal of the
 * module and so outlasts the list itself. A checkbox reads leftOut and calls tick, while the form
 * counts what is in ticked.
 */
import { signal } from '@preact/signals'
import { useEffect, useMemo } from 'preact/hooks'
import type { ChangedFile, Clash } from '../bridge.ts'
import { keyName } from '../keys.ts'
import { folderOf } from '../paths.ts'
import { changed, clashes, leftOut, refreshChanges, tick, ticked, unknown } from '../state/changes.ts'
import { peopleIn } from '../state/clash.ts'
import { toGet } from '../state/holdings.ts'
import { order } from '../state/order.ts'
import { choose, file } from '../state/place.ts'
import { current, refreshProjects } from '../state/projects.ts'
import { message, save } from '../state/saving.ts'
import { get, send } from '../state/sending.ts'
import { newest, timeOf } from '../state/time.ts'
import { count, sentence, when } from '../words.ts'
import { CloudNote } from './cloud-note.tsx'
import { FileRow, whatOf } from './file-row.tsx'
import { Icon } from './icon.tsx'
import { NoFiles } from './no-files.tsx'
import { Empty, Ghosts, Note, Refusal, Unread } from './note.tsx'
import { Rows } from './rows.tsx'
import { Told } from './told.tsx'

type Row =
  | { part: string }
  | { clash: Clash }
  | { file: ChangedFile }
  /** Very many files of a folder with the same change. */
  | { folder: string; files: ChangedFile[]; isOpen: boolean }

/** From how many equal changes on a folder is one row. */
const MANY = 100

/** The folders whose many equal changes are listed one by one. */
const open = signal<ReadonlySet<string>>(new Set())

/** What is not saved yet, and the files in two versions. */
export function NowList() {
  const rows = useMemo(
    () => rowsOf(clashes.value, changed.value ?? [], open.value),
    [clashes.value, changed.value, open.value],
  )
  const paths = useMemo(
    () => rows.flatMap(row => ('clash' in row ? row.clash.path : 'file' in row ? row.file.rel : [])),
    [rows],
  )
  // Written after drawing, and again only when the rows have changed, since rows and paths are
  // both memoized. The files of a folded folder have no row of their own, so they are missing from
  // order until it is opened.
  useEffect(() => {
    order.value = paths
  }, [paths])

  // Undefined while the changes are not read yet, 0 when there are none. Only a number above that
  // brings the save form.
  const many = changed.value?.length
  const onlyClashes = clashes.value.length > 0 && !many
  const turn = (folder: string) => {
    // A copy, because a signal tells its readers when it is given another value, not when the set
    // in it is altered. For a folder that was not open, delete answers false, and the folder is
    // added.
    const next = new Set(open.value)
    if (!next.delete(folder)) next.add(folder)
    open.value = next
  }
  return (
    <section class="list" aria-label="Changes">
      <div class="head">
        <h2 class="grow">{onlyClashes ? 'In two versions' : 'Not saved yet'}</h2>
        <small>{many === undefined ? '' : count(onlyClashes ? clashes.value.length : many, 'file')}</small>
      </div>
      {!unknown.value && <CloudNote />}
      <Told />
      <Refusal of={get} />
      <Refusal of={send} />
      {unknown.value ? <Unread why={trouble() ?? unknown.value} again={lookAgain} /> : <Trouble />}
      {many === undefined && !unknown.value && (current.value?.status === 'importing' ? <Importing /> : <Ghosts />)}
      {many === 0 && rows.length === 0 && (toGet.value ? <NoFiles /> : <AllSaved />)}
      {rows.length > 0 && (
        <Rows
          label="Changed files"
          items={rows}
          height={46}
          shown={rows.findIndex(row => pathIn(row) === file.value && file.value !== undefined)}
        >
          {row => <ListRow key={keyOf(row)} row={row} door={file.value ?? paths[0]} turn={turn} />}
        </Rows>
      )}
      {!!many && <SaveForm />}
    </section>
  )
}

/** Why the project can't be saved, as Velloran found when it last tried by itself. */
const trouble = () => (current.value?.status === 'error' ? current.value.detail : undefined)

/**
 * Says nothing while a save stands refused, since SaveForm has its own note for that and two
 * warnings would compete.
 */
function Trouble() {
  const why = trouble()
  if (!why || save.refused.value) return null
  return (
    <Note icon="warning" bad>
      <span>{sentence(why)}</span>
    </Note>
  )
}

/**
 * One after the other, because the reason on show may come from the project or from the changes.
 * If the first call rejects, the second is not made.
 */
async function lookAgain(): Promise<void> {
  await refreshProjects()
  await refreshChanges()
}

/**
 * Names a group by folder and change with a line break between. FolderRow splits the key there
 * again, and showGone builds it to open a folder, so all of them must keep to this form.
 */
const groupOf = ({ rel, change }: ChangedFile) => `${folderOf(rel)}\n${change}`

/**
 * Clashes come first, then the large folders, then the rest file by file. A Map keeps the order in
 * which its keys came, so a/1, b/1, a/2 with the same change become a/1, a/2, b/1.
 */
function rowsOf(inTwo: Clash[], files: ChangedFile[], open: ReadonlySet<string>): Row[] {
  const groups = new Map<string, ChangedFile[]>()
  for (const file of files) {
    const key = groupOf(file)
    const some = groups.get(key)
    if (some) some.push(file)
    else groups.set(key, [file])
  }
  // 100 equal changes still make 100 rows; 101 become one.
  const large = new Map([...groups].filter(([, some]) => some.length > MANY))
  const rows: Row[] = inTwo.map(clash => ({ clash }))
  // Without clashes the head of the list says this already, and without files there would be
  // nothing below it.
  if (rows.length > 0 && files.length > 0) rows.push({ part: 'Not saved yet' })
  for (const [key, some] of large) {
    const isOpen = open.has(key)
    // An open folder keeps its own row, which is needed to fold it again: 150 files then make 151
    // rows.
    rows.push({ folder: key, files: some, isOpen }, ...(isOpen ? some.map(file => ({ file })) : []))
  }
  for (const [key, some] of groups) if (!large.has(key)) rows.push(...some.map(file => ({ file })))
  return rows
}

/**
 * Undefined for a heading or a folder. NowList therefore checks that a file is chosen at all, or
 * else the first such row would match and be scrolled to.
 */
const pathIn = (row: Row) => ('clash' in row ? row.clash.path : 'file' in row ? row.file.rel : undefined)
const keyOf = (row: Row) => ('folder' in row ? row.folder : 'part' in row ? row.part : pathIn(row))

function ListRow({ row, door, turn }: { row: Row; door: string | undefined; turn(folder: string): void }) {
  if ('part' in row) return <li class="file part">{row.part}</li>
  if ('folder' in row) return <FolderRow {...row} turn={turn} />
  if ('clash' in row) {
    const { path } = row.clash
    const who = peopleIn(row.clash)
    return <FileRow path={path} thumb={{ path }} about={who} what="two versions" isDoor={door === path} />
  }
  const { rel, change } = row.file
  const isDoor = door === rel
  // A deleted file is no longer in the folder, so its picture is asked from the newest save, where
  // there is one.
  const thumb = change === 'D' ? { path: rel, ...(newest.value && { save: newest.value.signature }) } : { path: rel }
  return (
    <FileRow path={rel} thumb={thumb} stamp={changed.value} what={whatOf(change) ?? ''} isDoor={isDoor}>
      <Tick label={`Save ${rel}`} paths={[rel]} isDoor={isDoor} />
    </FileRow>
  )
}

function FolderRow({ folder, files, isOpen, turn }: Extract<Row, { folder: string }> & { turn(folder: string): void }) {
  const [name = '', change] = folder.split('\n')
  const all = { A: 'new', M: 'changed', D: 'gone' }[change ?? ''] ?? 'changed'
  return (
    <li class="file">
      <Tick label={`Save ${name}`} paths={files.map(({ rel }) => rel)} isDoor />
      <Icon name={isOpen ? 'open folder' : 'folder'} />
      <button type="button" class="name" aria-expanded={isOpen} onClick={() => turn(folder)}>
        <b class="cut">{name || 'The project’s own folder'}</b>
        <small class="cut">
          {count(files.length, 'file')}, all {all}
        </small>
      </button>
      <Icon name={isOpen ? 'down' : 'later'} />
    </li>
  )
}

function Tick({ label, paths, isDoor }: { label: string; paths: string[]; isDoor: boolean }) {
  // With 3 paths of which 1 is left out, the box is unchecked but half set. A click on it then
  // reports checked, and all 3 are ticked.
  const out = paths.filter(path => leftOut.value.has(path)).length
  return (
    <input
      type="checkbox"
      aria-label={label}
      tabIndex={isDoor ? 0 : -1}
      checked={out === 0}
      ref={box => {
        // HTML has no attribute for this, only the property. The function is a new one at each
        // drawing, so Preact calls it again and the mark keeps up with leftOut; in between it is
        // called with null.
        if (box) box.indeterminate = out > 0 && out < paths.length
      }}
      onChange={event => tick(paths, event.currentTarget.checked)}
    />
  )
}

function Importing() {
  return (
    <Empty title="Taking in its files.">
      <p role="status">This is the first save. You can go on working in the folder.</p>
    </Empty>
  )
}

function AllSaved() {
  const last = newest.value
  return (
    <Empty title="Everything is saved.">
      {last && (
        <p>
          Save {last.version}, {when(timeOf(last))}. Step back with ← to see what it changed.
        </p>
      )}
    </Empty>
  )
}

function SaveForm() {
  const many = ticked.value.length
  const refused = save.refused.value
  return (
    <form
      class="save"
      onSubmit={event => {
        // Otherwise the browser would send the form and load the page anew. Enter in the text
        // field comes through here, too, but not while the button is disabled.
        event.preventDefault()
        // Without an argument: save(true) is left to the button that names the deletion, which
        // appears only after a refusal with the code mass_delete.
        void save()
      }}
    >
      <Refusal of={save}>
        {refused?.code === 'mass_delete' && (
          <>
            <button type="button" onClick={showGone}>
              Show them
            </button>
            <button type="button" onClick={() => save(true)}>
              Save, and delete them
            </button>
          </>
        )}
      </Refusal>
      <input
        type="text"
        placeholder="What did you change? (optional)"
        aria-label="What did you change?"
        value={message.value}
        onInput={event => (message.value = event.currentTarget.value)}
      />
      <button type="submit" class="main" disabled={many === 0 || save.busy.value} aria-busy={save.busy.value}>
        {save.busy.value ? (
          'Saving'
        ) : (
          <>
            Save {count(many, 'file')} <kbd>{keyName('S')}</kbd>
          </>
        )}
      </button>
    </form>
  )
}

function showGone(): void {
  const gone = changed.value?.find(({ change }) => change === 'D')
  // Comes before the choice, so that a file from a folded folder has a row to be shown at. For a
  // group of 100 or fewer the key changes no rows.
  if (gone) open.value = new Set([...open.value, groupOf(gone)])
  if (gone) choose(gone.rel)
}
