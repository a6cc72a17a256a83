/*
 * Searches files, lines of text and saves for one wording, and opens whatever is clicked. The
 * wording, the place and the kind are shared values; changing one of them starts find again, and
 * its answer is split into pictures, other files, lines and saves. Hits on files and lines go
 * through show, which picks a project screen or the system's folder, while saves go through
 * showSave. The note about folder access runs beside this with its own value, which only choose
 * writes.
 */
import { signal } from '@preact/signals'
import type { ComponentChildren, JSX } from 'preact'
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks'
import { type Found, velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { day } from '../dates.ts'
import { isPicture } from '../file-kinds.ts'
import { Icon, type IconName } from '../icons/icon.tsx'
import { useAnswer } from '../parts/loading.tsx'
import { Empty, Note, Refusal, Unread } from '../parts/notes.tsx'
import { Pick } from '../parts/pick.tsx'
import { Thumbnail } from '../parts/thumbnail.tsx'
import { BackButton, Bar } from '../parts/top-bar.tsx'
import { folderOf, insideOf, nameOf } from '../paths.ts'
import { makerOf } from '../people-names.ts'
import { titleOf } from '../reword-saves.ts'
import { action } from '../state/button-action.ts'
import { opening, showInFolder } from '../state/open-in-program.ts'
import { openProject } from '../state/open-project.ts'
import { go, leave, project } from '../state/place.ts'
import { current, projects } from '../state/projects.ts'
import { type FoundSave, find, KINDS, SHOWN, text, what, where } from '../state/search.ts'
import { timeOf, toSave } from '../state/time-line.ts'

/** Files by their name, tag and content, and saves by what they say. */
export function Search() {
  const field = useRef<HTMLInputElement>(null)
  // The wording outlasts this screen, so the field may open with the last search in it. Selecting
  // it lets the first letter typed replace it.
  useLayoutEffect(() => field.current?.select(), [])
  // Only the wording for the search is trimmed; the field keeps its spaces, or one typed between
  // two words would vanish at once. Going from 'red' to 'red ' leaves this value the same.
  const wanted = text.value.trim()
  const { answer, failed, slow, again } = useAnswer(() => find(wanted), [wanted, where.value, what.value])
  // The choice 'here' exists only while a project is open. Its label falls back to the folder's
  // name when the project has no entry to take a name from.
  const places = [
    ...(project.value ? [{ way: 'here', label: current.value?.name ?? nameOf(project.value) }] : []),
    { way: 'all', label: 'All projects' },
    { way: 'computer', label: 'This computer' },
  ]
  // Before the first answer all three lists are empty, so the sections below draw nothing and need
  // no checks of their own.
  const { files = [], lines = [], saves = [] } = answer ?? {}
  const pictures = files.filter(({ path }) => isPicture(path))
  const others = files.filter(({ path }) => !isPicture(path))
  // An answer is required besides the zero sum, so a search that has brought none is not told as
  // having found nothing. An empty wording and a search still running are left out for the same
  // reason.
  const isNothing = !slow && wanted !== '' && answer && files.length + saves.length + lines.length === 0
  return (
    <>
      <Bar>
        <BackButton />
        <h1 class="hide">Search</h1>
        <input
          type="search"
          ref={field}
          class="wanted"
          placeholder="A name, a tag or a save"
          aria-label="Search"
          value={text.value}
          onInput={event => (text.value = event.currentTarget.value)}
          onKeyDown={event => {
            // Pictures are drawn above the other files, so this is the topmost file on the screen.
            // Lines and saves are not opened by Enter.
            const first = pictures[0] ?? others[0]
            // While an input method is composing, Enter confirms the characters and must not open
            // a file.
            if (event.key === 'Enter' && !event.isComposing && first) show(first)
          }}
        />
        <div class="gap" />
      </Bar>
      <main class="page">
        <div class="in">
          <div class="row picks">
            <Pick name="Where" of={places} chosen={where.value} choose={way => (where.value = way)} />
            <Pick name="What" of={KINDS} chosen={what.value} choose={way => (what.value = way)} />
            <span class="grow" />
            <small role="status">
              {slow
                ? 'Looking'
                : wanted && answer
                  ? `${count(files.length, 'file')}, ${count(saves.length, 'save')}`
                  : ''}
            </small>
          </div>
          <SearchAccess />
          {failed && <Unread why={failed} again={again} />}
          {isNothing && (
            <Empty title={`Nothing here is called “${wanted}”.`}>{where.value !== 'computer' && <Wider />}</Empty>
          )}
          {pictures.length > 0 && (
            <ul class="tiles found" aria-label="Pictures">
              {pictures.slice(0, SHOWN).map(row => (
                <li key={row.path} data-place={row.path}>
                  <button type="button" class="card" title={row.path} onClick={() => show(row)}>
                    <span class={row.isFar ? 'shot far' : 'shot'}>
                      {row.isFar ? <Icon name="cloud" /> : <Thumbnail of={row.path} size="card" />}
                    </span>
                    <b class="cut">
                      <Marked text={nameOf(row.path)} />
                    </b>
                    <small class="cut">{whereIs(row)}</small>
                  </button>
                </li>
              ))}
            </ul>
          )}
          <Lines title="Files">
            {others.slice(0, SHOWN).map(row => (
              <Line
                key={row.path}
                icon={row.isFar ? 'cloud' : row.isDir ? 'folder' : 'text'}
                name={<Marked text={nameOf(row.path)} />}
                about={whereIs(row)}
                path={row.path}
                time={row.modified && row.modified * 1000}
                open={() => show(row)}
              />
            ))}
          </Lines>
          <Lines title="In their text">
            {lines.slice(0, SHOWN).map(({ path, line }) => (
              <Line
                key={path}
                icon="text"
                name={nameOf(path)}
                about={whereIs({ path })}
                path={path}
                open={() => show({ path })}
              >
                <span class="soft cut">
                  <Marked text={line} />
                </span>
              </Line>
            ))}
          </Lines>
          <Lines title="Saves">
            {saves.slice(0, SHOWN).map(save => (
              <Line
                key={`${save.root} ${save.signature}`}
                icon="save"
                name={<Marked text={titleOf(save) || save.message} />}
                about={`${nameOfProject(save.root)}, save ${save.version}, ${makerOf(save)}`}
                time={timeOf(save)}
                open={() => showSave(save)}
              />
            ))}
          </Lines>
        </div>
      </main>
    </>
  )
}

/** Nothing at all where nothing was found. */
function Lines({ title, children }: { title: string; children: JSX.Element[] }) {
  // Callers pass a single mapped array, whose length is the number of rows. A lone element written
  // as the child would have no length and slip past this check.
  if (children.length === 0) return null
  return (
    <section>
      <h2>{title}</h2>
      <ul class="lines">{children}</ul>
    </section>
  )
}

/**
 * A path is given for files and lines, where it becomes the tooltip and the place mark; saves have
 * none. Without a time no date is drawn. File times are multiplied by 1000 by the caller before
 * they arrive here.
 */
type LineProps = {
  icon: IconName
  name: ComponentChildren
  about: string
  path?: string
  time?: number | undefined
  open(): void
  children?: ComponentChildren
}

function Line({ icon, name, about, path, time, open, children }: LineProps) {
  return (
    <li data-place={path}>
      <Icon name={icon} />
      <button type="button" class="name" title={path} onClick={open}>
        <b>{name}</b> <small class="about">{about}</small>
        {children}
      </button>
      {time !== undefined && <small>{day(time)}</small>}
    </li>
  )
}

/**
 * Setting the place is enough to search again, because it is among the inputs of the search above.
 * The button is offered only while the place is not already 'computer'.
 */
function Wider() {
  return (
    <button type="button" onClick={() => (where.value = 'computer')}>
      Look everywhere
    </button>
  )
}

const nameOfProject = (root: string) => projects.value?.projects.find(({ path }) => path === root)?.name
/**
 * The test is against undefined and not for truth, so an empty inside path still counts as
 * belonging to the project. If several projects match, the first in the list wins.
 */
const projectOf = (path: string) => projects.value?.projects.find(one => insideOf(one.path, path) !== undefined)

/**
 * The order matters: a file that is not here says so first, and one whose folder is being opened
 * shows that in place of its location. With a project Site at /work/site, the file
 * /work/site/img/a.png reads 'Site, img', and one directly in the project reads 'Site'. Files
 * outside the projects show their folder.
 */
function whereIs({ path, isFar }: Pick<Found, 'path' | 'isFar'>): string {
  if (isFar) return 'not on this computer'
  if (opening.value === path) return 'Opening its folder'
  const owner = projectOf(path)
  if (!owner) return folderOf(path)
  const folder = folderOf(insideOf(owner.path, path)!)
  return folder === '' ? owner.name : `${owner.name}, ${folder}`
}

/**
 * Only the path is required, since hits in text carry nothing else; they count as ordinary files
 * that are here and lead to the changes. A path outside the projects is shown in its folder
 * instead.
 */
function show({ path, isDir, isFar }: Partial<Found> & Pick<Found, 'path'>): void {
  const owner = projectOf(path)
  if (owner) {
    // The owner is opened before going on, because the folder and file passed to go are relative
    // to that project. If it is already the open one, this step is left out.
    if (owner.path !== project.value) openProject(owner.path)
    // Cannot be undefined here: projectOf chose the owner by this same call.
    const inside = insideOf(owner.path, path)!
    // There, a click gets it.
    if (isFar) go('files', { folder: folderOf(inside), file: inside })
    else if (isDir) go('files', { folder: inside })
    else go('changes', { file: inside })
  } else showInFolder(path)
}

function showSave(save: FoundSave): void {
  leave()
  // A save of the open project needs only the change of screen; another one has its project opened
  // first. Moving to the save comes last in both cases, after its project has been asked for.
  if (save.root === project.value) go('changes')
  else openProject(save.root)
  toSave(save)
}

/** The text with the words marked that were looked for. */
function Marked({ text: given }: { text: string }) {
  // Letters with accents can be stored as one character or as a letter plus a mark. Bringing both
  // texts to the same form lets them match, and the positions found below refer to this normalized
  // text.
  const [whole, wanted] = [given.normalize(), text.value.normalize().trim()]
  // An empty wording would be found at position 0 and leave an empty mark, so it is treated as not
  // found. Letter case is ignored in the comparison only; the text is shown with its own.
  const start = wanted === '' ? -1 : whole.toLowerCase().indexOf(wanted.toLowerCase())
  if (start < 0) return whole
  // With 'Old Logo.png' and the wording 'logo', start is 4 and end is 8, so 'Logo' is marked.
  // Later occurrences stay plain.
  const end = start + wanted.length
  return (
    <>
      {whole.slice(0, start)}
      <mark>{whole.slice(start, end)}</mark>
      {whole.slice(end)}
    </>
  )
}

type Access = Awaited<ReturnType<typeof velloran.searchAccess>>

/**
 * Kept outside the component, so the last answer is still there when search is opened again, until
 * a new one replaces it.
 */
const access = signal<Access | undefined>()

/** Asks once what search may read on a Mac, which keeps some folders from all programs. */
function SearchAccess() {
  // This runs at each mount of the note and not at redraws. It may name choose, which is defined
  // further down, because effects run only after the whole module has been evaluated.
  useEffect(() => void choose(velloran.searchAccess), [])
  // Draws nothing before the first answer or when there is no offer. Each button stores its reply
  // in the same value, so a reply without an offer makes the note go away by itself.
  if (!access.value?.offer) return null
  return (
    <Note icon="folder">
      <span>
        <b>Desktop, Documents and Downloads</b> are left out until you allow it.
      </span>
      <button type="button" onClick={() => choose(velloran.searchAccessFullDisk)}>
        Allow everything…
      </button>
      <button type="button" onClick={() => choose(velloran.searchAccessFolders)}>
        Choose folders…
      </button>
      <button type="button" class="bare" onClick={() => choose(velloran.searchAccessDecline)}>
        Leave them out
      </button>
      <Refusal of={choose} />
    </Note>
  )
}

/**
 * The first question and the three buttons share this action, so the one Refusal in the note
 * covers them all. The value is written only after the call has succeeded; a failed one leaves the
 * former answer, and with it the note, in place.
 */
const choose = action(async (way: () => Promise<Access>) => void (access.value = await way()))
