/*
 * Draws the footer for moving through the saves: steps, words for the place shown, and a track to
 * drag along. The place is shared state: a drag asks toNumber, toMoment or toNow for another, and
 * the handle is drawn from at. scaleOf lays the saves out either by number or by time, and Track
 * works with both through the same four members. When isAlone is set, the versions of one file
 * take the place of the track.
 */
import { useMemo, useRef } from 'preact/hooks'
import type { Save, Tally } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { clock, day, minute, month, present, when, year } from '../dates.ts'
import { Icon } from '../icons/icon.tsx'
import { nameOf } from '../paths.ts'
import { capital, inOwnOrder, makerOf } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { titleOf } from '../reword-saves.ts'
import { older } from '../state/changes.ts'
import { changes, compared, isAlone, mayMove, move } from '../state/file-versions.ts'
import { file } from '../state/place.ts'
import {
  at,
  broughtBy,
  incomplete,
  isDragging,
  isSeeking,
  newest,
  saveCalled,
  tally,
  timeOf,
  toMoment,
  toNow,
  toNumber,
  unfound,
} from '../state/time-line.ts'
import { apart, line } from './apart.tsx'
import { FileVersions } from './file-versions.tsx'
import { Pick } from './pick.tsx'

/** Time from the first save to now, or the versions of one file. */
export function TimeLine() {
  // What is drawn below counts on both: Track reads the tally and about reads the newest save
  // without asking whether they are there.
  if (!tally.value || !newest.value) return null
  const alone = isAlone.value
  return (
    <footer class={alone ? 'time film' : 'time'}>
      <div class="row">
        <Step by="earlier" title="Earlier (←)" />
        <Step by="later" title="Later (→)" />
        <div class="grow cut" role="status">
          <Where />
        </div>
        {at.value && !alone && (
          <button type="button" onClick={toNow}>
            Now
          </button>
        )}
        {file.value !== undefined && (
          <Pick
            name="Steps"
            class="wide steps"
            of={[
              { way: 'all', label: 'All saves' },
              { way: 'alone', label: `Only ${nameOf(file.value)}` },
            ]}
            chosen={alone ? 'alone' : 'all'}
            choose={way => (isAlone.value = way === 'alone')}
          />
        )}
      </div>
      {alone ? <FileVersions /> : <Track />}
    </footer>
  )
}

function Step({ by, title }: { by: 'earlier' | 'later'; title: string }) {
  return (
    <button type="button" class="bare" title={title} disabled={!mayMove(by)} onClick={() => move(by)}>
      <Icon name={by} />
    </button>
  )
}

function Where() {
  const { earlier, later } = compared.value
  if (isAlone.value) {
    const about = earlier ? `beside ${saveCalled(earlier)}, ${exactly(timeOf(earlier))}` : ''
    return <Place name={later ? capital(saveCalled(later)) : 'Now'} about={about} />
  }
  // The order matters: a search under way hides an earlier failure, and a failure hides the place.
  // A lack of some saves is merely added to the place.
  if (isSeeking.value) return 'Looking for the save'
  if (unfound.value) return `That did not work. ${sentence(unfound.value)}`
  const lacks = incomplete.value === undefined ? '' : `. ${sentence(incomplete.value)}`
  return <Place name={at.value ? capital(saveCalled(at.value)) : 'Now'} about={about() + lacks} />
}

const Place = ({ name, about }: { name: string; about: string }) => (
  <>
    <b>{name}</b> <span class="soft">{about}</span>
  </>
)

/**
 * Goes on from the name that stands before it, in Where and in the slider's spoken text. At a save
 * it tells its origin, its time and its title, or who made it if no title is left. At Now, a line
 * that left the main one comes first, then an older state that was brought back, then the newest
 * save.
 */
function about(): string {
  const save = at.value
  if (save) {
    const by = broughtBy(save)
    const place = by ? `which came with save ${by.version}` : `of ${newest.value!.version}`
    return `${place}, ${exactly(timeOf(save))}, ${inOwnOrder(titleOf(save)) || makerOf(save)}`
  }
  if (apart.value?.left) {
    const { own, left } = apart.value
    if (own.length === 0) return `on ${line.value}, all of which is in the main line`
    return `on ${line.value}, ${count(own.length, 'save')} since it left the main line, ${day(timeOf(left))}`
  }
  const last = newest.value!
  if (older.value) return `as in save ${older.value.on} of ${last.version}`
  return `after save ${last.version}, ${makerOf(last)}, ${exactly(timeOf(last))}`
}

