import { type Save, velloran } from '../bridge.ts'
import { day } from '../dates.ts'
import { isPlayed } from '../file-kinds.ts'
import { Icon } from '../icons/icon.tsx'
import { formerly, nameOf, onDisk, sinceThen } from '../paths.ts'
import { capital, makerOf } from '../people-names.ts'
import { bringBack } from '../state/bring-back.ts'
import { type Change, changed, filesOf, nowTold, unsavable, versionsOf } from '../state/changes.ts'
import { openClash } from '../state/clash.ts'
import {
  before,
  changes,
  compared,
  isAlone,
  isGone,
  lastOfGone,
  pastUnknown,
  stood,
  whereSince,
} from '../state/file-versions.ts'
import { getHere } from '../state/get-and-send.ts'
import { opened } from '../state/open-in-program.ts'
import { choose, project } from '../state/place.ts'
import { saveCalled, shown, timeOf } from '../state/time-line.ts'
import { areSame, NOT_THERE, placeForLook, type Version } from '../state/version-content.ts'
import { type Apart, apart, line, lineCalled, MAIN } from './apart.tsx'
import { whyInNone } from './cannot-save.tsx'
import { ChosenFileHead } from './chosen-file-head.tsx'
import { TwoVersions } from './clash.tsx'
import { Compare } from './compare/compare.tsx'
import type { Side } from './compare/compare-ways.tsx'
import { useAnswer } from './loading.tsx'
import { Empty, Note, Refusal } from './notes.tsx'

/** The chosen file: before and after, or in two versions. */
export function ChosenFile({ path }: { path: string }) {
  return openClash.value ? <TwoVersions key={path} clash={openClash.value} /> : <BeforeAndAfter path={path} />
}

/** What the earlier side is called until its save is known. */
const BEFORE = 'Before'

function BeforeAndAfter({ path }: { path: string }) {
  const save = shown.value
  const { answer: inSave } = useAnswer(() => (save ? filesOf(save) : Promise.resolve([])), [save?.signature])
  const now = changed.value?.find(({ rel }) => rel === path)
  const change = save ? inSave?.find(one => one.path === path) : now && { path, change: now.change, from: now.from }
  const [around, alone] = [useSides(path, change, save), useAlone(path)]
  const differing = save || now ? undefined : apart.value?.files.find(one => one.path === path)
  const last = save || now || differing ? undefined : lastOfGone.value
  const { earlier, later } = isAlone.value
    ? alone
    : differing
      ? besideMain(differing, apart.value!)
      : last
        ? { earlier: sideOfGone(last), later: undefined }
        : around
  // What is here already need not come back: whoever sees their last save spoil a drawing wants the one before.
  const isHere = !now && later?.of.save === stood.value?.[0]?.signature
  const old = later?.of.save && !isHere ? later : earlier
  const missing = useMissing(old)
  const { answer: here } = useAnswer(() => velloran.statFile(onDisk(project.value!, path)), [path, changed.value])
  // Films play from the cloud, too.
  const isNowhere = here === null && !isPlayed(path)
  const { answer: isAsNow } = useAnswer(
    async () => old?.of.save !== undefined && areSame(old.of, { path }).catch(() => false),
    [old?.of.path, old?.of.save, path, changed.value],
  )
  return (
    <section class="stage" aria-label={nameOf(path)} data-place={onDisk(project.value!, path)}>
      <ChosenFileHead path={path}>
        {!differing && !missing && !isAsNow && old?.of.save && (
          <button
            type="button"
            // Like the name of the version that comes back.
            class={old === later ? 'now' : 'then'}
            disabled={bringBack.busy.value || !(changes.value || pastUnknown.value)}
            title={`As it was ${inThat(old.title)}`}
            onClick={() => bringBack(old.of.path, old.of.save!, inThat(old.title))}
          >
            <Icon name="bring back" />
            <span class="verb">{bringBack.busy.value ? 'Bringing it back' : 'Bring this back'}</span>
          </button>
        )}
      </ChosenFileHead>
      {last && <MovedSince path={path} />}
      <Refusal of={bringBack} />
      <Refusal of={getHere} />
      <Refusal of={opened} />
      {isNowhere && later?.of.save === undefined && !earlier ? (
        <NotHere path={path} />
      ) : missing ? (
        <Empty title={`${nameOf(path)} was not there ${inThat(missing.title)}.`} />
      ) : (
        <Compare earlier={earlier} later={later} stamp={save ? undefined : changed.value} />
      )}
    </section>
  )
}

