/*
 * Draws a clash with a comparison on top and a button for each way to settle it. `inOrder` sorts
 * the choices once, and that order is shared: the buttons, the numbers on them, the comparison and
 * `keepNumber` all count along it, so changing the sort changes what the keys do. A press hands
 * over to `keep` or `keepBoth`, and the signals `settling` and `settled` bring back what is under
 * way and what was refused. Setting `together` to the path swaps the whole view for `Together`.
 */
import type { ComponentChildren } from 'preact'
import { useState } from 'preact/hooks'
import type { Clash } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { mayBeText } from '../file-kinds.ts'
import { nameOf, onDisk } from '../paths.ts'
import { capital } from '../people-names.ts'
import { clashes } from '../state/changes.ts'
import {
  type Choice,
  choicesOf,
  keep,
  keepBoth,
  mayKeepAll,
  peopleIn,
  settled,
  settling,
  together,
} from '../state/clash.ts'
import { project } from '../state/place.ts'
import type { Version } from '../state/version-content.ts'
import { ToFolders } from './cannot-save.tsx'
import { ChosenFileHead } from './chosen-file-head.tsx'
import { Compare } from './compare/compare.tsx'
import type { Side } from './compare/compare-ways.tsx'
import { later, useAnswer } from './loading.tsx'
import { Refusal } from './notes.tsx'
import { Thumbnail } from './thumbnail.tsx'

const Together = later(async () => (await import('../loaded-later.ts')).Together)

/** A file in two versions. Each way out shows the files that it leaves. */
export function TwoVersions({ clash }: { clash: Clash }) {
  const choices = inOrder(clash)
  // After `settledTwice` the deletions and changes are no longer told apart, and everybody in the
  // choices is named in one sentence.
  const story = clash.settledTwice ? `${capital(peopleIn(choices))} chose differently` : whatHappened(choices)
  const many = choices.length
  const isBusy = settling.value.has(clash.path)
  /** Of more than two versions, the one on the left is that whose button one comes to. */
  const [seen, see] = useState(0)
  // The right side is fixed at the last choice, so the left may go no further than the one before
  // it. With three choices `seen` is 0 or 1; if the clash then shrinks to two, a `seen` of 1 is
  // held down to 0. Fewer than two choices would leave no left side.
  const left = choices[Math.min(seen, many - 2)]!
  // With exactly two choices `left` is the first, so `choices[1]` is the remaining one, and one's
  // own if either is.
  if (together.value === clash.path && many === 2)
    return <Together clash={clash} theirs={left} yours={choices[1]!} heads={choices.map(headOf)} />
  return (
    <section class="stage" aria-label={nameOf(clash.path)} data-place={onDisk(project.value!, clash.path)}>
      <ChosenFileHead path={clash.path} about={isBusy ? 'Keeping it' : `${story}.`} />
      <Compare earlier={sideOf(left)} later={sideOf(choices[many - 1]!)} stamp={clash} />
      <Refusal of={settled}>
        {settled.refused.value?.code === 'drops_later_saves' && (
          <button type="button" onClick={settleAnyway}>
            Keep it anyway
          </button>
        )}
        {settled.refused.value?.error.includes('outside what this copy keeps') && <ToFolders />}
      </Refusal>
      <fieldset class="ways" aria-label="Which version stays?" disabled={isBusy} aria-busy={isBusy}>
        {choices.map((choice, at) => (
          <Way
            key={choice.by ?? choice.word}
            title={choice.of ? `Keep ${whose(choice)}` : 'Delete it'}
            number={at + 1}
            act={() => keep(clash, choice)}
            come={() => at < many - 1 && see(at)}
          >
            <small>{whatStays(choices.filter(one => one !== choice))}</small>
            {choice.of && <Files of={[[nameOf(clash.path), choice.of]]} stamp={clash} />}
          </Way>
        ))}
        {mayKeepAll(clash) && (
          <Way title={many > 2 ? 'Keep all' : 'Keep both'} number={many + 1} act={() => keepBoth(clash)}>
            <small>As {many > 2 ? many : 'two'} files.</small>
            <Files of={choices.map(choice => [capital(whose(choice)), choice.of!])} stamp={clash} />
          </Way>
        )}
        {/* It has its place before the texts are read: the others would move away from under the mouse. */}
        {mayKeepAll(clash) && many === 2 && mayBeText(clash.path) && (
          <TogetherWay clash={clash} theirs={left} yours={choices[1]!} />
        )}
      </fieldset>
    </section>
  )
}

/** So many are looked at one by one. */
const FEW = 3

/** Cameras count alike: two people's photographs may all have the same names. */
export function KeepBothOfAll() {
  // Clashes that are already being settled are left out, so the number on the button is what a
  // press would still start.
  const alike = clashes.value.filter(one => mayKeepAll(one) && !settling.value.has(one.path))
  if (alike.length <= FEW) return null
  return (
    <div class="save">
      <button type="button" onClick={() => keepBoth(...alike)}>
        Keep both of all {count(alike.length, 'file')}
      </button>
    </div>
  )
}