/** With its time, however long ago it was: "3 Dec 14:02" */
function exactly(time: number, now = present()): string {
  // A colon is the sign that the clock time is already told; without one it is added.
  const told = when(time, now)
  return told.includes(':') ? told : `${told} ${clock(time)}`
}

/**
 * Units across the drawing and steps of the slider alike, so a share of 0.25 is 250 in both.
 */
const FINE = 1000
const ASK_MS = 60

function Track() {
  // The right end is the present, so the scale is also made anew when minute changes.
  const scale = useMemo(() => scaleOf(tally.value!), [tally.value, minute.value])
  const here = at.value ? scale.of(at.value) : 1
  // Kept in a ref, so that the timer outlives a redraw and setting it causes none.
  const asked = useRef({ time: 0, timer: undefined as ReturnType<typeof setTimeout> | undefined })

  const drag = (to: number) => {
    isDragging.value = true
    clearTimeout(asked.current.timer)
    const ask = () => {
      asked.current.time = Date.now()
      if (to >= 1) return toNow()
      const lies = scale.lies(to)
      void ('number' in lies ? toNumber(lies.number) : toMoment(lies.time))
    }
    // At most one ask goes out in 60 ms. If the last was 20 ms ago, this one waits 40; a further
    // move replaces it but keeps the same due time, so a steady drag still asks on its way, and
    // the final place is asked for too.
    asked.current.timer = setTimeout(ask, Math.max(0, asked.current.time + ASK_MS - Date.now()))
  }
  // A stroke from the bottom upwards: a share of 0.25 and a height of 0.5 give "M250.0 20v-10.0".
  const bar = (x: number, high: number) => `M${(x * FINE).toFixed(1)} 20v${(-20 * high).toFixed(1)}`
  const mine = apart.value?.own ?? changes.value
  // Where saves stand by their numbers, the main line's would stand among these.
  const theirs = 'time' in scale.lies(0) && apart.value?.theirs
  const label = at.value ? `${capital(saveCalled(at.value))} ${about()}` : `Now ${about()}`
  return (
    <div class="track" style={{ '--at': `${here * 100}%` }}>
      <svg viewBox={`0 0 ${FINE} 20`} preserveAspectRatio="none" aria-hidden="true">
        <path class="axis" d={`M0 20H${FINE}`} />
        <path d={scale.bars.map(({ at: x, high }) => bar(x, high)).join('')} />
        {theirs && <path class="theirs" d={theirs.map(one => bar(scale.of(one), 0.95)).join('')} />}
        {mine && <path class="mine" d={mine.map(one => bar(scale.of(one), 0.95)).join('')} />}
      </svg>
      {scale.labels.map(({ at: x, text }, index) => (
        <span key={x} class={index % 2 === 1 ? 'wide' : ''} style={{ left: `${x * 100}%` }}>
          {text}
        </span>
      ))}
      <span class="end">Now</span>
      <i class="head-at" />
      <input
        type="range"
        min="0"
        max={FINE}
        value={here * FINE}
        aria-label="Time"
        aria-valuetext={label}
        onInput={event => drag(Number(event.currentTarget.value) / FINE)}
        onChange={() => (isDragging.value = false)}
      />
    </div>
  )
}

/** Where things stand on the line, from 0 at the first save to 1 at Now. */
type Scale = {
  bars: { at: number; high: number }[]
  labels: { at: number; text: string }[]
  of(save: Pick<Save, 'signature' | 'version' | 'date'>): number
  /** What lies there: a save by its number, or a moment. */
  lies(at: number): { number: number } | { time: number }
}

const DAY = 86_400_000
/** A line with fewer days or saves than this shows each save; else most of it would be empty. */
const FEW_DAYS = 14
const FEW_SAVES = 60
/**
 * Holds for both scales: by number the bars are spread over the saves, by time several days share
 * a bar.
 */
const MOST_BARS = 180
/**
 * Share of the width that a label needs to itself.
 */
const LEAST_APART = 0.12

type Day = { time: number; saves: number }

export function scaleOf({ tip, tally }: Tally, now = present()): Scale {
  const days = Object.entries(tally.days)
    .map(([name, saves]): Day => ({ time: timeOfDay(name), saves }))
    .sort((a, b) => a.time - b.time)
  const first = days[0]?.time ?? now
  // Either is enough: 40 saves over two years go by number, and so do 500 within three days. An
  // empty tally has first equal to now and goes there too, so byDay has at least one day and a
  // span that is not 0 to divide by.
  return tip <= FEW_SAVES || now - first < FEW_DAYS * DAY ? bySave(tip, days, now) : byDay(days, first, now)
}

