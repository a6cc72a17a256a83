/*
 * Shows the picture that was just taken, or buttons for taking one, above a strip of earlier
 * pictures and colours. The shared value taken decides which: once it holds a full image, a form
 * appears that can copy it, save it elsewhere or put it into a project. The destination lives in
 * the shared target, which the folder menu writes and the form reads, so it carries over from one
 * picture to the next. The strip reads its captures from shared state and refreshes them when it
 * is mounted.
 */
import { useEffect, useRef, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { dayOrClock } from '../dates.ts'
import { Icon } from '../icons/icon.tsx'
import { ColoursInPicture } from '../parts/colours-in-picture.tsx'
import { useAnswer } from '../parts/loading.tsx'
import { Menu } from '../parts/menu.tsx'
import { Empty, Refusal } from '../parts/notes.tsx'
import { BackButton, Bar } from '../parts/top-bar.tsx'
import { nameOf } from '../paths.ts'
import {
  addressOf,
  bringBackDeleted,
  type Capture,
  captures,
  copyCaptures,
  deleteCapture,
  deleted,
  keepWithinLimit,
  refreshCaptures,
  showCapture,
  takeCopiesIn,
} from '../state/captures.ts'
import { entriesOf } from '../state/files.ts'
import { projects } from '../state/projects.ts'
import {
  copied,
  copyPicture,
  elsewhere,
  fileNameOf,
  putThere,
  saveElsewhere,
  usualName,
} from '../state/save-picture.ts'
import { type Target, taken, takePicture, target, tooMuch } from '../state/screen-picture.ts'

/** A picture of the screen, which can become a file of a project. */
export function ScreenPicture() {
  // The time of the picture serves as key for the parts below, so another picture mounts them anew
  // instead of reusing what they held for the former one.
  const picture = taken.value
  return (
    <>
      <Bar>
        <BackButton />
        <h1>{picture ? 'Just taken' : 'Pictures of the screen'}</h1>
        <div class="gap" />
      </Bar>
      <main class="work deep">
        <section class="stage" aria-label="The picture">
          <Refusal of={copyCaptures} />
          <Refusal of={takeCopiesIn} />
          <Refusal of={keepWithinLimit} />
          {picture ? (
            <>
              <ColoursInPicture key={picture.time} full={picture.full} blur={picture.blur} />
              {picture.full && <SavePicture key={picture.time} picture={picture.full} time={picture.time} />}
            </>
          ) : (
            <Empty title="Take a picture of the screen, and put it into a project.">
              <Refusal of={takePicture} />
              <div class="row">
                <button type="button" onClick={() => takePicture('part')}>
                  Part of the screen…
                </button>
                <button type="button" onClick={() => takePicture('whole')}>
                  The whole screen
                </button>
              </div>
            </Empty>
          )}
        </section>
      </main>
      <TakenBefore />
    </>
  )
}

/** Makes a picture a file of a project, or something else. */
function SavePicture({ picture, time }: { picture: string; time: number }) {
  // The usual name is only the starting value and is not computed into the field again while
  // somebody types. A new picture gets its own name because the parent's key remounts this form.
  const [name, setName] = useState(usualName(time))
  const main = useRef<HTMLButtonElement>(null)
  // The button exists only when there is a destination; without one the ref is null and nothing is
  // focused. Running once keeps the focus from jumping out of the name field at each letter.
  useEffect(() => main.current?.focus(), [])
  const all = projects.value?.projects ?? []
  // The last chosen destination wins, then the top folder of the first project. With neither, this
  // is undefined: the name field, folder menu and submit button are left out, while copying and
  // saving elsewhere still work.
  const to = target.value ?? (all[0] && { project: all[0].path, folder: '' })
  const fileName = fileNameOf(picture, name, time)
  return (
    <>
      <Refusal of={putThere} />
      <Refusal of={saveElsewhere} />
      <form
        class="row foot"
        onSubmit={event => {
          // Keeps the browser from sending the form and loading the page anew. Enter in the name
          // field arrives here as well, except while the submit button is disabled.
          event.preventDefault()
          if (to) void putThere(picture, fileName, to)
        }}
      >
        <button type="button" onClick={() => copyPicture(picture)}>
          {copied.value === picture ? 'Copied' : 'Copy'}
        </button>
        <button type="button" onClick={() => saveElsewhere(picture, fileName)}>
          {elsewhere.value === picture ? 'Saved' : 'Save elsewhere…'}
        </button>
        <span class="grow" />
        {to && (
          <>
            <input type="text" aria-label="Name" value={name} onInput={event => setName(event.currentTarget.value)} />
            <Where to={to} />
            <button type="submit" class="main" disabled={putThere.busy.value} ref={main}>
              Put it there
            </button>
          </>
        )}
      </form>
    </>
  )
}

/** The folder that it goes to: those of the project and in this one, and other projects. */
function Where({ to }: { to: Target }) {
  // Reads the top of the project and the chosen folder, not the whole tree. Deeper folders are
  // reached step by step: choosing 'img' changes the list of inputs, and the folders inside 'img'
  // are read next. For the top folder both reads are the same, and the Set below drops the
  // doubles.
  const { answer = [] } = useAnswer(
    () => Promise.all(['', to.folder].map(folder => entriesOf(to.project, folder))),
    [to.project, to.folder],
  )
  const all = projects.value?.projects ?? []
  // A destination can name a project that is not in the list; its label then comes from the path.
  const name = all.find(({ path }) => path === to.project)?.name ?? nameOf(to.project)
  // For a project named Site, 'img/icons' becomes 'Site, img, icons'. Splitting an empty folder
  // gives one empty piece, which the filter removes, so the top is just 'Site'.
  const called = (folder: string) => [name, ...folder.split('/').filter(Boolean)].join(', ')
  const inside = answer.flatMap(({ entries }) => entries).filter(({ isDir, isFar }) => isDir && !isFar)
  // The top and the chosen folder are added by hand, so they can be picked even before the entries
  // have been read. Sorting puts the empty path first and 'img' ahead of 'img/icons'.
  const folders = [...new Set(['', to.folder, ...inside.map(entry => entry.inside)])].sort()
  return (
    <Menu
      class="where"
      label={`Folder: ${called(to.folder)}`}
      items={() => [
        ...folders.map(folder => ({
          label: called(folder),
          chosen: folder === to.folder,
          // Writing the shared target redraws the form with the new destination. Picking another
          // project resets the folder to its top, since a folder path has meaning only within its
          // own project.
          act: () => void (target.value = { project: to.project, folder }),
        })),
        'rule',
        ...all
          .filter(({ path }) => path !== to.project)
          .map(({ path, name: label }) => ({ label, act: () => void (target.value = { project: path, folder: '' }) })),
      ]}
    >
      <span class="cut">{called(to.folder)}</span>
      <Icon name="down" />
    </Menu>
  )
}

/** The pictures and colours of this computer. */
function TakenBefore() {
  // A failed refresh is passed over in silence, and the strip goes on showing what captures
  // already holds. This hook has to stay above the early return, because hooks must run in the
  // same order at each render.
  useEffect(() => void refreshCaptures().catch(() => {}), [])
  // Deleted ones count too: with no captures left but two deleted, the sum is 2 and the footer
  // stays, since its menu is where they can be brought back.
  if (captures.value.length + deleted.value === 0) return null
  // Undefined when nothing is shown or the picture has no id; then no entry of the strip is marked
  // and the menu has no delete entry.
  const shown = taken.value?.id
  return (
    <footer class="time film">
      <div class="row">
        <div class="grow cut">
          <b>Taken before</b>{' '}
          <span class="soft">{tooMuch.value ? `too much: ${tooMuch.value}` : 'only on this computer'}</span>
        </div>
        <Menu
          label="More"
          class="up"
          items={() => [
            shown !== undefined && { label: 'Delete this picture', act: () => void deleteCapture(shown) },
            deleted.value > 0 && {
              label: `Bring back ${count(deleted.value, 'deleted one')}`,
              act: () => void bringBackDeleted(),
            },
            { label: 'Save copies of all of them', act: () => void copyCaptures() },
            { label: 'Take copies back in…', act: () => void takeCopiesIn() },
            tooMuch.value !== undefined && { label: 'Always delete the oldest', act: () => void keepWithinLimit() },
          ]}
        >
          <Icon name="more" />
        </Menu>
      </div>
      <ol class="strip" aria-label="Taken before, newest first">
        {captures.value.map(one => (
          <li key={one.uuid}>
            <Small of={one} isShown={one.uuid === shown} />
          </li>
        ))}
      </ol>
    </footer>
  )
}

/**
 * A colour code decides what an entry is: with one, a click copies the code and the thumb is
 * filled with that colour; without one, a click shows the capture and the label is its time.
 */
function Small({ of, isShown }: { of: Capture; isShown: boolean }) {
  const { colorHex, thumbnail, createdAt } = of
  // A capture without a thumbnail gives an empty answer without asking for an address, and no
  // image is drawn.
  const { answer: src } = useAnswer(async () => thumbnail && addressOf(thumbnail), [of.uuid])
  const act = () => (colorHex ? velloran.clipboardWriteText(colorHex) : showCapture(of))
  return (
    <button
      type="button"
      class={isShown ? 'now-at' : ''}
      aria-pressed={isShown}
      title={colorHex ? `Copy ${colorHex}` : undefined}
      onClick={act}
    >
      <span class="thumb" style={{ ...(colorHex && { background: colorHex }) }}>
        {src && <img src={src} alt="" />}
      </span>
      <span>{colorHex ?? dayOrClock(createdAt)}</span>
    </button>
  )
}
