/*
 * Draws a sheet of tiles, one for each changed file, with its state before and after. Overview
 * first settles what is compared: the main line with another one, a save with what came before it,
 * or the unsaved changes with the save they stand on. Each Tile takes its two versions from that
 * choice and has glance look for changed words or PDF pages, with thumbnails where there are none.
 * The functions changeShown and offerClash read signals with peek, so the needs listed where they
 * are used decide when they run again.
 */
import { useLayoutEffect, useRef } from 'preact/hooks'
import { type Save, velloran } from '../bridge.ts'
import { compareTexts, type Pair, placesIn } from '../compare-texts.ts'
import { count, size } from '../counts-and-sizes.ts'
import { isPdf, isPicture } from '../file-kinds.ts'
import { folderOf, formerly, nameOf, onDisk } from '../paths.ts'
import { capital } from '../people-names.ts'
import { type Change, changed, clashes, filesOf, older, stoodOn, versionsOf } from '../state/changes.ts'
import { besideTold } from '../state/clash.ts'
import { inTurn } from '../state/in-turn.ts'
import { isNarrow } from '../state/look.ts'
import { choose, project } from '../state/place.ts'
import { save as saveChanges } from '../state/saving.ts'
import { latest, newest, saveCalled, shown, toSave } from '../state/time-line.ts'
import { isShownPdf, placeForLook, textAt, type Version, weightOf } from '../state/version-content.ts'
import { apart, line } from './apart.tsx'
import { Both } from './compare/texts.tsx'
import { whatOf } from './file-row.tsx'
import { Rows } from './list.tsx'
import { useAnswer } from './loading.tsx'
import { SmallPicture, Thumbnail } from './thumbnail.tsx'

const TILE_HEIGHT = 190
/**
 * Rows reckons the columns from this. In a list 900 wide with a gap of 12, (900 + 12) / (270 + 12)
 * is 3.2, so three tiles share the width.
 */
const TILE_LEAST = 270
/** Among so many saves one is looked for that changed a file. */
const LATE = 12

/** Every change at a glance: of the save looked at, or since the last one. Where that is nothing, what that one changed. */
export function Overview() {
  // Also false while the changes are not read yet, as undefined is not 0, so that no save is put
  // forward too early.
  const isSaved = changed.value?.length === 0 && clashes.value.length === 0
  const { answer } = useAnswer(changeShown, [shown.value?.signature, isSaved, newest.value?.signature])
  const beside = !shown.value && isSaved && apart.value?.files.length ? apart.value : undefined
  // Undefined stands for two cases, the two lines side by side and the unsaved changes; beside
  // tells them apart. Until the answer is there, the newest save holds the place.
  const save = beside ? undefined : (shown.value ?? (isSaved ? (answer?.save ?? newest.value) : undefined))
  // Before anything else is drawn, which would take the keyboard.
  useLayoutEffect(offerClash, [clashes.value])
  // While they are saved, they stay beside what they were compared with.
  const since = useRef<string | undefined>(undefined)
  if (!saveChanges.busy.value) since.current = stoodOn.value?.signature
  const files: Change[] = beside
    ? beside.files
    : save
      ? (answer?.files ?? [])
      : (changed.value ?? []).map(({ rel, change, from }) => ({ path: rel, change, ...(from && { from }) }))
  // Also the case while the files of a save are still on their way. Past this line there is at
  // least one file, which told relies on: its test for new files would be true of an empty list.
  if (files.length === 0) return <section class="stage" aria-label="What changed" />
  return (
    <section class="stage" aria-label="What changed">
      <div class="head">
        <span class="grow soft cut">
          {beside ? `The main line is on the left, ${line.value} on the right.` : told(save, files)}
        </span>
      </div>
      <Rows class="sheet" label="What changed" items={files} height={TILE_HEIGHT} least={TILE_LEAST} gap={12}>
        {change => (
          <Tile
            key={change.path}
            change={change}
            save={save}
            base={beside?.main.signature ?? (save ? undefined : since.current)}
          />
        )}
      </Rows>
    </section>
  )
}

/** Of the save looked at, or of the newest one that changed a file of somebody's. */
async function changeShown(): Promise<{ save: Save; files: Change[] } | undefined> {
  if (shown.peek()) return { save: shown.peek()!, files: await filesOf(shown.peek()!) }
  // What a clash set aside is in the list, too, and may be its latest.
  let save = newest.peek()
  // Goes back along the first parents, 12 saves at most. It also ends where a save has no parent
  // or the parent is not in latest, and then there is no answer.
  for (let looked = 0; save && looked < LATE; looked++) {
    const files = await filesOf(save)
    if (files.length > 0) return { save, files }
    const [before] = save.parents
    save = latest.peek()?.find(({ signature }) => signature === before)
  }
  return undefined
}

function told(save: Save | undefined, files: Change[]): string {
  if (!save && !newest.value) return 'These files are in no save yet.'
  const isNew = files.every(({ change }) => change === 'A')
  const before = older.value ? `in save ${older.value.on}` : 'last saved'
  if (!save) return isNew ? 'These files are new.' : `As ${before} on the left, as it is now on the right.`
  const isLast = save.signature === newest.value?.signature
  const which = shown.value ? capital(saveCalled(save)) : isLast ? 'The last save' : 'The last save that changed files'
  return isNew ? `${which}: these files were new.` : `${which}: before it on the left, after it on the right.`
}

