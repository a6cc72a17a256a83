/*
 * Shows a project's folders as a tree beside tiles, or, once a file is opened, the folder's other
 * files beside it. The listing comes from three answers: the folder itself, the rest of one that
 * was cut, and what is far. They are joined into one list, filtered by the words typed, and split
 * into files and folders. Going somewhere changes the shared place through `go`, which makes the
 * screen ask anew. The tree remembers the last folder that had others in it, outside the
 * component, so that it outlives a change of screen.
 */
import { useSignal } from '@preact/signals'
import { useEffect, useMemo, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { count, size } from '../counts-and-sizes.ts'
import { day } from '../dates.ts'
import { isPlayed } from '../file-kinds.ts'
import { Icon } from '../icons/icon.tsx'
import { CannotSave } from '../parts/cannot-save.tsx'
import { ChosenFile } from '../parts/chosen-file.tsx'
import { closeFile } from '../parts/chosen-file-head.tsx'
import { FileRow } from '../parts/file-row.tsx'
import { HowItWent } from '../parts/get-and-send.tsx'
import { Filter, Rows, useSteady } from '../parts/list.tsx'
import { Ghosts, useAnswer } from '../parts/loading.tsx'
import { Menu } from '../parts/menu.tsx'
import { Empty, Refusal, Unread } from '../parts/notes.tsx'
import { TalkPanel } from '../parts/talk-panel.tsx'
import { FolderPicture, Thumbnail } from '../parts/thumbnail.tsx'
import { TimeLine } from '../parts/time-line.tsx'
import { folderOf, nameOf, onDisk } from '../paths.ts'
import { has } from '../sort-and-find-names.ts'
import { changed, clashes } from '../state/changes.ts'
import { besideTold, openClash, versionsTold } from '../state/clash.ts'
import { type Entry, entriesOf, farIn, inOneList, restOf } from '../state/files.ts'
import { getHere } from '../state/get-and-send.ts'
import { opened, openFolder, opening } from '../state/open-in-program.ts'
import { file, folder, go, isOpened, order, project } from '../state/place.ts'
import { current, isFolderGone } from '../state/projects.ts'
import { keysFor } from '../state/screen-keys.ts'
import { takeColour, takePicture } from '../state/screen-picture.ts'
import { isTalkOpen } from '../state/talk.ts'
import { newest, toNow } from '../state/time-line.ts'

/**
 * Goes to `useSteady` and to the lists of both views, the tiles and the rows beside an open file.
 */
const LIST = 'Files'

/** The project's folders as they are now, as pictures. */
export function Files() {
  const filter = useSignal('')
  const root = project.value!
  // Asked anew when the project, the folder, the changes or the newest save differ; `again` does
  // the same for the watcher and the note about a failure.
  const { answer, failed, slow, again } = useAnswer(
    () => entriesOf(root, folder.value),
    [root, folder.value, changed.value, newest.value?.signature],
  )
  // What `watchDir` returns is handed on as the effect's clean-up, which runs before another root
  // is watched and when the screen goes.
  useEffect(() => velloran.watchDir(root, again), [root])
  // For a folder that was not cut this answers with false or undefined, which is why the list
  // below takes `rest || undefined`.
  const { answer: rest } = useAnswer(async () => answer?.isCut && restOf(root, answer), [answer])
  const { answer: far } = useAnswer(() => farIn(root, folder.value), [root, answer])
  // What was deleted or renamed since the last save is in no cloud alone.
  const left = new Set(changed.value?.flatMap(({ rel, change, from }) => (change === 'D' ? rel : (from ?? []))))

  // Blanks alone count as no filter.
  const wanted = filter.value.trim()
  const { inPlace, round } = useSteady(LIST, ({ inside }: Entry) => inside)
  // Empty until the first answer. `round` is listed so that a change in it puts the entries in
  // place again.
  const all = useMemo(
    () => (answer ? inPlace(inOneList(answer, rest || undefined, far)) : []),
    [answer, rest, far, round],
  )
  // Tells a folder that is gone from one that is empty. It looks at the answer's own entries,
  // because the filtered ones below no longer hold what was deleted or renamed.
  const isLeft = answer?.isGone || answer?.entries.some(({ isFar, inside }) => isFar && left.has(inside))
  // If `a.txt` was renamed to `b.txt` and not saved, the far list can still hold `a.txt`. Its old
  // path is in `left`, so that tile is dropped, while `b.txt` stays.
  const entries = all.filter(({ name, inside, isFar }) => has(name, wanted) && !(isFar && left.has(inside)))
  const files = entries.filter(({ isDir }) => !isDir)
  // Taken from `all` and not from `entries`, so that typing a filter does not thin out the tree.
  // As long as the answer is for another folder there are none, or its folders would stand under
  // the wrong one.
  const folders = answer?.folder === folder.value ? all.filter(({ isDir }) => isDir) : []
  if (folders.length > 0) last = { root, of: folder.value, folders }
  // The top folder has no folder above it, so it is left out. The root is compared as well, since
  // another project may have a folder of the same path.
  const isBeside = folder.value !== '' && last?.root === root && last.of === folderOf(folder.value)
  // Say `a` holds `a/b` and `a/c`, and the person enters `a/b`, which has no folders. The level
  // stays that of `a`, and both remain in the tree with `a/b` open. If `a/b` has folders, they are
  // remembered in turn and the tree goes one level deeper.
  const level = folders.length === 0 && isBeside ? last! : { of: folder.value, folders }
  // Holds the files without the folders, in the order shown and after filtering, so it has to
  // follow the words typed as well.
  useEffect(() => {
    order.value = files.map(({ inside }) => inside)
  }, [answer, far, wanted])
  const changes = new Map(changed.value?.map(({ rel, change }) => [rel, change]))
  const place = onDisk(root, folder.value)
  // The filter is cleared on the way, or words meant for one folder would hide what is in the
  // next.
  const enter = (next: string) => {
    go('files', { folder: next })
    filter.value = ''
  }
  // The note about an empty folder waits until the far answer is for this folder, too. Before
  // that, a folder whose files are all in the cloud would be called empty for a moment. `kept`
  // takes the folder of the answer and not the chosen one, so it changes together with the tiles.
  return (
    <>
      <main class="work deep">
        <section class="list" aria-label="Folders">
          <div class="head">
            <Filter words={filter} />
          </div>
          {isOpened.value ? (
            <Beside files={files} />
          ) : (
            <ul class="scroll">
              {upTo(level.of).map((path, depth) => (
                <FolderRow key={path} path={path} depth={depth} isOpen={path === folder.value} enter={enter} />
              ))}
              {level.folders.map(({ inside, isFar }) => (
                <FolderRow
                  key={inside}
                  path={inside}
                  depth={upTo(level.of).length}
                  isOpen={inside === folder.value}
                  isFar={isFar}
                  enter={enter}
                />
              ))}
            </ul>
          )}
          <HowItWent />
        </section>
        {isOpened.value ? (
          <ChosenFile path={file.value!} />
        ) : (
          <section class="stage" aria-label={nameOf(folder.value) || 'All files'}>
            <div class="head">
              {folder.value !== '' && (
                <button
                  type="button"
                  class="bare back"
                  aria-label="One folder up"
                  onClick={() => enter(folderOf(folder.value))}
                >
                  <Icon name="earlier" />
                </button>
              )}
              <h2 class="cut">{nameOf(folder.value) || current.value?.name}</h2>
              <span class="grow soft wide">{files.length > 0 && count(files.length, 'file')}</span>
              {opening.value === place && <span class="soft">Opening it</span>}
              <FolderMenu place={place} />
            </div>
            {failed && (isFolderGone.value ? <CannotSave /> : <Unread why={failed} again={again} />)}
            {!answer && slow && <Ghosts />}
            {answer && far?.folder === folder.value && entries.length === 0 && (
              <Empty title={wanted ? 'No file here has that name.' : `This folder is ${isLeft ? 'gone' : 'empty'}.`} />
            )}
            <Rows
              class="found"
              label={LIST}
              items={entries}
              height={156}
              least={148}
              gap={12}
              kept={answer && onDisk(root, answer.folder)}
              shown={entries.findIndex(({ inside }) => inside === file.value)}
            >
              {entry => <Tile key={entry.inside} entry={entry} change={changes.get(entry.inside)} enter={enter} />}
            </Rows>
            <Refusal of={takePicture} />
            <Refusal of={takeColour} />
            <Refusal of={getHere} />
            <Refusal of={opened} />
          </section>
        )}
        {isTalkOpen.value && <TalkPanel path={file.value} />}
      </main>
      {isOpened.value && !openClash.value && <TimeLine />}
    </>
  )
}

/** The other files of the folder, beside the open one. */
function Beside({ files }: { files: Entry[] }) {
  // The files come already filtered, and the filter box stays above them, so its words work here
  // as well. The first row leads back to the tiles.
  return (
    <>
      <ul>
        <li class="file low">
          <Icon name="back" />
          <button type="button" class="name" onClick={closeFile}>
            <span class="cut">{nameOf(folder.value) || current.value?.name}</span>
          </button>
        </li>
      </ul>
      <Rows label={LIST} items={files} height={46} shown={files.findIndex(({ inside }) => inside === file.value)}>
        {({ inside, isFar, size: bytes, mtime }) => (
          <FileRow
            key={inside}
            path={inside}
            thumb={{ path: inside }}
            stamp={mtime}
            about={isFar ? 'not on this computer' : size(bytes)}
            isDoor={inside === file.value}
          />
        )}
      </Rows>
    </>
  )
}

/** A folder without others in it stays in sight among those beside it, also for whoever comes back from another screen. */
let last: { root: string; of: string; folders: Entry[] } | undefined

/** The folders above this one, and itself. */
function upTo(folder: string): string[] {
  // `a/b` gives the empty path, `a` and `a/b`. The place in this array is a row's depth, and its
  // length, here 3, that of the folders inside. The empty path ends the recursion and is shown
  // under the project's name.
  return folder === '' ? [''] : [...upTo(folderOf(folder)), folder]
}

type FolderGiven = {
  path: string
  /**
   * Steps below the project's top folder, at 16 pixels each: depth 2 is set in by 12 + 32 = 44
   * pixels.
   */
  depth: number
  isOpen?: boolean
  isFar?: boolean | undefined
  enter(path: string): void
}

function FolderRow({ path, depth, isOpen, isFar, enter }: FolderGiven) {
  return (
    <li class="file low" aria-current={isOpen || undefined} style={{ paddingLeft: `${12 + depth * 16}px` }}>
      <Icon name={isOpen ? 'open folder' : 'folder'} />
      <button type="button" class="name" aria-current={isOpen || undefined} onClick={() => enter(path)}>
        <span class="cut">{nameOf(path) || current.value?.name}</span>
      </button>
      {isFar && <small>not on this computer</small>}
    </li>
  )
}

function Tile({ entry, change, enter }: { entry: Entry; change: string | undefined; enter(path: string): void }) {
  const { inside, isDir, isFar, mtime } = entry
  const name = nameOf(inside)
  // Kept by the tile itself, so several can be on their way at once, each with its own words.
  const [isComing, setComing] = useState(false)
  // Being far is asked about first: a far folder is fetched and not entered. A far film or sound
  // skips that and is opened like a file that is here.
  const act = () => {
    if (isFar && !playsThere(entry)) {
      setComing(true)
      void getHere(inside).then(() => setComing(false))
    } else if (isDir) enter(inside)
    else {
      // The folder shows its files as they are now, wherever in time the person came from.
      toNow()
      go('files', { file: inside, isOpened: true })
    }
  }
  const inVersions = clashes.value.find(one => one.path === inside)
  // Two versions weigh more than the kind of change. A change other than `A` or `M`, or none,
  // gives undefined, and the tile falls back to the size.
  const state = inVersions
    ? `in ${versionsTold([inVersions])}`
    : { A: 'new', M: `changed ${mtime ? day(mtime) : ''}` }[change ?? '']
  // The small line takes the first that applies: being far, a word about a copy beside a clash,
  // the state, and then the size, which a folder does without.
  return (
    <li data-place={onDisk(project.value!, inside)}>
      <button type="button" class="card" aria-current={file.value === inside || undefined} title={name} onClick={act}>
        <span class={isFar ? 'shot far' : 'shot'}>
          <Face entry={entry} isComing={isComing} />
        </span>
        <b class="cut">
          {isDir && <Icon name="folder" />} {name}
        </b>
        <small class="cut">
          {isFar ? 'not on this computer' : (besideTold(inside) ?? state ?? (isDir ? '' : size(entry.size)))}
        </small>
      </button>
    </li>
  )
}

/** Films and sound play from the cloud, too. */
const playsThere = ({ isDir, name }: Entry) => !isDir && isPlayed(name)

function Face({ entry, isComing }: { entry: Entry; isComing: boolean }) {
  const { inside, isDir, isFar, mtime } = entry
  // Comes before the pictures, as those are drawn from what is on the disk.
  if (isFar) {
    return (
      <>
        <Icon name="cloud" /> {isComing ? 'Getting it' : playsThere(entry) ? 'Play it' : 'Get it here'}
      </>
    )
  }
  // A folder's picture takes the full path on the disk, a file's the path inside the project. The
  // time of the last change goes along as the file's stamp.
  if (isDir) return <FolderPicture folder={onDisk(project.value!, inside)} many={2} size="card" />
  return <Thumbnail of={{ path: inside }} size="card" stamp={mtime} />
}

/** What can be done in a folder: also what comes into it from the screen. */
function FolderMenu({ place }: { place: string }) {
  // `items` is a function, so the keys are looked up when the menu asks for them. Nothing waits
  // for the pictures and the colour here: `Files` shows their refusals below the tiles.
  return (
    <Menu
      label="More"
      items={() => [
        { label: 'Open folder', act: () => openFolder(place) },
        'rule',
        { label: 'Picture of a part of the screen…', keys: keysFor('snip'), act: () => void takePicture('part') },
        { label: 'Picture of the whole screen', keys: keysFor('screenshot'), act: () => void takePicture('whole') },
        { label: 'Pick a colour…', keys: keysFor('colors'), act: () => void takeColour() },
      ]}
    >
      <Icon name="more" />
    </Menu>
  )
}