/** From left to right: those of others first, one's own last. */
const inOrder = (clash: Clash): Choice[] => choicesOf(clash).sort((a, b) => Number(a.isMine) - Number(b.isMine))

/** What the keys 1, 2 and 3 choose. */
export function keepNumber(clash: Clash, number: number): void {
  const choices = inOrder(clash)
  // Keys count from 1. With two choices, 1 and 2 keep one of them and 3 keeps both, if
  // `mayKeepAll` allows that; a number beyond these finds no choice and does nothing.
  const choice = choices[number - 1]
  if (choice) keep(clash, choice)
  else if (number === choices.length + 1 && mayKeepAll(clash)) keepBoth(clash)
}

/**
 * A choice without `of` is a deletion. It gives no side, which `Compare` takes as a file that did
 * not exist.
 */
const sideOf = (choice: Choice): Side | undefined => choice.of && { of: choice.of, title: headOf(choice), about: '' }
/**
 * Passes the four arguments on as they were and adds `true` as a fifth. The button for it appears
 * only after the refusal `drops_later_saves`.
 */
const settleAnyway = () => settled.again((at, paths, word, by) => [at, paths, word, by, true])

/** "You", "Ben", "14:02" */
const headOf = ({ who, isMine, at }: Choice): string => at ?? (isMine ? 'You' : capital(who))

/** "yours", "Ben's", "that of 14:02" */
const whose = ({ who, isMine, at }: Choice): string => (at ? `that of ${at}` : isMine ? 'yours' : `${who}'s`)

/** "You and Ben changed it", "You deleted it, Ben changed it" */
function whatHappened(choices: Choice[]): string {
  const [changed, deleted] = [choices.filter(({ of }) => of), choices.filter(({ of }) => !of)]
  // An empty group adds nothing, so no stray comma appears when everybody changed the file.
  const said = [
    ...(deleted.length > 0 ? [`${peopleIn(deleted)} deleted it`] : []),
    ...(changed.length > 0 ? [`${peopleIn(changed)} changed it`] : []),
  ].join(', ')
  return capital(said)
}

/**
 * Tells what becomes of the versions that a button does not keep. `others` must hold at least one,
 * which is so as long as the clash has two choices.
 */
function whatStays(others: Choice[]): string {
  if (others.length > 1) return 'The others stay in the history.'
  // The only other choice was a deletion, so there is no second version to speak of.
  if (!others[0]!.of) return 'The file stays.'
  return `${capital(whose(others[0]!))} stays in the history.`
}

/**
 * Without `number` no key is shown. `off` disables this one button, apart from the fieldset that
 * disables them all, and `come` runs on pointer and on focus, so the keyboard changes the
 * comparison too.
 */
type WayGiven = {
  title: string
  number?: number
  off?: boolean
  act(): void
  come?(): void
  children: ComponentChildren
}

function Way({ title, number, off, act, come, children }: WayGiven) {
  return (
    <button type="button" disabled={off} onClick={act} onPointerEnter={come} onFocus={come}>
      <b>{title}</b>
      {number !== undefined && <kbd>{number}</kbd>}
      {children}
    </button>
  )
}

/** Both changes of a text in one file. */
function TogetherWay({ clash, theirs, yours }: { clash: Clash; theirs: Choice; yours: Choice }) {
  // `places` is undefined while the texts are being read and also if that fails; the button stays
  // disabled in both cases, and only `failed` changes its words.
  const { answer: places, failed } = useAnswer(
    async () => (await import('../loaded-later.ts')).placesToChoose(clash, theirs, yours),
    [clash],
  )
  const { path } = clash
  // The 4 can be fixed because this button is drawn only beside two choices and "Keep both", which
  // take 1 to 3.
  return (
    <Way title="Put them together" number={4} off={places === undefined} act={() => (together.value = path)}>
      <small>{failed ? 'These two can’t be.' : 'Both changes in one.'}</small>
      <span class="get">
        <span>
          <Thumbnail of={{ path }} stamp={clash} />
          <span class="cut">{places ? `${count(places, 'choice')} to make` : nameOf(path)}</span>
        </span>
      </span>
    </Way>
  )
}

/**
 * The names serve as keys, so they should differ within one list. From three versions on, only the
 * thumbnails are shown.
 */
function Files({ of, stamp }: { of: [name: string, version: Version][]; stamp: Clash }) {
  return (
    <span class="get">
      {of.map(([name, version]) => (
        <span key={name}>
          <Thumbnail of={version} stamp={stamp} />
          {of.length < 3 && <span class="cut">{name}</span>}
        </span>
      ))}
    </span>
  )
}
