import { useMemo, useRef } from 'preact/hooks'
import { count } from '../counts-and-sizes.ts'
import { day, exactly, minute } from '../dates.ts'
import { nameOf } from '../paths.ts'
import { inOwnOrder, makerOf } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { titleOf } from '../save-title.ts'
import { apart, line } from '../state/apart.ts'
import { changes, compared, isAlone, mayMove, move } from '../state/file-versions.ts'
import { file } from '../state/place.ts'
import {
  at,
  isDragging,
  isSeeking,
  newest,
  tally,
  timeOf,
  toMoment,
  toNow,
  toNumber,
  unfound,
} from '../state/time-line.ts'
import { scaleOf } from '../time-line-scale.ts'
import { FileVersions } from './file-versions.tsx'
import { Icon } from './icon.tsx'
import { Pick } from './pick.tsx'

/** Time from the first save to now, or the versions of one file. */
export function TimeLine() {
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
    const about = earlier ? `beside save ${earlier.version}, ${exactly(timeOf(earlier))}` : ''
    return <Place name={later ? `Save ${later.version}` : 'Now'} about={about} />
  }
  if (isSeeking.value) return 'Looking for the save'
  if (unfound.value) return `That did not work. ${sentence(unfound.value)}`
  return <Place name={at.value ? `Save ${at.value.version}` : 'Now'} about={about()} />
}

const Place = ({ name, about }: { name: string; about: string }) => (
  <>
    <b>{name}</b> <span class="soft">{about}</span>
  </>
)

function about(): string {
  const save = at.value
  if (save)
    return `of ${newest.value!.version}, ${exactly(timeOf(save))}, ${inOwnOrder(titleOf(save)) || makerOf(save)}`
  if (apart.value?.left) {
    const { own, left } = apart.value
    if (own.length === 0) return `on ${line.value}, all of which is in the main line`
    return `on ${line.value}, ${count(own.length, 'save')} since it left the main line, ${day(timeOf(left))}`
  }
  const last = newest.value!
  return `after save ${last.version}, ${makerOf(last)}, ${exactly(timeOf(last))}`
}

const FINE = 1000
const ASK_MS = 60

function Track() {
  const scale = useMemo(() => scaleOf(tally.value!), [tally.value, minute.value])
  const here = at.value ? scale.of(at.value) : 1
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
    asked.current.timer = setTimeout(ask, Math.max(0, asked.current.time + ASK_MS - Date.now()))
  }
  const bar = (x: number, high: number) => `M${(x * FINE).toFixed(1)} 20v${(-20 * high).toFixed(1)}`
  const mine = apart.value?.own ?? changes.value
  // Where saves stand by their numbers, the main line's would stand among these.
  const theirs = 'time' in scale.lies(0) && apart.value?.theirs
  const label = at.value ? `Save ${at.value.version} ${about()}` : `Now ${about()}`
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
