/*
 * Shows a clash and settles it. choicesOf turns the clash into a list of choices with one's own
 * last, and that order decides the sides of the comparison, the numbers on the buttons and what
 * keepNumber does. Each button and key ends in settle, which sends the choice, closes the file if
 * it was accepted and refreshes the shared state. Two texts can first be put together on their
 * path, after which the file is kept as it lies there. refreshMe has to have run before a choice
 * can count as one's own.
 */
import { signal } from '@preact/signals'
import { type Clash, velloran } from '../bridge.ts'
import { nameOf } from '../paths.ts'
import { action, type Refused } from '../state/action.ts'
import { refreshChanges } from '../state/changes.ts'
import type { Version } from '../state/content.ts'
import { choose, project } from '../state/place.ts'
import { refreshProjects } from '../state/projects.ts'
import { checkCloud } from '../state/sending.ts'
import { refreshTime } from '../state/time.ts'
import { listed } from '../words.ts'
import { Compare } from './compare.tsx'
import { Refusal } from './note.tsx'
import type { Side } from './side.tsx'
import { StageHead } from './stage-head.tsx'
import { Thumb } from './thumb.tsx'
import { comparing } from './ways.tsx'

/** One version, and what keeps it. */
type Choice = { who: string; isMine: boolean; of: Version | undefined; word: 'kept' | 'other'; by?: string }

/**
 * The first word of one's name in small letters. While it is empty, no version is taken for one's
 * own.
 */
const me = signal('')
export async function refreshMe(): Promise<void> {
  // "Ann Lee" gives "ann". Splitting at "<" too copes with a name that is followed directly by an
  // address in brackets. An empty answer still splits into one empty string, so there is a first
  // part.
  me.value = (await velloran.vaultWhoAmI()).trim().split(/[\s<]/, 1)[0]!.toLowerCase()
}

/** The versions of a clash: everybody else's first, one's own last. */
export function choicesOf({ path, kept, versions, here }: Clash): Choice[] {
  // A deleted version has no of and is later shown as "no file". The kept one is read from the
  // path when it lies there, else from its save.
  const all: Choice[] = [
    {
      who: kept.label,
      isMine: false,
      word: 'kept',
      of: kept.deleted ? undefined : here === 'kept' ? { path } : { path, save: kept.save },
    },
    ...versions.map(
      ({ label, at, deleted }): Choice => ({
        who: label,
        isMine: false,
        word: 'other',
        of: deleted || at === null ? undefined : { path: at },
        ...(at !== null && { by: at }),
      }),
    ),
  ]
  // Labels count from their start, so "ann" finds both "Ann" and "Ann 2".
  const mine = all.filter(({ who }) => me.value !== '' && who.toLowerCase().startsWith(me.value))
  // With no match or several it is unclear which is one's own, so none is marked and the order
  // stays: kept first.
  if (mine.length !== 1) return all
  return [...all.filter(one => one !== mine[0]), { ...mine[0]!, isMine: true }]
}

const whose = ({ who, isMine }: Choice, other = false) => (isMine ? (other ? 'Yours' : 'yours') : `${who}'s`)

/** A file in two versions: each way out shows the files that it leaves. */
export function ClashStage({ clash }: { clash: Clash }) {
  const choices = choicesOf(clash)
  // With three choices the middle one is not in the comparison, though it has its own button.
  const [first, second] = [choices[0]!, choices.at(-1)!]
  const side = (choice: Choice): Side | undefined =>
    choice.of && { of: choice.of, title: choice.isMine ? 'You' : choice.who, about: '' }
  // Turned round so that "you" comes first in the sentence, while it is last among the choices.
  const who = listed(choices.map(({ who: name, isMine }) => (isMine ? 'you' : name)).reverse())
  return (
    <section class="stage" aria-label={nameOf(clash.path)}>
      <StageHead path={clash.path} about={`${who.charAt(0).toUpperCase()}${who.slice(1)} both changed it.`} />
      <Compare earlier={side(first)} later={side(second)} stamp={clash} />
      <Refusal of={settle}>
        {settle.refused.value?.code === 'drops_later_saves' && (
          <button type="button" onClick={() => settle(...lastChoice!, true)}>
            Keep it anyway
          </button>
        )}
      </Refusal>
      <fieldset class="ways" aria-label="Which version stays?">
        {choices.map((choice, at) => (
          <Way
            key={choice.by ?? choice.word}
            title={`Keep ${whose(choice)}`}
            keyed={at + 1}
            act={() => keep(clash, choice)}
          >
            <small>{leftText(choices.filter(one => one !== choice))}</small>
            <Files of={[[clash.path, choice.of]]} />
          </Way>
        ))}
        <Way
          title={choices.length > 2 ? 'Keep all' : 'Keep both'}
          keyed={choices.length + 1}
          act={() => keepBoth(clash)}
        >
          <small>As {choices.length > 2 ? `${choices.length}` : 'two'} files.</small>
          <Files of={choices.map(choice => [choice.word === 'kept' ? clash.path : (choice.by ?? ''), choice.of])} />
        </Way>
        {comparing.value === 'texts' && choices.length === 2 && <Together clash={clash} />}
      </fieldset>
    </section>
  )
}

