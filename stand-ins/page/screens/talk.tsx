/*
 * Puts the talks of a project beside the chosen file and the panel for writing. The signals for
 * talks, claims, agents and unsent posts are filtered and merged into one array of rows, whose
 * order is settled in Talk. Choosing a row sets file, and the stage and the panel follow from it.
 * That signal has three states: undefined is nothing chosen, an empty string is the whole project,
 * and anything else is the path of a file.
 */
import { useSignal } from '@preact/signals'
import { useEffect } from 'preact/hooks'
import { type Claim, velloran } from '../bridge.ts'
import { until } from '../dates.ts'
import { Icon } from '../icons/icon.tsx'
import { MovedSince, NotHere, sideOfGone } from '../parts/chosen-file.tsx'
import { ChosenFileHead } from '../parts/chosen-file-head.tsx'
import { Compare } from '../parts/compare/compare.tsx'
import { HowItWent } from '../parts/get-and-send.tsx'
import { Filter, Rows } from '../parts/list.tsx'
import { Ghosts, useAnswer } from '../parts/loading.tsx'
import { Empty, Unread } from '../parts/notes.tsx'
import { NotSent, TalkPanel } from '../parts/talk-panel.tsx'
import { Thumbnail } from '../parts/thumbnail.tsx'
import { nameOf, onDisk } from '../paths.ts'
import { agentOf, capital, inOwnOrder, nameOfAuthor, nameOfClaim } from '../people-names.ts'
import { has } from '../sort-and-find-names.ts'
import { changed } from '../state/changes.ts'
import { changes, lastOfGone } from '../state/file-versions.ts'
import { isNarrow } from '../state/look.ts'
import { choose, file, go, order, project } from '../state/place.ts'
import { current, isFolderGone } from '../state/projects.ts'
import {
  type AtWork,
  agents,
  claims,
  isShut,
  pathOf,
  refreshTalk,
  silent,
  type Talk as Thread,
  talks,
  unsent,
} from '../state/talk.ts'

/**
 * The kinds are told apart by their key alone, so a new kind needs a key of its own and a case in
 * both keyOf and ListRow. A part is a heading, except for WHOLE_ROW, which can be chosen.
 */
type Row =
  { talk: Thread; wanted: string } | { unsent: string } | { part: string } | { claim: Claim } | { agent: AtWork }

const lastIn = ({ entries }: Thread) => entries.at(-1)
/** A new one comes first at once: from the end it would jump there, away from under the mouse. */
const lastSaid = (talk: Thread) => (talk.isNew ? Number.MAX_VALUE : (lastIn(talk)?.at ?? 0))

/** What was said about files and the project, and who works on what. */
export function Talk() {
  const filter = useSignal('')
  useEffect(() => {
    void refreshTalk()
    // What onAgentsChanged returns is handed on as the effect's cleanup, so the return has to
    // stay.
    return velloran.onAgentsChanged(() => void refreshTalk())
  }, [])
  const wanted = filter.value.trim()
  // The whole project has no path, so the filter is held against its label instead.
  const isWanted = (path: string | undefined) => has(path ?? WHOLE, wanted)
  // A talk stays if its path or one of its posts matches. As filter makes a new array, sort leaves
  // the one in the signal as it was.
  const said = (talks.value ?? [])
    .filter(({ thread, entries }) => isWanted(pathOf(thread)) || entries.some(({ text }) => has(text, wanted)))
    .sort((a, b) => lastSaid(b) - lastSaid(a))
  const held = claims.value.filter(({ ticket }) => isWanted(ticket))
  const working = agents.value.filter(({ on }) => isWanted(on))
  const onIt = [...held.map(claim => ({ claim })), ...working.map(agent => ({ agent }))]
  const isListed = (path: string) => talks.value?.some(({ thread }) => pathOf(thread) === path)
  // Unsent posts to the whole project have no path and drop out here. The set keeps one entry for
  // several posts about the same file.
  const late = new Set(unsent.value.flatMap(({ path }) => path ?? []))
  // The whole project has a row before anybody wrote there; once it has a talk, that talk stands
  // for it. Unsent files get a row only while they have no talk. With an unsent post about a, and
  // talks about b and the project, the rows are a, then the two talks by time.
  const rows: Row[] = [
    ...(!isWanted(undefined) || talks.value?.some(({ thread }) => !pathOf(thread)) ? [] : [WHOLE_ROW]),
    ...[...late].filter(path => isWanted(path) && !isListed(path)).map(path => ({ unsent: path })),
    ...said.map(talk => ({ talk, wanted })),
    ...(onIt.length > 0 ? [{ part: 'Who works on what' }, ...onIt] : []),
  ]
  // Hands out the paths in the order shown, without the whole project, after rendering and not
  // during it.
  useEffect(() => {
    order.value = said.flatMap(({ thread }) => pathOf(thread) ?? [])
  }, [talks.value, wanted])
  // Where there is room for it, the file that was talked about last is there at once.
  const latest = said.map(({ thread }) => pathOf(thread)).find(Boolean)
  // The effect depends on whether there is a latest file, not on which it is, so a new post
  // elsewhere does not pull the person away. A choice already made stays, the empty path included.
  useEffect(() => {
    if (file.peek() === undefined && latest && !isNarrow.peek()) choose(latest)
  }, [latest !== undefined])
  // An empty path is the whole project.
  const path = file.value || undefined
  // This early return has to stay below the hooks above, which must run in the same order on each
  // render.
  if (!current.value?.vaultAt || isFolderGone.value) {
    return (
      <main class="work deep">
        <section class="stage" aria-label="Talk">
          <NotSent />
        </section>
      </main>
    )
  }
  // The class goes by file, not by path: the whole project is a choice too, though its path is
  // undefined here.
  return (
    <main class={file.value === undefined ? 'work talking' : 'work talking deep'}>
      <section class="list" aria-label="What was said">
        <div class="head">
          <Filter words={filter} />
        </div>
        {silent.value && !talks.value && <Unread why={silent.value} again={refreshTalk} />}
        {!talks.value && !silent.value && <Ghosts />}
        {talks.value && (
          <Rows label="What was said" items={rows} height={46}>
            {row => <ListRow key={keyOf(row)} row={row} />}
          </Rows>
        )}
        <HowItWent />
      </section>
      <section class="stage" aria-label={path ? nameOf(path) : WHOLE}>
        {path === undefined && isShut.value ? (
          <Empty title="This project’s team talks among itself.">
            <p>Whoever let you in can take you into the team, too.</p>
          </Empty>
        ) : path === undefined ? (
          <Empty title={latest ? 'Choose a file on the left.' : 'On the right, you write to everybody.'}>
            {!latest && <p>Each file has its own talk, too: open the file, and press the bubble beside its name.</p>}
          </Empty>
        ) : (
          <>
            <ChosenFileHead path={path} />
            <FileTalkedAbout key={path} path={path} />
          </>
        )}
      </section>
      <TalkPanel path={path} />
    </main>
  )
}