/** What was kept last of a file that is gone. */
export const sideOfGone = (last: NonNullable<typeof lastOfGone.value>): Side => ({
  of: { path: last.path, save: last.signature },
  title: capital(saveCalled(last)),
  about: 'gone since',
})

/** In place of a file that is only in the cloud, or that nobody has any more. */
export function NotHere({ path }: { path: string }) {
  if (changes.value?.length === 0) return <Empty title={`${nameOf(path)} is gone.`} />
  return (
    <Empty title={`${nameOf(path)} is not on this computer.`}>
      <Refusal of={getHere} />
      <button type="button" disabled={getHere.busy.value} onClick={() => getHere(path)}>
        {getHere.busy.value ? 'Getting it' : 'Get it here'}
      </button>
    </Empty>
  )
}

/** Leads whoever looks for a file by its former name to where it is. */
export function MovedSince({ path }: { path: string }) {
  const { answer: to } = useAnswer(whereSince, [changes.value])
  if (!to) return null
  return (
    <Note icon="file">
      <span class="grow">
        {nameOf(path)} is {sinceThen(path, to)} now.
      </span>
      <button type="button" onClick={() => choose(to)}>
        Go to it
      </button>
    </Note>
  )
}

/** The version that its save lacks: somebody may go back to before the file that they look at. */
function useMissing(old: Side | undefined): Side | undefined {
  const { answer } = useAnswer(async () => {
    if (!old?.of.save) return undefined
    const isMissing = (error: Error) => error.message === NOT_THERE
    return (await placeForLook(old.of).then(() => false, isMissing)) ? old.of : undefined
  }, [old?.of.path, old?.of.save])
  // The answer may still be that for the one before.
  return answer && answer.path === old?.of.path && answer.save === old.of.save ? old : undefined
}

/** "in save 3", "in Ann's save 3", "before" */
const inThat = (title: string) => (title === BEFORE ? 'before' : `in ${title.replace(/^Save /, 'save ')}`)

type Sides = { earlier?: Side | undefined; later?: Side | undefined }

/** The file around the save where one stands. */
function useSides(path: string, change: Change | undefined, save: Save | undefined): Sides {
  const last = before.value
  const versions = change
    ? versionsOf(change, save)
    : { earlier: undefined, later: { path, ...(save && { save: save.signature }) } }
  const former = formerly(path, change?.from)
  return {
    earlier: versions.earlier && {
      of: versions.earlier,
      title: last ? capital(saveCalled(last)) : BEFORE,
      about: [last && `${day(timeOf(last))}, ${makerOf(last)}`, former].filter(Boolean).join(', '),
    },
    later: versions.later && {
      of: versions.later,
      title: save ? capital(saveCalled(save)) : 'Now',
      about: save ? `${day(timeOf(save))}, ${makerOf(save)}` : aboutNow(path),
    },
  }
}

/** The file on the main line, and on the one that is tried apart. */
function besideMain(change: Change, { main, own }: Apart): Sides {
  const { earlier, later } = versionsOf(change, undefined, main.signature)
  const side = (of: Version, title: string, save: Save | undefined): Side => ({
    of,
    title,
    about: save ? `${saveCalled(save)}, ${makerOf(save)}, ${day(timeOf(save))}` : '',
  })
  return {
    earlier: earlier && side(earlier, lineCalled(MAIN), main),
    later: later && side(later, line.value, own[0]),
  }
}

function aboutNow(path: string): string {
  const inNone = unsavable.value.find(one => one.path === path)
  return inNone ? `${nowTold(path)} (${whyInNone(inNone)})` : nowTold(path)
}

/** Two versions that somebody chose. */
function useAlone(path: string): Sides {
  const { earlier, later } = compared.value
  const side = (past: NonNullable<typeof earlier>): Side => ({
    of: { path: past.path, save: past.signature },
    title: capital(saveCalled(past)),
    about: `${day(timeOf(past))}, ${makerOf(past)}`,
  })
  const now = isGone.value ? undefined : { of: { path }, title: 'Now', about: aboutNow(path) }
  return { earlier: earlier && side(earlier), later: later ? side(later) : now }
}