/** A day of the tally: its month counts from 0. */
function timeOfDay(name: string): number {
  const [y, m, d] = name.split('-').map(Number)
  return new Date(y!, m!, d!).getTime()
}

function bySave(tip: number, days: Day[], now: number): Scale {
  // One place more than there are saves leaves the right end to Now: of 5 saves, the last stands
  // at 5/6.
  const end = tip + 1
  // With 900 saves there are 180 bars, the first at save 5, the next at save 10.
  const shown = Math.min(tip, MOST_BARS)
  let before = 0
  const labels = days.map(({ time, saves }) => {
    // A label stands at the first save of its day. Days with 3 and 2 saves get theirs at 1/6 and
    // 4/6, which needs the days in order.
    const at = (before + 1) / end
    before += saves
    return { at, text: day(time, now) }
  })
  return {
    bars: Array.from({ length: shown }, (_, index) => ({ at: (((index + 1) / shown) * tip) / end, high: 0.5 })),
    labels: spaced(labels),
    // Just before the save that brought it along.
    of: save => ((broughtBy(save)?.version ?? save.version + 0.5) - 0.5) / end,
    // Turns the share back into the nearest number. The far left would round to 0, and saves begin
    // at 1.
    lies: at => ({ number: Math.max(1, Math.round(at * end)) }),
  }
}

function byDay(days: Day[], first: number, now: number): Scale {
  const span = now - first
  // Whole days for a bar: 4018 days over 180 bars are 22.3, so each covers 23.
  const wide = Math.ceil(span / DAY / MOST_BARS) * DAY
  const sums = new Map<number, number>()
  for (const { time, saves } of days) {
    // Days are counted from the first one, and a stretch without saves gets no entry and so no
    // bar.
    const bar = Math.floor((time - first) / wide)
    sums.set(bar, (sums.get(bar) ?? 0) + saves)
  }
  // Heights go by the root of the share of the fullest bar, so that small ones can still be seen:
  // 1 save beside 100 gives 0.2 + 0.8 × 0.1 = 0.28.
  const most = Math.max(...sums.values())
  // The middle of the newest bar can lie after now, and a save without a date counts as 1970,
  // before the first day. Both are held at the ends.
  const within = (at: number) => Math.min(1, Math.max(0, at))
  return {
    bars: [...sums].map(([bar, saves]) => ({
      at: within(((bar + 0.5) * wide) / span),
      high: 0.2 + 0.8 * Math.sqrt(saves / most),
    })),
    labels: spaced(marksBetween(first, now).map(({ time, text }) => ({ at: within((time - first) / span), text }))),
    of: save => within((timeOf(save) - first) / span),
    lies: at => ({ time: first + at * span }),
  }
}

/** The beginnings of days, months or years, whichever are few enough to read. */
function marksBetween(first: number, now: number): { time: number; text: string }[] {
  const days = (now - first) / DAY
  // The first mark stands at the start itself, even in the middle of a month or year. Above 700
  // days the marks are years, above 60 months, else they are a week apart.
  const marks = [{ time: first, text: days > 700 ? year(first) : days > 60 ? month(first) : day(first, now) }]
  const next = new Date(first)
  // From midnight on, the later marks fall on the beginning of a day. Stepping by the calendar
  // also carries December over into January.
  next.setHours(0, 0, 0, 0)
  for (;;) {
    if (days > 700) next.setFullYear(next.getFullYear() + 1, 0, 1)
    else if (days > 60) next.setMonth(next.getMonth() + 1, 1)
    else next.setDate(next.getDate() + 7)
    const time = next.getTime()
    // Each step moves next forward, so this ends the loop; a mark at the present itself is left
    // out.
    if (time >= now) return marks
    marks.push({ time, text: days > 700 ? year(time) : days > 60 ? month(time) : day(time, now) })
  }
}

/** Leaves out labels that would run into the one before, or into "Now". */
function spaced(labels: Scale['labels']): Scale['labels'] {
  let last = Number.NEGATIVE_INFINITY
  return labels.filter(({ at }) => {
    // Measured from the last label that was kept, not the last one seen: of 0, 0.05 and 0.13 the
    // middle one goes and the third stays. Beyond 0.88 none is kept.
    if (at - last < LEAST_APART || at > 1 - LEAST_APART) return false
    last = at
    return true
  })
}