/** What was said often outlives the file: then, its last version tells what it was about. */
function FileTalkedAbout({ path }: { path: string }) {
  const { answer: here } = useAnswer(() => velloran.statFile(onDisk(project.value!, path)), [changed.value])
  const last = lastOfGone.value
  if (here?.isDir) {
    return (
      <Empty title={`${nameOf(path)} is a folder.`}>
        <button type="button" onClick={() => go('files', { folder: path })}>
          Show its files
        </button>
      </Empty>
    )
  }
  if (here) return <Compare later={{ of: { path }, title: 'Now', about: '' }} stamp={changed.value} />
  // An undefined answer means that it is still on its way. Without this line NotHere could show
  // for a moment before it is known whether the file is there.
  if (here === undefined || !changes.value) return <div class="grow" />
  if (last) {
    return (
      <>
        <MovedSince path={path} />
        <Compare later={sideOfGone(last)} />
      </>
    )
  }
  return <NotHere path={path} />
}

const WHOLE = 'The whole project'
/** More letters fit in no row. */
const ABOUT_MOST = 300
const NOT_SENT_YET = 'Not sent yet'
/**
 * ListRow recognises this very object by identity, so the rows must hold it and not a copy with
 * the same text.
 */
const WHOLE_ROW = { part: WHOLE }

/**
 * The prefixes keep rows about the same file apart: for notes.txt an unsent post has the key
 * "unsent notes.txt" and a claim "on notes.txt".
 */
function keyOf(row: Row): string {
  if ('talk' in row) return row.talk.thread.tk
  if ('agent' in row) return row.agent.id
  if ('unsent' in row) return `unsent ${row.unsent}`
  return 'claim' in row ? `on ${row.claim.ticket}` : row.part
}

function ListRow({ row }: { row: Row }) {
  if ('part' in row && row !== WHOLE_ROW) return <li class="file part">{row.part}</li>
  if ('claim' in row) {
    const { ticket, lapses } = row.claim
    return <Line path={ticket} about={`${nameOfClaim(row.claim)}, until ${until(lapses)}`} />
  }
  if ('agent' in row) {
    const { name, whose, on } = row.agent
    return <Line path={on} about={capital(agentOf(name, whose))} />
  }
  if ('unsent' in row) return <Line path={row.unsent} about={NOT_SENT_YET} />
  // Of the rows without a talk only WHOLE_ROW gets this far. An unsent post counts for more than a
  // failure to load, and that for more than silence.
  if (!('talk' in row)) {
    const isSaid = unsent.value.some(({ path }) => path === undefined)
    const about = silent.value ? 'What was said is not here' : 'Nobody has said anything yet'
    return <Line path={undefined} about={isSaid ? NOT_SENT_YET : about} />
  }
  // Of what somebody looks for, the post that says it.
  const last = row.talk.entries.findLast(({ text }) => has(text, row.wanted)) ?? lastIn(row.talk)
  // The text is cut before inOwnOrder gets it. Only a talk without posts has no last one, and then
  // the line stays empty.
  const about = last ? `${nameOfAuthor(last)}: ${inOwnOrder(last.text.slice(0, ABOUT_MOST))}` : ''
  return <Line path={pathOf(row.talk.thread)} about={about} many={row.talk.entries.length} />
}

/**
 * An undefined path is the whole project, and choose gets an empty string for it, to tell it from
 * nothing chosen. While nothing is chosen its row is marked as current as well, since the panel
 * then writes to everybody. A count of 0 is not shown.
 */
function Line({ path, about, many }: { path: string | undefined; about: string; many?: number }) {
  return (
    <li class="file" aria-current={(file.value || undefined) === path || undefined}>
      {path === undefined ? (
        <span class="thumb sheet-of">
          <Icon name="talk" />
        </span>
      ) : (
        <Thumbnail of={{ path }} stamp={changed.value} />
      )}
      <button
        type="button"
        class="name"
        aria-current={(file.value || undefined) === path || undefined}
        onClick={() => choose(path ?? '')}
      >
        <b class="cut">{path === undefined ? WHOLE : nameOf(path)}</b>
        <small class="cut">{about}</small>
      </button>
      {!!many && <span class="what">{many}</span>}
    </li>
  )
}
