import { useSignal } from '@preact/signals'
import { useEffect, useMemo, useRef, useState } from 'preact/hooks'
import { type FolderEntry, velloran } from '../bridge.ts'
import { Filter } from '../parts/filter.tsx'
import { FolderPicture } from '../parts/folder-picture.tsx'
import { Icon } from '../parts/icon.tsx'
import { Empty, Ghosts, Refusal, Unread } from '../parts/note.tsx'
import { Rows } from '../parts/rows.tsx'
import { TalkPanel } from '../parts/talk-panel.tsx'
import { Thumb } from '../parts/thumb.tsx'
import { asCounted, folderOf, insideOf, isFilm, nameOf, onDisk } from '../paths.ts'
import { useAnswer } from '../state/answer.ts'
import { changed } from '../state/changes.ts'
import { getHere } from '../state/holdings.ts'
import { openFolder, opening } from '../state/open-outside.ts'
import { order } from '../state/order.ts'
import { file, go, project } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { isTalkOpen } from '../state/talk.ts'
import { count, day, size } from '../words.ts'

/** So many are told at once. */
const MOST = 5000

type Entry = Pick<FolderEntry, 'name' | 'isDir' | 'size' | 'mtime'> & { inside: string; isFar?: boolean }

/** The project's folders as they are now, as pictures. */
export function Files() {
  const folder = useSignal(folderOf(file.value ?? ''))
  const filter = useSignal('')
  const root = project.value!
  const { answer, failed, slow, again } = useAnswer(
    () => entriesOf(root, folder.value),
    [root, folder.value, changed.value],
  )
  useEffect(() => velloran.watchDir(root, again), [root])
  const { answer: rest } = useAnswer(async () => answer?.isCut && restOf(root, answer), [answer])

  const wanted = filter.value.trim().toLowerCase()
  const all = useMemo(() => {
    const sorted = asCounted(answer ? withRest(answer, rest || undefined) : [], ({ name }) => name)
    return [...sorted.filter(({ isDir }) => isDir), ...sorted.filter(({ isDir }) => !isDir)]
  }, [answer, rest])
  const entries = all.filter(({ name }) => name.toLowerCase().includes(wanted))
  const files = entries.filter(({ isDir }) => !isDir)
  const folders = answer?.folder === folder.value ? all.filter(({ isDir }) => isDir) : []
  // A folder without others in it stays in sight among those beside it.
  const last = useRef<Level | undefined>(undefined)
  if (folders.length > 0) last.current = { of: folder.value, folders }
  const isBeside = folder.value !== '' && last.current?.of === folderOf(folder.value)
  const level = folders.length === 0 && isBeside ? last.current! : { of: folder.value, folders }
  useEffect(() => {
    order.value = files.map(({ inside }) => inside)
  }, [answer, wanted])
  const changes = new Map(changed.value?.map(({ rel, change }) => [rel, change]))
  const place = onDisk(root, folder.value)
  const enter = (next: string) => {
    folder.value = next
    filter.value = ''
  }
  return (
    <main class="work deep">
      <section class="list" aria-label="Folders">
        <div class="head">
          <Filter words={filter} />
        </div>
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
      </section>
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
          <span class="grow soft wide">{answer && count(files.length, 'file')}</span>
          <button type="button" onClick={() => openFolder(place)}>
            {opening.value === place ? 'Opening it' : 'Open folder'}
          </button>
        </div>
        <Refusal of={getHere} />
        {failed && <Unread why={failed} again={again} />}
        {!answer && slow && <Ghosts />}
        {answer && entries.length === 0 && (
          <Empty title={wanted ? 'No file here has that name.' : 'This folder is empty.'} />
        )}
        <Rows
          class="found"
          label="Files"
          items={entries}
          height={156}
          least={148}
          gap={12}
          shown={entries.findIndex(({ inside }) => inside === file.value)}
        >
          {entry => <Tile key={entry.inside} entry={entry} change={changes.get(entry.inside)} enter={enter} />}
        </Rows>
      </section>
      {isTalkOpen.value && <TalkPanel path={file.value} />}
    </main>
  )
}

type Level = { of: string; folders: Entry[] }

/** The folders above this one, and itself. */
function upTo(folder: string): string[] {
  return folder === '' ? [''] : [...upTo(folderOf(folder)), folder]
}

