import { computed, effect, signal } from '@preact/signals'
import { type Clash, type PastClash, velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { exactClock, when } from '../dates.ts'
import { nameOf } from '../paths.ts'
import { called, isMyWord, listed, nameIn, personIn } from '../people-names.ts'
import { sayAloud } from '../read-aloud.ts'
import { action } from './button-action.ts'
import { clashes, newerInPlace, refreshChanges, stoodOn } from './changes.ts'
import { checkCloud } from './get-and-send.ts'
import { onceMore, oneByOne } from './in-turn.ts'
import { choose, file, project } from './place.ts'
import { ofProject, refreshProjects } from './projects.ts'
import { authors, latest, refreshTime, shown, timeOf } from './time-line.ts'
import type { Version } from './version-content.ts'

/** The chosen file, where it is in two versions. */
export const openClash = computed(() =>
  shown.value ? undefined : clashes.value.find(({ path }) => path === file.value),
)

/** The file in two versions that is shown with both changes in one text. */
export const together = signal<string | undefined>()

/** One version of a file in two, whose it is, and what keeps it. Where one person made both, `at` tells them apart. */
export type Choice = {
  who: string
  isMine: boolean
  at?: string
  of: Version | undefined
  word: 'kept' | 'other'
  by?: string
}

/** The versions of a clash. Where it is in doubt which one is one's own, all have names. */
export function choicesOf({ path, kept, versions, here, settledTwice }: Clash): Choice[] {
  const inPlace = newerInPlace.value.has(path) ? here : undefined
  // What lies on the path itself may be another one, or both together. Until the save that holds the clash is known here,
  // the newest one may be that of the other side.
  const last = stoodOn.value?.signature
  const saved: Version = { path, save: last && !versions.some(({ save }) => save === last) ? last : kept.save }
  // Whoever settled it before chose a version, which need not be the one that they had made.
  const settlings = settledTwice ? [settledTwice.standing, ...settledTwice.others] : []
  const sides = [kept, ...versions].map(({ save, label }) => ({
    save,
    label: settlings.find(one => one.save === save)?.by ?? label,
  }))
  const labels = sides.map(labelOf)
  const times = sides.map(({ save }) => {
    const row = latest.value?.find(({ signature }) => signature === save)
    return row && timeOf(row)
  })
  const maker = (side: number) => {
    const label = labels[side]!
    const who = called(label, labels, authors.value)
    if (labels.filter(other => personIn(other) === personIn(label)).length < 2) return { who, isMine: false }
    const time = times[side]
    const isAlike = times.some((other, at) => at !== side && other && time && when(other) === when(time))
    return { who, isMine: isMyWord(who), ...(time && { at: (isAlike ? exactClock : when)(time) }) }
  }
  const all: Choice[] = [
    {
      ...maker(0),
      word: 'kept',
      of: kept.deleted ? undefined : inPlace === 'kept' ? { path } : saved,
    },
    ...versions.map(
      ({ at, deleted }, place): Choice => ({
        ...maker(place + 1),
        word: 'other',
        of: deleted || at === null ? undefined : { path: at === inPlace ? path : at },
        ...(at !== null && { by: at }),
      }),
    ),
  ]
  const mine = all.filter(({ who }) => isMyWord(who))
  if (mine.length === 1) mine[0]!.isMine = true
  return all
}

/** Names without Latin letters leave no word for the record: whose version it is, then only its save tells. */
function labelOf({ save, label }: { save: string; label: string }): string {
  const maker = /^(?:me|save-[0-9a-f]{8})$/.test(label) && latest.value?.find(({ signature }) => signature === save)
  return maker ? nameIn(maker.author) : label
}

/** How many files wait for a choice is read out as they come and go. */
const waiting = computed(() => clashes.value.length)
effect(() => {
  if (waiting.value > 0) sayAloud(`${count(waiting.value, 'file')} in ${versionsTold(clashes.peek())}`)
})

type Word = 'kept' | 'other' | 'both' | 'file'

/** The clashes that are being settled. One may go on to the next before the first is done. */
export const settling = signal<ReadonlySet<string>>(new Set())
const inOrder = oneByOne()

export function settle(paths: string[], word: Word, by?: string): Promise<void> {
  const at = project.peek()!
  settling.value = new Set([...settling.value, ...paths])
  return inOrder(async () => {
    await settled(at, paths, word, by)
    settling.value = new Set([...settling.value].filter(path => !paths.includes(path)))
  })
}

/** How the last one went. */
export const settled = action(async (at: string, paths: string[], word: Word, by?: string, confirm?: boolean) => {
  const options = { saveTyped: true, ...(by !== undefined && { by }), ...(confirm && { confirm }) }
  const answer = await velloran.vaultSettle(at, paths, word, options)
  if (answer.ok)
    sayAloud(paths.length > 1 ? `${count(paths.length, 'file')} are settled.` : `${nameOf(paths[0]!)} is settled.`)
  void Promise.all([refreshPastClashes(), refreshTime(), refreshProjects(), checkCloud()])
  await refreshChanges()
  // Sooner, the same clash would be offered again.
  if (answer.ok && project.peek() === at && paths.includes(file.peek() ?? '')) choose(undefined)
  return answer
})

export const keep = ({ path }: Clash, { word, by }: Choice): void => void settle([path], word, by)
export const keepBoth = (...all: Clash[]): void =>
  void settle(
    all.map(({ path }) => path),
    'both',
  )

/** Whether all versions can stay, as files beside each other. */
export const mayKeepAll = ({ kept, versions }: Clash): boolean =>
  !kept.deleted && versions.every(({ at, deleted }) => at !== null && !deleted)

/** "you and Ben" */
export const peopleIn = (choices: Choice[]): string => {
  const others = choices.filter(({ isMine }) => !isMine).map(({ who }) => who)
  return listed([...(others.length < choices.length ? ['you'] : []), ...others], 'people')
}

/** "two versions", of one file or of several */
export function versionsTold(all: Clash[]): string {
  const most = Math.max(...all.map(({ versions }) => versions.length + 1))
  if (most === 2) return 'two versions'
  return all.length === 1 ? `${most} versions` : 'several versions'
}

/** "plan.txt is in two versions", "3 files are in several versions" */
export const areInVersions = (paths: string[], versions = 'two versions'): string =>
  paths.length === 1 ? `${nameOf(paths[0]!)} is in ${versions}` : `${count(paths.length, 'file')} are in ${versions}`

/** All clashes of the project, the settled ones too. */
const pastClashes = signal<PastClash[]>([])

export const refreshPastClashes = onceMore(() =>
  ofProject(
    at => velloran.vaultSuperposedAll(at).catch(() => undefined),
    found => void (pastClashes.value = found ? [...found.open, ...found.settled] : []),
  ),
)

/** Of a file that a settled clash left beside the other one, such as "cover~ben.png", whose cover.png it is. */
export function besideTold(path: string): string | undefined {
  const [, before = '', word, end = ''] = /^(.+)~([^~/]+?)(\.[^.~/]+)?$/.exec(path) ?? []
  if (!word) return undefined
  for (const clash of pastClashes.value) {
    const sides = [clash.kept, ...clash.versions]
    const side = clash.path === before + end && sides.find(({ label }) => word.startsWith(label))
    if (side) return `${nameOf(clash.path)} as ${called(labelOf(side), sides.map(labelOf), authors.value)} had it`
  }
  return undefined
}
