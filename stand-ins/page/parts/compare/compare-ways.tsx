import { type Signal, signal } from '@preact/signals'
import type { Version } from '../../state/version-content.ts'
import { Pick, type Way } from '../pick.tsx'

const PICTURES: Way[] = [
  { way: 'side', label: 'Side by side', icon: 'side' },
  { way: 'over', label: 'Over', icon: 'over' },
  { way: 'fade', label: 'Fade', icon: 'fade' },
]
const TEXTS: Way[] = [
  { way: 'side', label: 'Side by side', icon: 'side' },
  { way: 'one', label: 'In one', icon: 'text' },
]

/** How two versions are compared. */
export const pictureWay = signal('side')
export const textWay = signal('side')
/** What the stage compares now. */
export const comparing = signal<'pictures' | 'texts' | undefined>()
/** What there is to tell of it beside the file's name, as which page of many is seen. */
export const comparedTold = signal<string | undefined>()

export function nextWay(): void {
  if (comparing.value === 'pictures') turn(pictureWay, PICTURES)
  if (comparing.value === 'texts') turn(textWay, TEXTS)
}

function turn(way: Signal<string>, ways: Way[]): void {
  way.value = ways[(ways.findIndex(one => one.way === way.value) + 1) % ways.length]!.way
}

export function CompareWays() {
  if (!comparing.value) return null
  const [of, way] = comparing.value === 'pictures' ? [PICTURES, pictureWay] : [TEXTS, textWay]
  return <Pick name="Compare" of={of} chosen={way.value} choose={next => (way.value = next)} />
}

/** One of two versions, and how it is told from the other: "Save 209", "3 Dec, Ben". */
export type Side = { of: Version; title: string; about: string }
/** Rust is the earlier or the other version, blue the later one, or yours. */
export type Hue = 'then' | 'now'

export function SideName({ side, hue }: { side: Side; hue: Hue }) {
  return (
    <header>
      <b class={hue}>{side.title}</b> <small class="cut">{side.about}</small>
    </header>
  )
}