type FolderGiven = {
  path: string
  depth: number
  isOpen?: boolean
  isFar?: boolean | undefined
  enter(path: string): void
}

function FolderRow({ path, depth, isOpen, isFar, enter }: FolderGiven) {
  return (
    <li class="file low" aria-current={isOpen || undefined} style={{ paddingLeft: `${12 + depth * 16}px` }}>
      <Icon name={isOpen ? 'open folder' : 'folder'} />
      <button type="button" class="name" onClick={() => enter(path)}>
        <span class="cut">{nameOf(path) || current.value?.name}</span>
      </button>
      {isFar && <small>not on this computer</small>}
    </li>
  )
}

function Tile({ entry, change, enter }: { entry: Entry; change: string | undefined; enter(path: string): void }) {
  const { name, inside, isDir, isFar, mtime } = entry
  const [isComing, setComing] = useState(false)
  const act = () => {
    if (isFar && !isPlayed(entry)) {
      setComing(true)
      void getHere(inside).then(() => setComing(false))
    } else if (isDir) enter(inside)
    else go('changes', { file: inside })
  }
  const state = { A: 'new', M: `changed ${mtime ? day(mtime) : ''}` }[change ?? '']
  return (
    <li>
      <button type="button" class="card" aria-current={file.value === inside || undefined} title={name} onClick={act}>
        <span class={isFar ? 'shot far' : 'shot'}>
          <Face entry={entry} isComing={isComing} />
        </span>
        <b class="cut">
          {isDir && <Icon name="folder" />} {name}
        </b>
        <small class="cut">{isFar ? 'not on this computer' : (state ?? (isDir ? '' : size(entry.size)))}</small>
      </button>
    </li>
  )
}

/** Films play from the cloud, too. */
const isPlayed = ({ isDir, name }: Entry) => !isDir && isFilm(name)

function Face({ entry, isComing }: { entry: Entry; isComing: boolean }) {
  const { inside, isDir, isFar, mtime } = entry
  if (isFar) {
    return (
      <>
        <Icon name="cloud" /> {isComing ? 'Getting it' : isPlayed(entry) ? 'Play it' : 'Get it here'}
      </>
    )
  }
  if (isDir) return <FolderPicture folder={onDisk(project.value!, inside)} many={2} size={320} />
  return <Thumb of={{ path: inside }} size={320} stamp={mtime} />
}

const OWN = new Set(['.quarn', '.velloran', '.kelm', '.quarnignore', '.kelmignore', '.velloran.json'])

type Listed = { folder: string; entries: Entry[]; isCut: boolean }

async function entriesOf(root: string, folder: string): Promise<Listed> {
  const [disk, saved] = await Promise.all([
    velloran.browseDir(onDisk(root, folder), MOST, {}),
    current.peek()?.vaultAt ? velloran.vaultSaveFolder(root, folder).catch(() => undefined) : undefined,
  ])
  if (disk.error && !saved?.ok) throw new Error(disk.error)
  const here = disk.entries
    .filter(({ name }) => !OWN.has(name))
    .map(entry => ({ ...entry, inside: insideOf(root, entry.path) ?? entry.name }))
  const far = saved?.ok
    ? saved.entries
        .filter(entry => !entry.here && !OWN.has(entry.name))
        .map(({ name, rel, isDir, size: bytes }) => ({ name, inside: rel, isDir, size: bytes, isFar: true }))
    : []
  return { folder, entries: [...here, ...far], isCut: disk.truncated }
}

/** What a very large folder holds beyond the first ones, asked for in parts, so that nothing else has to wait. */
async function restOf(root: string, { folder }: Listed): Promise<Listed> {
  const entries: Entry[] = []
  for (let [at, total] = [0, 1]; at < total; at += MOST) {
    const part = await velloran.listDir(onDisk(root, folder), at, MOST)
    entries.push(...part.entries.map(entry => ({ ...entry, inside: insideOf(root, entry.path) ?? entry.name })))
    total = part.totalChildren
  }
  return { folder, entries, isCut: false }
}

/** While a folder is read again, the rest is as it was before. */
function withRest({ folder, entries }: Listed, rest: Listed | undefined): Entry[] {
  if (rest?.folder !== folder) return entries
  const told = new Set(entries.map(({ inside }) => inside))
  return [...entries, ...rest.entries.filter(({ name, inside }) => !OWN.has(name) && !told.has(inside))]
}
