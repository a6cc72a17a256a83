import { useEffect } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { compareTexts, type Pair, placesIn } from '../compare-texts.ts'
import { folderOf, isPicture, nameOf } from '../paths.ts'
import { useAnswer } from '../state/answer.ts'
import { changed, clashes } from '../state/changes.ts'
import { beginningOf, placeOf, type Version } from '../state/content.ts'
import { inTurn } from '../state/in-turn.ts'
import { choose } from '../state/place.ts'
import { type Change, versionsOf } from '../state/sides.ts'
import { newest, shown } from '../state/time.ts'
import { count, size } from '../words.ts'
import { whatOf } from './file-row.tsx'
import { Rows } from './rows.tsx'
import { filesOf } from './save-list.tsx'
import { Both } from './texts.tsx'
import { Thumb } from './thumb.tsx'

const TILE_HEIGHT = 190
const TILE_LEAST = 270

/** Every change at a glance. */
export function Overview() {
  const save = shown.value
  const { answer = [] } = useAnswer(() => (save ? filesOf(save) : Promise.resolve([])), [save?.signature])
  const files: Change[] = save
    ? answer
    : (changed.value ?? []).map(({ rel, change, from }) => ({ path: rel, change, ...(from && { from }) }))
  const base = save
    ? save.version > 1
      ? `Before save ${save.version}`
      : ''
    : newest.value && `Since save ${newest.value.version}`
  if (files.length === 0)
    return <section class="stage quiet">{!save && clashes.value.length > 0 && <ChooseFirst />}</section>
  return (
    <section class="stage" aria-label="What changed">
      <div class="head">
        <span class="grow soft cut">
          {save
            ? 'Before this save on the left, after it on the right.'
            : `${base}: the earlier version is on the left, today's on the right.`}
        </span>
      </div>
      <Rows class="sheet" label="What changed" items={files} height={TILE_HEIGHT} least={TILE_LEAST} gap={12}>
        {change => <Tile key={change.path} change={change} />}
      </Rows>
    </section>
  )
}

function ChooseFirst() {
  useEffect(() => {
    const [first] = clashes.peek()
    // On a narrow window the list comes first.
    if (first && innerWidth > 620) choose(first.path)
  }, [])
  return null
}

function Tile({ change }: { change: Change }) {
  const save = shown.value
  const { earlier, later } = versionsOf(change, save)
  const stamp = save ? undefined : changed.value
  const { answer } = useAnswer(
    () =>
      inTurn(
        () => true,
        () => glance(earlier, later),
      ),
    [change.path, save?.signature, newest.value?.signature, stamp],
  )
  const gone = change.change === 'D'
  return (
    <li>
      <button type="button" class="change" title={change.path} onClick={() => choose(change.path)}>
        {answer?.words ? (
          <span class="words">
            {answer.words.map((pair, at) => (
              <span key={at}>
                <Both pair={pair} />
              </span>
            ))}
          </span>
        ) : (
          <span class={gone ? 'pair gone' : 'pair'}>
            {earlier && <Thumb of={earlier} size={512} alt="before" />}
            {later && <Thumb of={later} size={512} stamp={stamp} alt="after" />}
          </span>
        )}
        <span class="name">
          <b class="grow cut">{nameOf(change.path)}</b>
          <small>{aboutOf(change, answer)}</small>
        </span>
      </button>
    </li>
  )
}

type Glance = { words?: Pair[]; places?: number; before?: number; after?: number }

const LINES = 6

async function glance(earlier: Version | undefined, later: Version | undefined): Promise<Glance> {
  const [one, other] = await Promise.all([earlier && placeOf(earlier), later && placeOf(later)])
  const sizes = await Promise.all([one, other].map(place => place && velloran.statFile(place)))
  const [before, after] = sizes.map(found => (found ? found.size : undefined))
  const seen = { ...(before !== undefined && { before }), ...(after !== undefined && { after }) }
  if (!one || !other || isPicture(other) || Math.max(before ?? 0, after ?? 0) > GLANCE_MOST) return seen
  if ((await beginningOf(one)) === undefined || (await beginningOf(other)) === undefined) return seen
  const parts = compareTexts(await velloran.readFile(one), await velloran.readFile(other))
  const words = parts.flatMap(part => ('changed' in part ? part.changed : []))
  return words.length > 0 ? { ...seen, words: words.slice(0, LINES), places: placesIn(parts) } : seen
}

const GLANCE_MOST = 500_000

function aboutOf({ path, change }: Change, { places, before, after }: Glance = {}): string {
  if (places) return count(places, 'place')
  const what = whatOf(change)
  const weight = size(after ?? before)
  if (what) return weight ? `${what}, ${weight}` : what
  if (before === undefined || after === undefined) return folderOf(path)
  const [old, now] = [size(before), size(after)]
  const unit = now.replace(/^[\d.]+/, '')
  return old === now ? now : `${old.endsWith(unit) ? old.slice(0, -unit.length) : old} → ${now}`
}