let offered = ''

/** Shows a file in two versions by itself, once, except where the list fills the window. */
function offerClash(): void {
  const open = clashes.peek()
  const all = open.map(({ path }) => path).join('\n')
  // Returns before the paths are remembered, so a clash that came up during a look back or in a
  // narrow window can still be offered later.
  if (all === offered || shown.peek() || isNarrow.peek()) return
  // Also written when no clash is left, so that the same file is offered again if it comes to be
  // in two versions once more.
  offered = all
  if (open[0]) choose(open[0].path)
}

function Tile({ change, save, base }: { change: Change; save: Save | undefined; base: string | undefined }) {
  const { earlier, later } = versionsOf(change, save, base)
  // Unsaved files can change under the same path, so each new reading of the changes makes the
  // tile look again. Within a save, the path and the two versions are enough.
  const stamp = save ? undefined : changed.value
  const { answer, failed } = useAnswer(
    () => inTurn(() => glance(earlier, later)),
    [change.path, earlier?.save, later?.save, stamp],
  )
  const open = () => {
    // The save may be one that changeShown found by itself, with nobody having stepped to it yet.
    if (save) toSave(save)
    choose(change.path)
  }
  // Changed words go before PDF pages, and those before thumbnails, which also fill the tile until
  // the answer comes. If the look failed, the earlier thumbnail is dropped where there is a later
  // one.
  return (
    <li data-place={onDisk(project.value!, change.path)}>
      <button type="button" class="change" title={change.path} onClick={open}>
        {answer?.words ? (
          <span class="words" aria-hidden="true">
            {answer.words.map((pair, index) => (
              <span key={index}>
                <Both pair={pair} />
              </span>
            ))}
          </span>
        ) : (
          <span class={change.change === 'D' ? 'pair gone' : 'pair'}>
            {answer?.pages?.map((src, side) => <SmallPicture key={side} src={src} />) ?? (
              <>
                {earlier && !(failed && later) && <Thumbnail of={earlier} size="overview" />}
                {later && <Thumbnail of={later} size="overview" stamp={stamp} />}
              </>
            )}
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

/** `pages`: of a PDF the first one that changed, before and after. */
type Glance = { words?: Pair[]; places?: number; pages?: string[]; before?: number; after?: number }

/**
 * Limits only what is drawn: of 9 changed pairs 6 are shown, while the number of places is still
 * counted over the whole comparison.
 */
const LINES = 6
const GLANCE_MOST = 500_000

/**
 * Either version may be undefined, for a file that is new or gone. The weights are in every
 * result, and the rest is added only where both sides can be compared.
 */
async function glance(earlier: Version | undefined, later: Version | undefined): Promise<Glance> {
  const [before, after] = await Promise.all([earlier && weightOf(earlier), later && weightOf(later)])
  const [one, other] = await Promise.all([earlier && placeForLook(earlier), later && placeForLook(later)])
  const seen: Glance = { ...(before !== undefined && { before }), ...(after !== undefined && { after }) }
  if (one && other && isPdf(other)) {
    // A PDF that can't be read is no failure of the tile: it keeps its weights and falls back to
    // thumbnails.
    const pages = await pagesOf(one, other).catch(() => undefined)
    return pages ? { ...seen, pages } : seen
  }
  // The heavier side decides: 12,000 before and 600,000 after is too much, and neither text is
  // fetched. An unknown weight counts as 0 and holds nothing back.
  if (!one || !other || isPicture(other) || Math.max(before ?? 0, after ?? 0) > GLANCE_MOST) return seen
  const [was, is] = await Promise.all([textAt(one), textAt(other)])
  if (was === undefined || is === undefined) return seen
  const parts = compareTexts(was, is)
  const words = parts.flatMap(part => ('changed' in part ? part.changed : []))
  return words.length > 0 ? { ...seen, words: words.slice(0, LINES), places: placesIn(parts) } : seen
}

async function pagesOf(...places: [was: string, is: string]): Promise<string[] | undefined> {
  const shown = await Promise.all(places.map(async place => (await isShownPdf(place)) && velloran.mediaUrl(place)))
  const addresses = shown.filter(Boolean) as string[]
  // Both sides are needed, as one address left after filtering would have nothing to be compared
  // with. The PDF code is loaded only at this point.
  return addresses.length === 2 ? (await import('../pdf.ts')).firstChangeOf(...addresses) : undefined
}

/**
 * The first that applies wins: places, a former name or what besideTold says, the kind of change,
 * the folder, and last the sizes. The empty default serves while the glance is still on its way.
 */
function aboutOf({ path, change, from }: Change, { places, before, after }: Glance = {}): string {
  if (places) return count(places, 'place')
  const former = formerly(path, from) ?? besideTold(path)
  if (former) return former
  const what = whatOf(change)
  // A deleted file has no weight after, so the one before is told.
  const weight = size(after ?? before)
  if (what) return weight ? `${what}, ${weight}` : what
  if (before === undefined || after === undefined) return folderOf(path)
  const [old, now] = [size(before), size(after)]
  // What is left of the size without its number. Sizes of 1.2 MB and 1.4 MB become 1.2 → 1.4 MB,
  // while 900 KB and 1.4 MB keep both units.
  const unit = now.replace(/^[\d.]+/, '')
  return old === now ? now : `${old.endsWith(unit) ? old.slice(0, -unit.length) : old} → ${now}`
}