/**
 * Gets the choices that the button would not keep. Of two, keeping Ben's says "Yours stays in the
 * history."
 */
function leftText(others: Choice[]): string {
  if (others.length > 1) return 'The others stay in the history.'
  return `${whose(others[0]!, true)} stays in the history.`
}

type WayGiven = { title: string; keyed?: number; act(): void; children: preact.ComponentChildren }

function Way({ title, keyed, act, children }: WayGiven) {
  return (
    <button type="button" onClick={act} disabled={settle.busy.value}>
      <b>{title}</b>
      {keyed !== undefined && <kbd>{keyed}</kbd>}
      {children}
    </button>
  )
}

function Files({ of }: { of: [name: string, version: Version | undefined][] }) {
  return (
    <span class="get">
      {of.map(([name, version]) => (
        <span key={name}>
          {version && <Thumb of={version} />}
          <span class="cut">{version ? nameOf(name) : 'no file'}</span>
        </span>
      ))}
    </span>
  )
}

/** Texts can be merged on their path, and then kept as they lie there. */
function Together({ clash }: { clash: Clash }) {
  // Compared with this clash's path, so that a merge done for one file does not offer "Use the
  // file as it is" on another.
  const merged = together.done.value === clash.path
  return (
    <Way
      title={merged ? 'Use the file as it is' : 'Put them together'}
      act={() => (merged ? settle(clash.path, 'file', {}) : together(clash.path))}
    >
      <small>
        {merged ? 'Open it first, and choose where both changed the same line.' : 'Both changes in one text.'}
      </small>
    </Way>
  )
}

const done = signal<string | undefined>()
const together = Object.assign(
  action(async (path: string) => {
    const answer = await velloran.vaultThree(project.peek()!, path)
    if (answer.ok) done.value = path
    return answer
  }),
  { done },
)

type Word = 'kept' | 'other' | 'both' | 'file'
/**
 * What settle was last called with. "Keep it anyway" spreads it and adds true as confirm; it
 * stands under a refusal of settle, so a call has filled this by then.
 */
let lastChoice: [path: string, word: Word, options: { by?: string }] | undefined

export const settle = action(async (path: string, word: Word, options: { by?: string }, confirm?: boolean) => {
  lastChoice = [path, word, options]
  // confirm is sent only when it is true; a first try goes without it and can be refused with
  // drops_later_saves.
  const answer = await velloran.vaultSettle(project.peek()!, [path], word, { ...options, ...(confirm && { confirm }) })
  // After a refusal the file stays chosen, or its reason would vanish with the stage.
  if (answer.ok) choose(undefined)
  // Runs after a refusal as well, and the answer is handed on once all four are through.
  await Promise.all([refreshChanges(), refreshTime(), refreshProjects(), checkCloud()])
  return answer as Refused | typeof answer
})

/**
 * by names the one version that is meant among the others. The kept version has none, and the key
 * is then left out rather than sent as undefined.
 */
const keep = ({ path }: Clash, { word, by }: Choice) => settle(path, word, by === undefined ? {} : { by })
const keepBoth = ({ path }: Clash) => settle(path, 'both', {})

/** What the keys 1, 2 and 3 choose. */
export function keepNumber(clash: Clash, number: number): void {
  // Built by the same function as the buttons, so a key and the number on its button mean the same
  // choice.
  const choices = choicesOf(clash)
  // Keys count from 1. With two choices, 3 finds nothing here and equals 2 + 1, so both are kept;
  // 4 does nothing.
  const choice = choices[number - 1]
  if (choice) void keep(clash, choice)
  else if (number === choices.length + 1) void keepBoth(clash)
}
