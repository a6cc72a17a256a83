/*
 * Shows the projects of this computer and those that are only in the cloud as one list of cards
 * that can be filtered by name. The shared projects state is merged into that list at each render,
 * then filtered, and the same filtered list feeds both the cards and the Enter key. A card here
 * opens its project, while a cloud card asks for a copy through getCopy. The filter, the link
 * panel and the order of the cards belong to the mounted screen and start afresh when it is opened
 * again.
 */
import { useSignal } from '@preact/signals'
import { useLayoutEffect, useRef } from 'preact/hooks'
import type { Project, ProjectsState } from '../bridge.ts'
import { count, size } from '../counts-and-sizes.ts'
import { since } from '../dates.ts'
import { Icon } from '../icons/icon.tsx'
import { keyName } from '../key-names.ts'
import { FromLink } from '../parts/from-link.tsx'
import { Rows } from '../parts/list.tsx'
import { Empty, JustDone, Refusal } from '../parts/notes.tsx'
import { FolderPicture } from '../parts/thumbnail.tsx'
import { Bar, FindButton } from '../parts/top-bar.tsx'
import { WaitsForYou } from '../parts/waits-for-you.tsx'
import { authorsOf } from '../people-names.ts'
import { has } from '../sort-and-find-names.ts'
import { addFolder, getCopy } from '../state/add-project.ts'
import { openProject } from '../state/open-project.ts'
import { go } from '../state/place.ts'
import { projects } from '../state/projects.ts'

/**
 * cloudOnly may be absent, so that case is taken off before the type of one entry is read.
 */
type Far = NonNullable<ProjectsState['cloudOnly']>[number]
const LIST = 'Projects'

/**
 * A card has one of two keys, and testing for 'here' tells them apart. The two kinds are keyed
 * differently too: by path here, by id in the cloud.
 */
type Card = { here: Project } | { far: Far }

/** What waits for the person, then all projects, the latest first. */
export function Projects() {
  const filter = useSignal('')
  const isLink = useSignal(false)
  const field = useRef<HTMLInputElement>(null)
  // The empty list makes this run at mount only; otherwise a later redraw could pull the focus
  // back from another button.
  useLayoutEffect(() => field.current?.focus(), [])

  // While there is no state yet both lists count as empty, so all is empty too and the note about
  // no matching name stays away.
  const { projects: here = [], cloudOnly } = projects.value ?? {}
  // Saves made by themselves would move the cards about while somebody reaches for one.
  const places = useRef(new Map<string, number>()).current
  // A path gets the next free number when first seen and keeps it. If A and B come first they are
  // 0 and 1; should the next state read C, B, A, then C becomes 2 and the cards stay A, B, C.
  // Numbers of vanished paths are not removed, so the map's size never repeats one.
  for (const { path } of here) if (!places.has(path)) places.set(path, places.size)
  // Sorting works in place, so it is done on a copy to leave the shared state alone. The loop
  // above has numbered each path, which the two assertions rely on.
  const steady = [...here].sort((a, b) => places.get(a.path)! - places.get(b.path)!)
  const all: Card[] = [...steady.map(one => ({ here: one })), ...(cloudOnly ?? []).map(far => ({ far }))]
  const cards = all.filter(card => has(('here' in card ? card.here : card.far).name, filter.value))
  const first = cards[0]
  return (
    <>
      <Bar>
        <h1>Projects</h1>
        <div class="gap" />
        <FindButton />
        <button
          type="button"
          class="bare"
          aria-label="Settings"
          title={`Settings (${keyName(',')})`}
          onClick={() => go('settings')}
        >
          <Icon name="settings" />
        </button>
      </Bar>
      <main class="page column">
        <div class="in">
          <WaitsForYou above={LIST} />
          <form
            class="row tools"
            onSubmit={event => {
              event.preventDefault()
              // Enter opens the first card that passed the filter, but only if it is on this
              // computer. With a cloud card in front nothing happens, so a copy is fetched only by
              // a click.
              if (first && 'here' in first) openProject(first.here.path)
            }}
          >
            <input
              type="search"
              ref={field}
              placeholder={all.length > 1 ? `Find one of ${count(all.length, 'project')}` : 'Find a project'}
              aria-label="Find a project"
              value={filter.value}
              onInput={event => (filter.value = event.currentTarget.value)}
            />
            <span class="grow" />
            <button type="button" aria-expanded={isLink.value} onClick={() => (isLink.value = !isLink.value)}>
              From a link
            </button>
            <button type="button" class="main" disabled={addFolder.busy.value} onClick={() => addFolder()}>
              <Icon name="add" />
              {addFolder.busy.value ? 'Adding it' : 'Add a folder'}
            </button>
          </form>
          {isLink.value && <FromLink asked />}
        </div>
        {cards.length === 0 && all.length > 0 && <Empty title="No project has that name." />}
        <Rows class="cards" label={LIST} items={cards} height={170} least={200} gap={14}>
          {card =>
            'here' in card ? (
              <Here key={card.here.path} project={card.here} />
            ) : (
              <FarCard key={card.far.id} far={card.far} />
            )
          }
        </Rows>
        <JustDone />
        <Refusal of={addFolder} />
        <Refusal of={getCopy} />
      </main>
    </>
  )
}

function Here({ project }: { project: Project }) {
  return (
    <li data-place={project.path}>
      <button type="button" class="card" onClick={() => openProject(project.path)}>
        <span class="shot">
          <FolderPicture folder={project.path} many={3} size="card" />
        </span>
        <b class="cut">{project.name}</b>
        <small class="cut">{stateOf(project)}</small>
      </button>
    </li>
  )
}

/**
 * The limit is exclusive: a detail of 34 letters is shown on the card, one of 35 gives way to the
 * general wording.
 */
const CARD_LETTERS = 35

/** What is to tell of a project in a few words. */
function stateOf({ status, detail, incoming, lastVersionAt, vaultAt, unpushedAt, openedAt, addedAt }: Project): string {
  // The first condition that holds decides, so the order is a ranking: trouble and waiting choices
  // come before received saves, and those before the time of the last save.
  if (status === 'importing') return 'Taking in its files'
  // Why saving failed is a long sentence, which the project itself tells.
  if (status === 'error') return detail && detail.length < CARD_LETTERS ? detail : 'can’t be saved now'
  if (status === 'conflict') return 'waits for you to choose'
  if (incoming?.length) return `${authorsOf(incoming)} sent ${count(incoming.length, 'save')}`
  // 'not sent' needs both vaultAt and unpushedAt; a project without vaultAt just says when it was
  // saved.
  if (lastVersionAt) return `saved ${since(lastVersionAt)}${vaultAt && unpushedAt ? ', not sent' : ''}`
  if (!vaultAt) return 'only on this computer'
  // Reached only with vaultAt set but no version; a project that was never opened falls back to
  // the time it was added.
  return `opened ${since(openedAt ?? addedAt)}`
}

/**
 * The busy flag belongs to getCopy and not to one card, so during a fetch all cloud cards are
 * disabled and say 'Getting it'. An empty slug counts as none, and the name is sent instead.
 */
function FarCard({ far }: { far: Far }) {
  const isBusy = getCopy.busy.value
  return (
    <li>
      <button type="button" class="card" disabled={isBusy} onClick={() => getCopy(far.slug || far.name)}>
        <span class="shot far">
          <Icon name="cloud" /> {isBusy ? 'Getting it' : 'Get a copy'}
        </span>
        <b class="cut">{far.name}</b>
        <small class="cut">in the cloud{far.bytes ? `, ${size(far.bytes)}` : ''}</small>
      </button>
    </li>
  )
}
