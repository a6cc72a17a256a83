import { computed, effect, signal } from '@preact/signals'
import { type Save, type Tally, velloran } from '../bridge.ts'
import { type Made, makerOf } from '../people-names.ts'
import { messageOf } from './button-action.ts'
import { onceMore } from './in-turn.ts'
import { ofProject } from './projects.ts'

/** The save that the person stands at; none is Now. */
export const at = signal<Save | undefined>()
/** The save whose files are shown: while somebody drags along the line, it follows when they rest. */
export const shown = signal<Save | undefined>()
export const isDragging = signal(false)
/** The saves made last, newest first; undefined until they are known. */
export const latest = signal<Save[] | undefined>()
export const newest = computed(() => latest.value?.[0])
/** Why the line lacks saves, if it does. */
export const incomplete = signal<string | undefined>()
export const tally = signal<Tally | undefined>()
/** Saves around the one looked at, newest first, without a gap. */
const near = signal<Save[]>([])

/** Whether it takes so long to find a save that something should show it. */
export const isSeeking = signal(false)
/** Why a save that one wanted to go to could not be found. */
export const unfound = signal<string | undefined>()
/** Whoever made saves that were seen, as these name them. */
export const authors = signal<ReadonlySet<string>>(new Set())
effect(() => {
  authors.value = new Set([...authors.peek(), ...near.value.flatMap(({ author }) => author ?? [])])
})

const AROUND = 50
const SOON_MS = 60
const REST_MS = 120

let rest: ReturnType<typeof setTimeout> | undefined
effect(() => {
  const next = at.value
  clearTimeout(rest)
  if (isDragging.peek()) rest = setTimeout(() => (shown.value = next), REST_MS)
  else shown.value = next
})

const refreshNewest = onceMore(() =>
  ofProject(
    project => velloran.vaultHistoryPage(project, null, AROUND),
    ({ rows, ...page }) => {
      latest.value = rows
      incomplete.value = 'refusal' in page ? page.refusal : page.olderUnread
      if (at.peek() === undefined) near.value = rows
    },
  ),
)

const refreshTally = onceMore(() =>
  ofProject(
    project => velloran.vaultHistoryTally(project, null),
    counted => void (tally.value = counted ?? undefined),
  ),
)

export const refreshTime = (): Promise<unknown> => Promise.all([refreshNewest(), refreshTally()])

/** Each way to a place on the line has a number: an answer to an earlier one must not take the person back. */
let asked = 0
let reached = 0

function reach(number: number, save: Save | undefined): void {
  if (number < reached) return
  reached = number
  isSeeking.value = false
  at.value = save
}

export function toSave(save: Save | undefined): void {
  unfound.value = undefined
  reach(++asked, save)
}

export const toNow = (): void => toSave(undefined)

export const toFirst = (): Promise<void> => toNumber(1)

let steps: Promise<void> = Promise.resolve()

/** One save earlier or later; quick steps follow each other. Later than the newest is Now. */
export function step(by: 'earlier' | 'later'): void {
  const number = ++asked
  steps = steps.then(() => seeking(number, () => stepOnce(number, by)))
}

async function seeking(number: number, look: () => Promise<void>): Promise<void> {
  if (number < reached) return
  const late = setTimeout(() => (isSeeking.value = number > reached), SOON_MS)
  unfound.value = undefined
  await look().catch(error => {
    if (number > reached) unfound.value = messageOf(error)
  })
  clearTimeout(late)
  isSeeking.value = false
}

async function stepOnce(number: number, by: 'earlier' | 'later'): Promise<void> {
  const from = at.peek()
  if (!from) {
    if (by === 'later') return
    // A save may have been made this moment.
    await refreshNewest()
    return reach(number, newest.peek())
  }
  if (by === 'later' && from.signature === newest.peek()?.signature) return reach(number, undefined)
  if (!neighbour(from, by)) {
    await ofProject(
      project => around(project, from, by),
      rows => void (near.value = rows),
    )
  }
  reach(number, neighbour(from, by) ?? from)
}

function neighbour({ signature }: Save, by: 'earlier' | 'later'): Save | undefined {
  const rows = near.peek()
  const here = rows.findIndex(row => row.signature === signature)
  return here < 0 ? undefined : rows[here + (by === 'earlier' ? 1 : -1)]
}

/** Saves that hold this one and its neighbour. A number only tells about where it is: merged saves share theirs. */
async function around(project: string, from: Save, by: 'earlier' | 'later'): Promise<Save[]> {
  if (by === 'later') return (await velloran.vaultHistoryPage(project, from.version + AROUND, 4 * AROUND)).rows
  return [from, ...(await velloran.vaultHistoryPage(project, from.version, AROUND, from.signature)).rows]
}

/** The save of this line that brought another one along, as others' saves and one's own come together. */
export function broughtBy({ signature }: Pick<Save, 'signature'>): Save | undefined {
  const isIt = (row: Save) => row.signature === signature
  const rows = near.value.some(isIt) ? near.value : (latest.value ?? [])
  const here = rows.findIndex(isIt)
  return rows[here]?.side ? rows.slice(0, here).findLast(row => !row.side) : undefined
}

/** "save 3"; "Ann's save 3" of one that came along with another, where the line has a save 3 of its own. */
export const saveCalled = (save: Pick<Save, 'signature' | 'version'> & Made): string =>
  `${broughtBy(save) ? `${makerOf(save)}'s ` : ''}save ${save.version}`

/** Goes to the save that stood at a moment; where none did yet, to the first. */
export function toMoment(time: number): Promise<void> {
  const number = ++asked
  return seeking(number, () =>
    ofProject(
      async project =>
        (await velloran.vaultHistoryAtTime(project, time)) ?? (await velloran.vaultHistoryPage(project, 1, 1)).rows[0],
      row => row && reach(number, row),
    ),
  )
}

/** Goes to the save of this number. */
export async function toNumber(version: number): Promise<void> {
  // What a merge brought along has numbers of another line.
  const known = near.peek().find(save => save.version === version && !save.side)
  if (known) return toSave(known)
  const number = ++asked
  await seeking(number, () =>
    ofProject(
      project => velloran.vaultHistoryPage(project, version + AROUND / 2, AROUND),
      ({ rows }) => {
        near.value = rows
        const found = rows.find(save => save.version <= version && !save.side)
        if (found) reach(number, found)
      },
    ),
  )
}

/** A save that a file's history or a clash names, with its author. */
export async function saveOf(project: string, signature: string, number: number): Promise<Save | undefined> {
  const isIt = (row: Save) => row.signature === signature
  const known = near.peek().find(isIt)
  return known ?? (await velloran.vaultHistoryPage(project, number + 2, 8)).rows.find(isIt)
}

export function forgetTime(): void {
  toNow()
  latest.value = undefined
  tally.value = undefined
  near.value = []
}

/** Whoever makes a save may write no time into it. */
export const timeOf = ({ date }: Pick<Save, 'date'>): number => Date.parse(date) || 0
